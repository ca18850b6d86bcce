#include "workspace/data_tables/table_change.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "workspace/data_tables/row_table.h"

namespace workspace {
namespace {

// Marks the tables that may be dropped when no description names them.
constexpr std::string_view kComment = "rows of a data table";

std::string LockName(const std::string& uid) { return "data_table#" + uid; }
std::string NameOf(const std::string& uid) { return QuotedName("dt_" + uid); }

// Without the columns that every table has.
std::set<std::string> PresentColumns(storage::Connection& connection, const std::string& uid) {
    const auto names = connection.List<std::string>(
        "select column_name from information_schema.columns where table_schema=database() and table_name=?",
        "dt_" + uid);
    std::set<std::string> columns(names.begin(), names.end());
    for (const char* name : {"id", "created_at", "updated_at"}) columns.erase(name);
    return columns;
}

// An index takes only the beginning of a text, so a unique one has a digest of the whole text. That is stored: beside a
// virtual column, MariaDB copies the whole table for each new column.
std::string Definition(const MysqlColumn& column) {
    const std::string& name = column.sqlName;
    std::string definition = fmt::format("add column {} {}", name, MysqlType(column.Type()));
    if (column.unique && !IsLongText(column)) definition += fmt::format(", add unique index {0}_unique ({0})", name);
    else if (column.unique)
        definition += fmt::format(
            ", add column {0}_digest binary(32) generated always as (unhex(sha2({0},256))) stored"
            ", add unique index {0}_unique ({0}_digest)",
            name);
    return definition;
}

}  // namespace

TableChange::~TableChange() {
    if (!turn_) return;
    try {
        DropUnused();
    } catch (const base::Error& error) {
        base::log::Warning("The data table {} keeps columns that it doesn't use: {} {}", uid_, error.what(),
                           error.Cause());
    }
}

std::vector<std::string> TableChange::TakeColumns(const std::vector<DataTableColumn>& columns) {
    if (!turn_) throw Wish{columns};
    std::vector<std::string> names;
    for (auto column = columns.begin(); column != columns.end(); ++column) {
        const bool is_ready =
            taken_ < ready_.size() && ready_[taken_].type == column->type && ready_[taken_].unique == column->unique;
        if (!is_ready) throw Wish{std::vector<DataTableColumn>(column, columns.end())};
        names.push_back(ready_[taken_++].sqlName);
    }
    return names;
}

void TableChange::Prepare(const std::vector<DataTableColumn>& columns) {
    constexpr auto kIsolation = storage::Isolation::ReadCommitted;
    if (!turn_) {
        turn_ = locks_->LockOrThrow(LockName(uid_));
        seen_ = database_.Read([&](storage::Connection& connection) { return PresentColumns(connection, uid_); });
        DropUnused();
        database_.Write(
            [&](storage::Connection& connection) {
                // The session's collation compares texts byte by byte.
                const auto collation = connection.Value<std::string>("select @@collation_connection").value();
                connection.Execute(fmt::format(
                    "create table if not exists {} (id bigint not null auto_increment primary key, "
                    "created_at varchar(64), updated_at varchar(64)) engine=InnoDB default character set utf8mb4 "
                    "collate {} comment='{}'",
                    NameOf(uid_), collation, kComment));
            },
            kIsolation);
    }
    if (columns.empty()) return;
    ready_.resize(taken_);
    std::string definitions;
    for (const DataTableColumn& column : columns) {
        // No name is used twice: a process that was frozen, and has lost its turn, drops only what it knows.
        const std::string& name = ready_.emplace_back(MysqlColumn{column, "c" + base::RandomHex(6)}).sqlName;
        seen_.insert({name, name + "_digest"});
        definitions += (definitions.empty() ? "" : ", ") + Definition(ready_.back());
    }
    database_.Write(
        [&](storage::Connection& connection) {
            // The connection may have ended after the last try.
            if (!PresentColumns(connection, uid_).contains(ready_.back().sqlName))
                connection.Execute(fmt::format("alter table {} {}", NameOf(uid_), definitions));
        },
        kIsolation);
}

void TableChange::DropUnused() {
    database_.Write(
        [&](storage::Connection& connection) {
            const auto table = connection.Find<DataTable>("where uid=?", uid_);
            if (!table) {
                connection.Execute("drop table if exists " + NameOf(uid_));
                return;
            }
            std::set<std::string> used;
            for (const MysqlColumn& column : MysqlColumn::Of(*table)) used.insert(column.sqlName);
            // What is computed from a column must go before it. Its name begins with that of the column, and "_".
            for (const bool is_computed : {true, false}) {
                std::string unused;
                for (const std::string& name : PresentColumns(connection, uid_)) {
                    const std::size_t end = name.find('_');
                    if ((end != name.npos) == is_computed && seen_.contains(name) &&
                        !used.contains(name.substr(0, end)))
                        unused += fmt::format("{}drop column {}", unused.empty() ? "" : ", ", name);
                }
                if (!unused.empty()) connection.Execute(fmt::format("alter table {} {}", NameOf(uid_), unused));
            }
        },
        storage::Isolation::ReadCommitted);
}

void TableChange::DropForgotten(storage::Database& database, state::Locks& locks) {
    const auto [tables, described] = database.Read([](storage::Connection& connection) {
        return std::pair(connection.List<std::string>("select table_name from information_schema.tables "
                                                      "where table_schema=database() and table_comment=?",
                                                      kComment),
                         connection.List<std::string>("select uid from data_table_meta"));
    });
    for (const std::string& table : tables) {
        const std::string uid = table.substr(std::string_view("dt_").size());
        // Some servers keep the names of tables in small letters.
        if (std::ranges::any_of(described, [&](const std::string& one) { return base::SameIgnoringCase(one, uid); }))
            continue;
        TableChange change(database, &locks, uid);
        change.turn_ = locks.TryLock(LockName(uid));  // dropped by its end, unless somebody is just making it
    }
}

}  // namespace workspace
