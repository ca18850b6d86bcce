#include "storage/sqlite/sqlite_schema.h"

#include <fmt/format.h>

#include <map>
#include <set>

#include "base/log/log.h"
#include "storage/database.h"

namespace storage {
namespace {

// A full-text index consists of parts, of which it merges so many at a time. SQLite's own 4 write each entry more
// often, which takes a fifth longer.
constexpr std::int64_t kMergedParts = 8;

constexpr std::int64_t kManyRows = 100'000;

// Every column has a default, so that rows written before it was there stay readable.
std::string Definition(const Column& column) {
    // Without "autoincrement" a new row could take the number of a deleted one, and with it what still points there.
    if (column.key) return fmt::format("`{}` integer primary key autoincrement", column.name);
    switch (column.type) {
        case Type::Boolean:
        case Type::Integer: return fmt::format("`{}` integer not null default 0", column.name);
        case Type::Real: return fmt::format("`{}` real not null default 0", column.name);
        case Type::Time: return fmt::format("`{}` text", column.name);
        case Type::Text: break;
    }
    return fmt::format("`{}` text not null default ''", column.name);
}

// Written as SQLite keeps it, so that an unchanged index is recognised by its text.
std::string Definition(const Index& index, const std::string& table) {
    std::string columns;
    for (const std::string& column : index.columns)
        columns += fmt::format("{}`{}`", columns.empty() ? "" : ",", column);
    return fmt::format("CREATE {}INDEX `{}` ON `{}` ({}){}", index.unique ? "UNIQUE " : "", index.name, table, columns,
                       index.sparse ? fmt::format(" WHERE {}<>''", columns) : "");
}

void PrepareColumns(SqliteConnection& connection, const Table& table) {
    const auto names = connection.List<std::string>("select lower(name) from pragma_table_info(?)", table.name);
    const std::set<std::string> present(names.begin(), names.end());
    if (present.empty()) {
        std::string columns;
        for (const Column& column : table.columns) columns += (columns.empty() ? "" : ", ") + Definition(column);
        return connection.Define(fmt::format("create table `{}` ({})", table.name, columns));
    }
    for (const Column& column : table.columns)
        if (!present.contains(column.name))
            connection.Define(fmt::format("alter table `{}` add column {}", table.name, Definition(column)));
}

void PrepareIndex(SqliteConnection& connection, const Index& index, const Table& table, const std::string* present) {
    const std::string definition = Definition(index, table.name);
    if (present && *present == definition) return;
    // A start that takes long shall say why.
    if (connection.Value<std::int64_t>(fmt::format("select max(rowid) from `{}`", table.name)).value_or(0) > kManyRows)
        base::log::Info("the large table {} gets the index {}", table.name, index.name);
    connection.Control("savepoint index_change");
    try {
        if (present) connection.Define(fmt::format("drop index `{}`", index.name));
        connection.Define(definition);
    } catch (const DuplicateKey& error) {
        connection.Control("rollback to index_change");
        base::log::Warning("table {} holds duplicates, so they stay possible: {}", table.name, error.Cause());
    }
    connection.Control("release index_change");
}

}  // namespace

void PrepareSqlite(SqliteConnection& connection, const std::vector<Table>& tables) {
    CheckIndexNames(tables);
    for (const Table& table : tables) PrepareColumns(connection, table);

    std::map<std::string, std::string> present;
    {
        const auto rows = connection.Run("select name, sql from sqlite_master where type='index' and sql<>''", {});
        while (rows->Next()) present[rows->Text(0)] = rows->Text(1);
    }
    for (const Table& table : tables)
        for (const Index& index : table.indexes) {
            const auto found = present.find(index.name);
            PrepareIndex(connection, index, table, found == present.end() ? nullptr : &found->second);
        }
    // Earlier versions had the full-text indexes in this file.
    for (const Table& table : tables)
        if (table.fullText) connection.Define(fmt::format("drop table if exists `{}_fts`", table.name));
}

void PrepareFullTexts(Connection& connection, const std::vector<Table>& tables) {
    for (const Table& table : tables) {
        if (!table.fullText) continue;
        std::string columns = "`" + table.fullText->text + "`";
        for (const std::string& column : table.fullText->beside) columns += ",`" + column + "`";
        const std::string name = table.name + "_fts";
        const std::string definition = fmt::format("CREATE VIRTUAL TABLE `{}` USING fts5({},content='',prefix='{}')",
                                                   name, columns, FullText::kPrefixLength);
        const auto present = connection.Value<std::string>("select sql from sqlite_master where name=?", name);
        if (present == definition) continue;
        if (present) connection.Execute(fmt::format("drop table `{}`", name));
        connection.Execute(definition);
        connection.Execute(fmt::format("insert into `{0}` (`{0}`, rank) values ('automerge', ?)", name), kMergedParts);
    }
}

}  // namespace storage
