/*
 * Sends the SQL text of a node's settings to a MySQL, PostgreSQL or SQL Server database and turns
 * the answer into the node's output. The constructor settles the account and the timeout. The run
 * then splits the text into what the author wrote and the values pasted in, binds those for the
 * dialect and sends the statement over a fresh connection. Errors thrown on the way end in a
 * failed outcome. When the wait is given up, a second connection tells the database to stop.
 */
#include <fmt/format.h>

#include <boost/algorithm/string/trim.hpp>

#include <algorithm>

#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "base/text/values.h"
#include "engine/parameters/parameters.h"
#include "nodes/nodes.h"
#include "nodes/sql/sql_connection.h"

namespace nodes {
namespace {

// A limit of exactly 1000 passes, since the check asks for more than this.
constexpr std::int64_t kMaxRows = 1000;
constexpr std::chrono::seconds kMaxLoginTime{3600};
// Covers the login and the cancel statement together, as both run against one deadline.
constexpr std::chrono::seconds kCancelTimeout{2};

struct Kind {
    std::string_view key;
    std::string_view name;
    sql::Dialect dialect;
    std::unique_ptr<sql::Connection> (*connect)(const sql::Account&, const sql::Limits&);
};
// The first entry also serves an empty "db_type", so the order matters.
constexpr Kind kKinds[] = {
    {"mysql", "MySQL", sql::Dialect::Mysql, sql::ConnectMysql},
    {"postgres", "PostgreSQL", sql::Dialect::Postgres, sql::ConnectPostgres},
    {"mssql", "SQL Server", sql::Dialect::SqlServer, sql::ConnectSqlServer},
};

// Runs one statement on a database of the author's.
class DatabaseApp final : public engine::BaseApp {
public:
    DatabaseApp(const engine::NodeSetup& setup, accounts::Credentials& credentials)
        : BaseApp(setup),
          account_(credentials.Need<sql::Account>(Execution().Record().project, "database-config",
                                                  Settings().Integer("cred"), App().name)) {
        const double timeout = Settings().Number("timeout");
        // Whole seconds from 1 to 10: 0.5 is cut to 0 and raised to 1, 2.9 becomes 2, while 0.05
        // or 30 falls back to 10.
        timeout_ = std::chrono::seconds(timeout > 0.1 && timeout <= 10 ? std::max(1, int(timeout)) : 10);
        if (Settings().Trimmed("sql").size() < 6) Refuse("invalid sql", base::Because("empty").At("sql"));
    }

    engine::Outcome Run() override {
        try {
            return RunStatement();
        } catch (const base::Error& error) {
            return Fail(error.what(),
                        base::ReasonOf(error, base::Because("statement").At("sql").Quoting(error.what())));
        }
    }

private:
    engine::Outcome RunStatement() {
        const std::string key = Settings().Text("db_type");
        const Kind* const kind = key.empty() ? kKinds : std::ranges::find(kKinds, key, &Kind::key);
        if (kind == std::end(kKinds)) {
            Error("db is nil:");
            return Fail(fmt::format("db is nil: there is no kind of database \"{}\", only mysql/postgres/mssql", key));
        }
        std::vector<sql::Piece> pieces = Pieces();
        if (kind->dialect != sql::Dialect::Postgres && sql::OnlyReads(pieces)) BeginPaging(pieces);
        const sql::Statement statement = sql::Bind(std::move(pieces), kind->dialect);
        // The first six characters pick the row check, the log prefix and the form of the output.
        // Pieces trims the author's text, else " select" would give " selec". A query that begins
        // with "with" matches none of the verbs.
        const std::string verb = base::Lower(statement.text.substr(0, 6));
        // Other statements may give rows as well, but workflows use them without a limit.
        if (verb == "select" && sql::RowLimit(statement.text, kind->dialect) > kMaxRows)
            return Fail("limit too large, which should be less than 1000", base::Because("limit").At("sql"));
        sql::StatementResult result = Send(*kind, statement, verb == "select" ? "Query error:" : "Exec error:");
        if (verb == "insert" || verb == "update" || verb == "delete") {
            json::Value output = json::ToValue(result.changes);
            // Rows that come along with a change, as from "returning", go beside the counters.
            if (result.rows) output.get_object()["rows"] = std::move(*result.rows);
            return Done(std::move(output));
        }
        if (result.rows) return Done(std::move(*result.rows));
        return Done(verb == "select" ? json::Value(json::Array()) : json::Value("ok"));
    }

    std::unique_ptr<sql::Connection> Connect(const Kind& kind) const {
        const auto login_time = std::min(std::chrono::seconds(account_.connectTimeout), kMaxLoginTime);
        try {
            return kind.connect(account_, sql::Limits::OfLogin(login_time, StopToken()));
        } catch (const base::Error& error) {
            base::Reason reason = base::ReasonOf(error);
            // Only a failure to reach the host keeps its own reason; others, such as a wrong
            // password, are put down to the credential, with the name of the kind.
            if (reason.code != "no_connection")
                reason = base::Because("no_database").At("cred").With("kind", std::string(kind.name));
            base::ThrowInternal(error.what(), std::move(reason).Quoting(error.what()));
        }
    }

    sql::StatementResult Send(const Kind& kind, const sql::Statement& statement, std::string_view failure) const {
        // Outside the try, since a failed login leaves no statement to cancel.
        const auto connection = Connect(kind);
        try {
            // The deadline is set here, so the login doesn't use up the statement's time.
            return connection->Run(statement, sql::Limits::OfStatement(timeout_, StopToken()));
        } catch (const base::Error& error) {
            Error(fmt::format("{}{}", failure, error.what()));
            // An error that the database reported itself needs no canceling. The old connection is
            // still open at this point and knows its own id.
            if (dynamic_cast<const sql::Abandoned*>(&error)) CancelQuery(kind, connection->CancelStatement());
            throw;
        }
    }

    // A database keeps executing after its client has disconnected, so a change that was reported as failed could still
    // take place. This cancels it.
    void CancelQuery(const Kind& kind, const std::string& cancel_statement) const {
        if (cancel_statement.empty()) return;
        try {
            // No stop token: after a stop of the run it would end this wait at once, and the
            // cancel would not be sent.
            const auto limits = sql::Limits::OfStatement(kCancelTimeout, {});
            kind.connect(account_, limits)->Run({.text = cancel_statement}, limits);
        } catch (const base::Error& error) {
            // Only a warning, so that Send goes on to throw the error that led here.
            Warn(fmt::format("the statement can't be taken back: {}", error.what()));
        }
    }

    // The engine has pasted the values into the text of the setting; here they stay apart from what its author wrote.
    std::vector<sql::Piece> Pieces() const {
        std::vector<sql::Piece> pieces;
        if (const workflows::Template* text = engine::TemplateOf(Node(), "sql")) {
            std::vector<engine::Found> values = FoundValuesOf(*text);
            auto value = values.begin();
            for (const auto& piece : text->pieces) {
                if (!piece.isExpression) {
                    pieces.push_back({std::string(piece.text)});
                    continue;
                }
                using Kind = sql::Piece::Kind;
                const Kind kind = value->isMissing ? Kind::Missing : value->text ? Kind::Value : Kind::Null;
                // For a node "rows" the expression "rows.output.-1.-1.id" counts as its own
                // output; BeginPaging looks for these.
                pieces.push_back({.text = std::move(value->text).value_or(""),
                                  .kind = kind,
                                  .isOwnOutput = piece.text.starts_with(App().instId + ".output")});
                ++value;
            }
        }
        // White space around the statement isn't a part of it.
        if (!pieces.empty() && !pieces.front().IsValue()) boost::trim_left(pieces.front().text);
        if (!pieces.empty() && !pieces.back().IsValue()) boost::trim_right(pieces.back().text);
        // An expression with only blanks around it is thereby left as a single piece, which counts
        // as the whole statement below.
        std::erase_if(pieces, [](const sql::Piece& piece) { return !piece.IsValue() && piece.text.empty(); });
        // Without expressions, or as a single one, it is what its author wants to run.
        if (pieces.empty()) return {{Settings().Trimmed("sql")}};
        if (pieces.size() == 1) return {{std::string(base::Trim(pieces[0].text))}};
        return pieces;
    }

    // Queries that page through a table begin with "id > {{rows.output.-1.-1.id}}". Null would find nothing there. What
    // changes rows keeps it, since an empty text could concern all of them; PostgreSQL takes none for a number.
    void BeginPaging(std::vector<sql::Piece>& pieces) const {
        const auto is_missing = [](const sql::Piece& piece) {
            return piece.isOwnOutput && piece.kind == sql::Piece::Kind::Missing;
        };
        // Once the node has finished before, a missing value means that the last page was empty.
        // It stays null then, or paging would start over from the first row.
        if (std::ranges::none_of(pieces, is_missing) || HasGivenRows()) return;
        for (sql::Piece& piece : pieces)
            if (is_missing(piece)) piece.kind = sql::Piece::Kind::Value;
    }
    // Also none, as behind the last page.
    bool HasGivenRows() const {
        return ReadRun([this](const runs::Run& run) {
            return std::ranges::any_of(run.Instances(), [this](const runs::Instance& other) {
                return other.node == Instance().node && other.status == runs::Status::Done;
            });
        });
    }

    const sql::Account account_;
    std::chrono::seconds timeout_;
};

}  // namespace

void AddDatabase(engine::Factory& factory, const Services& services) {
    factory.Add<DatabaseApp>("database", services.accounts.credentials);
}

}  // namespace nodes
