/*
 * Brings a database up to date with a folder of SQL files. Migrate opens one connection, takes the
 * schema lock, reads the greatest recorded file name, and hands each file with a greater name to
 * Apply, in sorted order. Apply runs the file, records its name and commits, so the record and the
 * rows that the file changed stand or fall together. Step wraps this work and puts the failing
 * step into the message.
 */
#include "storage/mysql/migration.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <vector>

#include "base/files/files.h"
#include "base/log/log.h"
#include "storage/mysql/mysql_connection.h"
#include "storage/mysql/mysql_schema.h"

namespace storage {
namespace {

constexpr std::string_view kVersionTable =
    "CREATE TABLE IF NOT EXISTS schema_version (id int(10) unsigned not null auto_increment primary key, "
    "version varchar(200) not null default '' unique comment 'sql version', "
    "create_at timestamp not null default current_timestamp) "
    "engine=InnoDB default character set utf8 comment 'database version'";

// Adds the name of the step to a failure of `work`.
template <class Work>
auto Step(const std::string& step, Work&& work) try {
    return work();
} catch (const base::Error& error) {
    // The cause is preferred because it holds the server's own words; what() may be only a general
    // sentence. Exceptions other than base::Error pass unchanged.
    base::ThrowInternal(fmt::format("[Migrate]{}, err:{}", step, error.Cause().empty() ? error.what() : error.Cause()));
}

std::vector<std::string> ListFiles(const std::string& name, const std::filesystem::path& folder) {
    std::vector<std::string> files;
    // A missing folder means that there is nothing to apply; directory_iterator would throw.
    if (!std::filesystem::is_directory(folder)) return files;
    for (const auto& entry : std::filesystem::directory_iterator(folder)) {
        std::string file = entry.path().filename();
        // Either mark is enough: "init.sql" and "vnotes.txt" are both taken.
        if (file.ends_with(".sql") || file.starts_with('v')) files.push_back(std::move(file));
        else base::log::Warning("[Migrate] {} db invalid sql:{}", name, file);
    }
    // The iterator's order is unspecified. Sorting by bytes puts "v10.sql" before "v2.sql", the
    // same order in which Migrate compares names with the current version.
    std::ranges::sort(files);
    return files;
}

// Compared here, since the table's collation has another order than the files.
std::string ReadCurrentVersion(MysqlConnection& connection) {
    const auto versions = connection.List<std::string>("select version from schema_version");
    // With autocommit off the select has opened a transaction; this ends it before the first file
    // starts its own.
    connection.Commit();
    // The empty text sorts before any file name, so a new database gets all files.
    return versions.empty() ? "" : std::ranges::max(versions);
}

// After a failure the caller closes the connection, which rolls back the transaction.
void Apply(MysqlConnection& connection, const std::string& name, const std::filesystem::path& path) {
    const std::string file = path.filename();
    const std::string sql = Step(fmt::format(" {} db =>ReadFile {}", name, file), [&] {
        std::optional<std::string> text = base::ReadFile(path);
        if (!text) base::ThrowInternal("no such file");
        return *std::move(text);
    });
    base::log::Warning("[Migrate] {} db sql:{}", name, sql);
    // The server reports an error for an empty query, so a blank file is not run, but it is still
    // recorded below.
    if (sql.find_first_not_of(" \t\r\n") != std::string::npos)
        Step(fmt::format(" {} db =>exec {}", name, file), [&] { connection.RunScript(sql); });
    // Goes before the commit: if either fails, the file counts as not applied.
    Step(fmt::format(" {} db  =>insert schema_version {}", name, file),
         [&] { connection.Execute("INSERT INTO schema_version (version) VALUES (?)", file); });
    Step(fmt::format(" {} db =>commit {}", name, file), [&] { connection.Commit(); });
    base::log::Warning("[Migrate] {} db  to new schema version:{} success", name, file);
}

}  // namespace

void Migrate(const MysqlAddress& address, const std::string& name, const std::filesystem::path& folder) {
    std::optional<MysqlConnection> connection;
    const std::string current = Step(fmt::format("=>db({}) Open ", name), [&] {
        connection.emplace(address, MysqlConnection::Use::Schema);
        // Must precede the reading of the version: a process that waited for another one would
        // otherwise work with an outdated version and apply the same files again.
        LockSchema(*connection);
        // The files are written for the server's own dialect, not for the one that we share with SQLite.
        connection->Define("set sql_mode=default");
        connection->Define(kVersionTable);
        return ReadCurrentVersion(*connection);
    });
    base::log::Warning("[Migrate] {} db current version: {}", name, current);
    const std::vector<std::string> files = ListFiles(name, folder);
    base::log::Warning("[Migrate] {} db [{}]", name, fmt::format("{}", fmt::join(files, " ")));
    for (const std::string& file : files) {
        // `current` needs no update in the loop, as the names are sorted and distinct. A file
        // added later with a smaller name, such as "v11.sql" after "v21.sql", is never run.
        if (file <= current) {
            base::log::Warning("[Migrate] {} db Sql version: {} <= current version: {}, ignore...", name, file,
                               current);
            continue;
        }
        base::log::Warning("[Migrate] {} db Find new sql version: {} > current version: {}", name, file, current);
        Apply(*connection, name, folder / file);
    }
}

}  // namespace storage
