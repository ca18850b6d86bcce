#include <fmt/format.h>

#include "workspace/data_tables/row_table.h"

namespace workspace {
namespace {

// SQLite takes 2000, with those that every table has.
constexpr std::size_t kMaxColumns = 1990;

std::string Definition(const DataTableColumn& column) {
    return fmt::format("{} {}", QuotedName(column.name), SqliteType(column.Type()));
}

// Without "autoincrement" a new row could take the id of a deleted one, which workflows may still hold.
constexpr std::string_view kFixedColumns =
    "id integer primary key autoincrement, created_at timestamp, updated_at timestamp";

// The columns have the names that people gave them, and change within the transaction.
class InSqlite final : public RowTable {
public:
    InSqlite(storage::Connection& connection, const DataTable& table)
        : RowTable(connection, table), rows_(static_cast<std::size_t>(std::max<std::int64_t>(table.rowCount, 0))) {}

    std::string NameOf(const DataTableColumn& column) const override { return QuotedName(column.name); }
    std::string UtcOf(std::string_view cell) const override { return fmt::format("datetime({})", cell); }
    // There may be texts from other programs among them, and every text is greater than every number.
    std::string HoldsNumber(std::string_view cell) const override { return fmt::format("typeof({})<>'text'", cell); }
    std::size_t MaxSearched() const override { return std::string_view::npos; }

    // SQLite says "UNIQUE constraint failed: dt_<uid>.<column>".
    std::string TakenColumn(const storage::DuplicateKey& error) const override {
        const std::string& cause = error.Cause();
        const std::size_t end = cause.rfind(fmt::format("{}.", uid_));
        return end == cause.npos ? "id" : cause.substr(end + uid_.size() + 1);
    }

    void RequireRoom(const std::vector<DataTableColumn>& columns) const override {
        if (columns.size() > kMaxColumns)
            base::ThrowInternal(fmt::format("a table has at most {} columns", kMaxColumns));
    }

    void TakeTurn() override {}  // there is one writer
    void Create() override { connection_.Execute(fmt::format("create table {} ({})", name_, kFixedColumns)); }
    void Drop() override { connection_.Execute("drop table if exists " + name_); }

    void AddColumns(const std::vector<DataTableColumn>& columns, std::size_t added) override {
        // For each single one, SQLite reads the definitions of all tables again. Copying some rows is quicker.
        constexpr std::size_t kRowsPerColumn = 100;
        const std::size_t had = columns.size() - added;
        if (added > 1 && rows_ < added * kRowsPerColumn) return MakeAnew(columns, had);
        for (const DataTableColumn& column : std::span(columns).subspan(had)) {
            connection_.Execute(fmt::format("alter table {} add column {}", name_, Definition(column)));
            // An index of its own can be dropped with the column; a constraint would stay.
            if (column.unique) CreateIndexOf(column);
        }
    }

    void DropColumn(const DataTableColumn& column, const std::vector<DataTableColumn>& columns) override {
        if (column.unique) {
            // No column can leave a constraint of its SQL table.
            if (!HasIndexOf(column)) MakeAnew(columns, columns.size());
            connection_.Execute("drop index " + QuotedName(IndexOf(column)));
        }
        connection_.Execute(fmt::format("alter table {} drop column {}", name_, QuotedName(column.name)));
    }

    std::string Describe(const std::vector<DataTableColumn>& columns) const override {
        return json::Text(json::ToValue(columns));
    }

private:
    std::string IndexOf(const DataTableColumn& column) const { return fmt::format("uq_{}_{}", uid_, column.name); }

    void CreateIndexOf(const DataTableColumn& column) {
        connection_.Execute(fmt::format("create unique index {} on {} ({})", QuotedName(IndexOf(column)), name_,
                                        QuotedName(column.name)));
    }

    bool HasIndexOf(const DataTableColumn& column) {
        return connection_
            .Value<std::int64_t>("select 1 from sqlite_master where type='index' and name=?", IndexOf(column))
            .has_value();
    }

    // Replaces the SQL table, which has only the first of these columns, by one that has them all. Where the old one
    // has constraints, that has indexes.
    void MakeAnew(const std::vector<DataTableColumn>& columns, std::size_t had) {
        const std::string name = "dt_" + uid_;
        const std::string plain = name + "_plain";
        std::string definitions(kFixedColumns);
        std::string names = "id, created_at, updated_at";
        for (std::size_t at = 0; at < columns.size(); ++at) {
            definitions += ", " + Definition(columns[at]);
            if (at < had) names += ", " + QuotedName(columns[at].name);
        }
        connection_.Execute(fmt::format("create table {} ({})", QuotedName(plain), definitions));
        connection_.Execute(
            fmt::format("insert into {} ({}) select {} from {}", QuotedName(plain), names, names, name_));
        // Ids of deleted rows stay used.
        connection_.Execute("delete from sqlite_sequence where name=?", plain);
        connection_.Execute("update sqlite_sequence set name=? where name=?", plain, name);
        connection_.Execute("drop table " + name_);
        connection_.Execute(fmt::format("alter table {} rename to {}", QuotedName(plain), name_));
        for (const DataTableColumn& column : columns)
            if (column.unique) CreateIndexOf(column);
    }

    const std::size_t rows_;  // when this write began
};

}  // namespace

std::string_view SqliteType(ColumnType type) {
    switch (type) {
        case ColumnType::String: return "text";
        case ColumnType::Number: return "real";
        case ColumnType::Boolean: return "integer";
        case ColumnType::Datetime: return "timestamp";
    }
    return {};
}

std::unique_ptr<RowTable> SqliteRowTable(storage::Connection& connection, const DataTable& table) {
    return std::make_unique<InSqlite>(connection, table);
}

std::unique_ptr<RowTable> RowTable::Of(storage::Connection& connection, const DataTable& table, TableChange* change) {
    return connection.IsSqlite() ? SqliteRowTable(connection, table) : MysqlRowTable(connection, table, change);
}

}  // namespace workspace
