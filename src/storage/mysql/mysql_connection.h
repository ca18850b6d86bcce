#pragma once

#include <mysql.h>

#include <optional>
#include <string>
#include <string_view>
#include <unordered_map>

#include "storage/connection.h"
#include "storage/database.h"
#include "storage/mysql/appended_rows.h"
#include "storage/mysql/silence.h"

namespace storage {

// The server's connection limit is reached; a connection that returns to the pool can be used instead.
class TooManyConnections : public Unavailable {
public:
    using Unavailable::Unavailable;
};

// One connection to a MySQL or MariaDB server with its prepared statements; one thread at a time uses it. A transaction
// begins by itself with the first statement.
class MysqlConnection final : public Connection {
public:
    // `Write` is serializable and `WriteRows` read committed; readers see one snapshot. `WriteShared` is as
    // `WriteRows`, but never waits long for a lock. A `Probe` gives up soon.
    enum class Use { Read, Write, WriteRows, WriteShared, Schema, Probe };
    MysqlConnection(const MysqlAddress& address, Use use);
    ~MysqlConnection() override;
    MysqlConnection(const MysqlConnection&) = delete;

    std::unique_ptr<Rows> Run(std::string_view sql, std::span<const Bound> values) override;
    std::int64_t Change(std::string_view sql, std::span<const Bound> values) override;
    std::int64_t LastId() override { return last_id_; }
    bool IsSqlite() const override { return false; }
    Splitting GetSplitting() const override { return splitting_; }
    void SetSplitting(Splitting splitting) { splitting_ = splitting; }

    // Whether appended rows travel together. Then a failure doesn't tell whose row it was.
    void SendRowsTogether(bool together) { sends_together_ = together; }

    // Table definitions: statements that are not worth preparing.
    void Define(std::string_view sql);
    // Any number of statements, up to the first that fails. Their results are discarded.
    void RunScript(std::string_view sql);

    // Throws without having committed, but for `Loss::Unclear`.
    void Commit();
    // Rolls back the transaction, if there is still one.
    void Leave() noexcept;

    // Why the transaction was aborted without the job asking for it.
    enum class Loss {
        None,
        Conflict,  // a conflict with another transaction: retry the job
        Together,  // rows that travelled together were refused: retry the job, and send each by itself
        Broken,    // the connection ended before the commit: retry the job on another one
        Unclear,   // it ended during the commit, which may have happened
    };
    Loss Lost() const { return loss_; }
    bool IsBroken() const { return loss_ == Loss::Broken || loss_ == Loss::Unclear; }
    // Throws the failure that ended the transaction; a job may have swallowed it.
    void RequireTransaction() const;

    // Texts compare byte by byte, trailing blanks included. The servers have different names for that.
    const char* Collation() const;

protected:
    void AppendRow(std::string_view sql, std::span<const Bound> values) override;

private:
    class Statement;
    class MysqlRows;
    struct TextHash : std::hash<std::string_view> {
        using is_transparent = void;
    };
    using Cache = std::unordered_map<std::string, MYSQL_STMT*, TextHash, std::equal_to<>>;

    [[noreturn]] void Fail(unsigned code, const char* words);
    void DropIdleStatements();
    void SendTogether(std::string_view sql, std::span<const Bound> values);

    MYSQL* handle_;
    Cache statements_;  // null while the statement runs
    const Use use_;
    Splitting splitting_;
    AppendedRows appended_;  // sent before each statement that could depend on them
    const AppendedRows::Send send_together_ = std::bind_front(&MysqlConnection::SendTogether, this);
    bool sends_together_ = false;
    Loss loss_ = Loss::None;
    std::string loss_cause_;
    std::int64_t last_id_ = 0;
    std::size_t max_packet_bytes_ = SIZE_MAX;
    std::optional<SilenceWatch> silence_watch_;
};

}  // namespace storage
