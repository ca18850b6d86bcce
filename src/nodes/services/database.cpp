/*
 * Runs one SQL statement on a MySQL, PostgreSQL or SQL Server database and returns the rows, the
 * counts of a change, or "ok". Run picks dialect and connector from "db_type"; Pieces splits the
 * setting into written text and values, and sql::Bind makes one statement of them. The connection
 * lives for that statement only. Errors are logged and become the node's failure through Refused.
 */
#include <fmt/format.h>

#include <boost/algorithm/string/trim.hpp>

#include "base/values.h"
#include "engine/parameters.h"
#include "nodes/nodes.h"
#include "nodes/services/sql_connection.h"

namespace nodes {
namespace {

// A limit of exactly 1000 still passes; 1001 is refused.
constexpr std::int64_t kMostRows = 1000;

// Runs one statement on a database of the author's.
class DatabaseApp final : public engine::BaseApp {
public:
    DatabaseApp(const engine::NodeSetup& setup, accounts::Credentials& credentials, accounts::EnvVars& environment)
        : BaseApp(setup), environment_(environment) {
        const double timeout = Settings().Number("timeout");
        // Anything up to 0.1 or above 10 becomes 10 seconds. Between them the fraction is cut off,
        // but at least 1 is left: 7.9 gives 7 and 0.5 gives 1.
        access_.timeout = std::chrono::seconds(timeout <= 0.1 || timeout > 10 ? 10 : std::max(1, int(timeout)));
        access_.account = credentials.Need<accounts::Database>(Execution().About().project, "database-config",
                                                               Settings().Integer("cred"), App().name);
        if (Settings().Trimmed("sql").size() < 6) Refuse("invalid sql");
    }

    // An empty kind means MySQL. The names are compared exactly, so "MySQL" is refused.
    engine::Outcome Run() override {
        using sql::Dialect;
        const std::string kind = Settings().Text("db_type");
        if (kind.empty() || kind == "mysql") return Run(Dialect::Mysql, sql::ConnectMysql);
        if (kind == "postgres") return Run(Dialect::Postgres, sql::ConnectPostgres);
        if (kind == "mssql") return Run(Dialect::SqlServer, sql::ConnectSqlServer);
        return Refused(fmt::format("db is nil: there is no kind of database \"{}\"", kind));
    }

private:
    using Connect = std::unique_ptr<sql::Connection>(const sql::Access&);

    engine::Outcome Run(sql::Dialect dialect, Connect& connect) {
        try {
            // Binding and the check of the limit come before connecting, so a statement refused
            // here never reaches the database.
            const sql::Statement statement = sql::Bind(Pieces(), dialect);
            // Six letters are enough, as "select", "insert", "update" and "delete" all have six. A
            // statement that starts otherwise, such as "with", goes to Change and gives just "ok".
            const std::string verb = base::Lower(statement.text.substr(0, 6));
            if (verb == "select" && sql::RowLimit(statement.text, dialect) > kMostRows)
                return Refused("limit too large, which should be less than 1000");
            // Must be set before connect, which receives access_ with the token in it.
            access_.stop = StopToken();
            const auto connection = connect(access_);
            if (verb == "select") return Done(connection->Query(statement));
            const sql::Changes changes = connection->Change(statement);
            const bool changes_rows = verb == "insert" || verb == "update" || verb == "delete";
            return Done(changes_rows ? json::ToValue(changes) : json::Value("ok"));
        } catch (const base::Error& error) {
            return Refused(error.what());
        }
    }

    engine::Outcome Refused(const std::string& reason) const {
        Error(reason);
        return Fail(reason);
    }

    // The engine has pasted the values into the text of the setting; here they stay apart from what its author wrote.
    std::vector<sql::Piece> Pieces() const {
        // Held for the whole walk over the node's expressions, the calls of Resolve included.
        const std::lock_guard lock(Execution().mutex);
        std::vector<sql::Piece> pieces;
        for (const auto& parameter : Execution().NodeOf(Instance()).expressions) {
            const auto* text = std::get_if<workflows::Template>(&parameter.value);
            if (parameter.key != "sql" || !text) continue;
            // For "where id = " followed by an expression that gives 5, the pieces are the text
            // "where id = " and the value "5".
            for (const auto& piece : text->pieces)
                pieces.push_back({piece.isExpression ? Resolve(piece) : piece.text, piece.isExpression});
        }
        // White space around the statement isn't a part of it.
        if (!pieces.empty() && !pieces.front().isValue) boost::trim_left(pieces.front().text);
        if (!pieces.empty() && !pieces.back().isValue) boost::trim_right(pieces.back().text);
        // Runs after the trimming, which may have emptied a text: an expression with only blanks
        // around it is then a single piece, as the check below expects. Empty values stay, since
        // each still fills its place in the statement.
        std::erase_if(pieces, [](const sql::Piece& piece) { return !piece.isValue && piece.text.empty(); });
        // Without expressions, or as a single one, it is what its author wants to run.
        if (pieces.empty() || (pieces.size() == 1 && pieces[0].isValue)) return {{Settings().Trimmed("sql")}};
        return pieces;
    }

    // Wraps the piece in a template of its own, so that it is evaluated apart from the text around
    // it.
    std::string Resolve(const workflows::Template::Piece& piece) const {
        return engine::GetParsedParameters(workflows::Template{.pieces = {piece}},
                                           {.run = Execution(), .instance = Instance(), .environment = environment_});
    }

    accounts::EnvVars& environment_;
    // Account and timeout come from the constructor, the stop token from each Run.
    sql::Access access_;
};

}  // namespace

void AddDatabase(engine::Factory& factory, const Services& services) {
    factory.Add<DatabaseApp>("database", services.credentials, services.environment);
}

}  // namespace nodes
