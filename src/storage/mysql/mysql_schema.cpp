/*
 * Brings the tables of a database in line with their descriptions. Under a lock that other
 * processes respect, `PrepareMysql` reads from `information_schema` what is there, creates missing
 * tables whole, and compares the others column by column and index by index. Columns come before
 * indexes, because a new index may cover a new column. Nothing is removed but an index that is
 * replaced in the same statement: tables, columns and indexes that no description names stay as
 * they are.
 */
#include "storage/mysql/mysql_schema.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>
#include <set>

#include "base/log/log.h"

namespace storage {
namespace {

// A row's short texts share 64 KB, so longer ones are stored outside of it.
constexpr int kMaxShortText = 1000;
// Plain indexes over longer texts hold only a prefix: the whole entry has room for 768 characters. No query can group
// or sort by a prefix.
constexpr int kIndexedCharacters = 255;

// A length of 0 means that none is set, so 1 to 1000 become `varchar` and the rest `longtext`.
bool IsShort(const Column& column) { return column.length > 0 && column.length <= kMaxShortText; }

// Every column has a default, so that rows written before it was there stay readable.
std::string Definition(const Column& column) {
    if (column.key) return fmt::format("`{}` bigint not null auto_increment", column.name);
    switch (column.type) {
        case Type::Boolean: return fmt::format("`{}` tinyint(1) not null default 0", column.name);
        case Type::Integer: return fmt::format("`{}` bigint not null default 0", column.name);
        case Type::Real: return fmt::format("`{}` double not null default 0", column.name);
        case Type::Time: return fmt::format("`{}` datetime(3) null", column.name);
        case Type::Text: break;
    }
    if (IsShort(column)) return fmt::format("`{}` varchar({}) not null default ''", column.name, column.length);
    // The parentheses make the default an expression; MySQL refuses a plain literal as the default
    // of a `longtext`.
    return fmt::format("`{}` longtext not null default ('')", column.name);
}

// `name` must be one of the table's columns; there is no result for another.
const Column& ColumnOf(const Table& table, const std::string& name) {
    return *std::ranges::find(table.columns, name, &Column::name);
}

std::string Definition(const Index& index, const Table& table) {
    std::string columns;
    for (const std::string& name : index.columns) {
        const Column& column = ColumnOf(table, name);
        // A plain index holds a text of length 200 whole, but only 255 characters of one with 500
        // or of a `longtext`. A unique one must hold all of it, else texts that differ only after
        // the prefix would count as duplicates.
        const bool whole =
            index.unique || column.type != Type::Text || (IsShort(column) && column.length <= kIndexedCharacters);
        columns += fmt::format("{}`{}`{}", columns.empty() ? "" : ",", name,
                               whole ? "" : fmt::format("({})", kIndexedCharacters));
    }
    return fmt::format("{}index `{}` ({})", index.unique ? "unique " : "", index.name, columns);
}

void CreateTable(MysqlConnection& connection, const Table& table) {
    const bool is_partitioned = table.partitions > 0;
    std::string parts;
    for (const Column& column : table.columns) {
        parts += (parts.empty() ? "" : ", ") + Definition(column);
        // MySQL demands the partition column in every unique key, the primary one included. The id
        // stays in front, since InnoDB wants an `auto_increment` column to lead an index.
        if (column.key && is_partitioned)
            parts += fmt::format(", primary key (`{}`,`{}`)", column.name, table.partitionColumn);
        else if (column.key) parts += fmt::format(", primary key (`{}`)", column.name);
    }
    for (const Index& index : table.indexes) parts += ", " + Definition(index, table);
    std::string sql = fmt::format("create table `{}` ({}) engine=InnoDB default character set utf8mb4 collate {}",
                                  table.name, parts, connection.Collation());
    if (table.firstId > 0) sql += fmt::format(" auto_increment={}", table.firstId);
    if (is_partitioned)
        sql += fmt::format(" partition by key(`{}`) partitions {}", table.partitionColumn, table.partitions);
    connection.Define(sql);
}

void Alter(MysqlConnection& connection, const Table& table, std::string_view changes) {
    // A start that takes long shall say why.
    base::log::Info("the table {} is changed: {}", table.name, changes);
    connection.Define(fmt::format("alter table `{}` {}", table.name, changes));
}

void PrepareColumns(MysqlConnection& connection, const Table& table) {
    std::map<std::string, std::int64_t> present;  // with their maximum length in characters
    {
        // The block ends the query before the table is altered on the same connection.
        const Bound name[] = {std::string_view(table.name)};
        const auto rows = connection.Run(
            "select lower(column_name), case when data_type='varchar' then character_maximum_length else 0 end "
            "from information_schema.columns where table_schema=database() and table_name=?",
            name);
        while (rows->Next()) present[rows->Text(0)] = rows->Integer(1);
    }
    std::string changes;
    for (const Column& column : table.columns) {
        // Texts are only widened. A `varchar(20)` is modified when 50 is described, left alone for
        // 10, and becomes `longtext` when the description is no longer short. A present `longtext`
        // counts as 0 here and is never touched.
        const auto found = present.find(column.name);
        if (found == present.end()) changes += ", add column " + Definition(column);
        else if (found->second > 0 && column.type == Type::Text && (column.length > found->second || !IsShort(column)))
            changes += ", modify column " + Definition(column);
    }
    if (!changes.empty()) Alter(connection, table, changes.substr(2));
}

void PrepareIndexes(MysqlConnection& connection, const Table& table) {
    std::map<std::string, Index> present;
    {
        const Bound name[] = {std::string_view(table.name)};
        const auto rows = connection.Run(
            "select index_name, lower(column_name), non_unique from information_schema.statistics "
            "where table_schema=database() and table_name=? order by index_name, seq_in_index",
            name);
        while (rows->Next()) {
            // The rows come in the order of the index, so the collected columns can be compared
            // with the description as a list: (a,b) and (b,a) differ.
            Index& index = present[rows->Text(0)];
            index.columns.push_back(rows->Text(1));
            index.unique = rows->Integer(2) == 0;
        }
    }
    // In one statement, plain indexes take a third of the time. With new columns in it, MariaDB copies the whole table.
    std::string plain;
    std::vector<std::string> unique;
    for (const Index& index : table.indexes) {
        const auto found = present.find(index.name);
        const bool replaces = found != present.end();
        if (replaces && found->second.columns == index.columns && found->second.unique == index.unique) continue;
        // Dropping and adding are one statement, so that the old index survives when the new one
        // can't be built.
        const std::string change = fmt::format("{}add {}", replaces ? fmt::format("drop index `{}`, ", index.name) : "",
                                               Definition(index, table));
        // Each unique index gets its own statement, because duplicates in one would also undo the
        // others.
        if (index.unique) unique.push_back(change);
        else plain += (plain.empty() ? "" : ", ") + change;
    }
    if (!plain.empty()) Alter(connection, table, plain);
    for (const std::string& change : unique) try {
            Alter(connection, table, change);
        } catch (const DuplicateKey& error) {
            // The index is still missing or different afterwards, so the next run tries it again.
            // Other failures end the run.
            base::log::Warning("table {} holds duplicates, so they stay possible: {}", table.name, error.Cause());
        }
}

}  // namespace

void LockSchema(MysqlConnection& connection) {
    // `get_lock` gives 1 when the lock is obtained and 0 after 600 seconds of waiting. Such locks
    // count for the whole server, hence the database in the name, and the hash keeps it within the
    // 64 characters MySQL allows.
    if (connection.Value<std::int64_t>("select get_lock(md5(concat('schema of ', database())), 600)") != 1)
        throw Unavailable("another process changes the schema");
}

void PrepareMysql(MysqlConnection& connection, const std::vector<Table>& tables) {
    CheckIndexNames(tables);
    LockSchema(connection);
    // Read only under the lock, so that tables created by the process that held it before are
    // seen.
    const auto names =
        connection.List<std::string>("select table_name from information_schema.tables where table_schema=database()");
    const std::set<std::string> present(names.begin(), names.end());
    for (const Table& table : tables) {
        if (!present.contains(table.name)) {
            CreateTable(connection, table);
            // A new table already has all its columns and indexes.
            continue;
        }
        PrepareColumns(connection, table);
        PrepareIndexes(connection, table);
    }
}

}  // namespace storage
