#include "workspace/data_tables/open_data_table.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/reason.h"
#include "base/text/values.h"
#include "storage/database.h"
#include "workspace/data_tables/cells.h"

namespace workspace {
namespace {

// SQLite takes 2000, with those that every table has.
constexpr std::size_t kMaxColumns = 1990;
// SQLite binds at most 32,766 values.
constexpr std::size_t kMaxBoundIds = 10'000;
// A page is held whole, more than once.
constexpr std::size_t kMaxPageBytes = std::size_t(64) << 20;
constexpr std::size_t kBytesOfCell = 200;  // beside its text: its name, its place, and both again in the answer

std::string_view SqlType(std::string_view type) {
    if (type == "number") return "real";
    if (type == "boolean") return "integer";
    return type == "datetime" ? "timestamp" : "text";
}

std::string Definition(const DataTableColumn& column) {
    return fmt::format("{} {}", QuotedName(column.name), SqlType(column.type));
}

// Without "autoincrement" a new row could take the id of a deleted one, which workflows may still hold.
constexpr std::string_view kFixedColumns =
    "id integer primary key autoincrement, created_at timestamp, updated_at timestamp";

// SQLite says "UNIQUE constraint failed: dt_<uid>.<column>".
std::string ColumnOf(const storage::DuplicateKey& error, std::string_view uid) {
    const std::string& cause = error.Cause();
    const std::size_t end = cause.rfind(fmt::format("{}.", uid));
    return end == cause.npos ? "id" : cause.substr(end + uid.size() + 1);
}

}  // namespace

OpenDataTable::OpenDataTable(storage::Connection& connection, const DataTable& table)
    : connection_(connection),
      id_(table.id),
      uid_(table.uid),
      table_(QuotedName("dt_" + table.uid)),
      now_(RowTime(base::Now())),
      columns_(table.Columns()),
      row_count_(table.rowCount) {}

OpenDataTable::RowPage OpenDataTable::GetDataTableRows(std::int64_t limit, std::int64_t offset,
                                                       const std::vector<RowFilter>& filters) {
    const RowSelection selection = BuildFilterSql(filters, columns_);
    std::vector<storage::Bound> values = selection.values;
    RowPage page{.total = row_count_};
    if (!selection.sql.empty()) {
        const auto rows = connection_.Run("select count(*) from " + table_ + selection.sql, values);
        if (rows->Next()) page.total = rows->Integer(0);
    }

    std::string columns = "id, created_at, updated_at";
    for (const DataTableColumn& column : columns_) columns += ", " + QuotedName(column.name);
    values.insert(values.end(), {limit, offset});
    const auto rows = connection_.Run(
        fmt::format("select {} from {}{} order by id desc limit ? offset ?", columns, table_, selection.sql), values);
    std::size_t bytes = 0;
    while (rows->Next()) {
        json::Object& row = page.rows.emplace_back();
        row.reserve(3 + columns_.size());
        row.emplace("id", rows->Integer(0));
        row.emplace("createdAt", ShownRowTime(rows->Text(1)));
        row.emplace("updatedAt", ShownRowTime(rows->Text(2)));
        int place = 3;
        for (const DataTableColumn& column : columns_) {
            const json::Value& cell = row.emplace(column.name, ShownCell(*rows, place++, column.type)).first->value();
            bytes += cell.is_string() ? cell.get_string().size() : 0;
        }
        bytes += row.size() * kBytesOfCell;
        if (bytes > kMaxPageBytes) base::ThrowInvalid("these rows are more than 64 MB: ask for fewer at once");
    }
    return page;
}

std::int64_t OpenDataTable::AddDataTableRow(const json::Object& values) {
    std::vector<storage::Bound> cells(columns_.size());
    std::vector<std::string> made(values.size());
    for (std::size_t at = 0; const auto& [name, value] : values) {
        if (IsKeptTime(name)) continue;
        const DataTableColumn& column = NeedColumn(name);
        cells[&column - columns_.data()] = ToCell(column, value, made[at++]);
    }
    return InsertRow(cells);
}

std::int64_t OpenDataTable::InsertRow(std::span<const storage::Bound> cells) {
    if (insert_sql_.empty()) {
        std::string names = "created_at, updated_at";
        std::string places = "?, ?";
        for (const DataTableColumn& column : columns_) {
            names += ", " + QuotedName(column.name);
            places += ", ?";
        }
        insert_sql_ = fmt::format("insert into {} ({}) values ({})", table_, names, places);
    }
    inserted_.assign({std::string_view(now_), std::string_view(now_)});
    inserted_.insert(inserted_.end(), cells.begin(), cells.end());
    added_rows_ += Change(insert_sql_, inserted_);
    return connection_.LastId();
}

bool OpenDataTable::UpdateDataTableRow(std::int64_t id, const json::Object& values) {
    std::string changes = "updated_at=?";
    std::vector<storage::Bound> bound{std::string_view(now_)};
    std::vector<std::string> made(values.size());
    for (const auto& [name, value] : values) {
        if (IsKeptTime(name)) continue;
        const DataTableColumn& column = NeedColumn(name);
        changes += fmt::format(", {}=?", QuotedName(column.name));
        bound.push_back(ToCell(column, value, made[bound.size() - 1]));
    }
    bound.push_back(id);
    return Change(fmt::format("update {} set {} where id=?", table_, changes), bound) > 0;
}

void OpenDataTable::DeleteDataTableRows(const std::vector<std::int64_t>& ids) {
    for (std::size_t first = 0; first < ids.size(); first += kMaxBoundIds) {
        const std::size_t count = std::min(ids.size() - first, kMaxBoundIds);
        std::string places = "?";
        for (std::size_t more = 1; more < count; ++more) places += ",?";
        const auto some = std::span(ids).subspan(first, count);
        const std::vector<storage::Bound> bound(some.begin(), some.end());
        added_rows_ -= Change(fmt::format("delete from {} where id in ({})", table_, places), bound);
    }
}

void OpenDataTable::ClearDataTableRows() {
    Change("delete from " + table_);
    added_rows_ = -row_count_;
}

void OpenDataTable::AddDataTableColumn(const DataTableColumn& column) {
    if (IsReservedColumn(column.name)) base::ThrowInternal(fmt::format("column name '{}' is reserved", column.name));
    if (FindColumn(column.name)) base::ThrowInternal(fmt::format("column '{}' already exists", column.name));
    if (columns_.size() >= kMaxColumns) base::ThrowInternal(fmt::format("a table has at most {} columns", kMaxColumns));
    Change(fmt::format("alter table {} add column {}", table_, Definition(column)));
    // An index of its own can be dropped with the column; a constraint would stay.
    if (column.unique) CreateIndexOf(column.name);
    columns_.push_back(column);
    has_new_columns_ = true;
    insert_sql_.clear();
}

void OpenDataTable::DeleteDataTableColumn(std::string_view name) {
    const auto column = std::ranges::find(columns_, name, &DataTableColumn::name);
    if (column == columns_.end()) base::ThrowInternal(fmt::format("column '{}' not found", name));
    if (column->unique) {
        if (!HasIndexOf(name)) ReplaceConstraints();
        Change("drop index " + IndexOf(name));
    }
    Change(fmt::format("alter table {} drop column {}", table_, QuotedName(name)));
    columns_.erase(column);
    has_new_columns_ = true;
    insert_sql_.clear();
}

const DataTableColumn* OpenDataTable::FindColumn(std::string_view name) const {
    const auto column = std::ranges::find_if(
        columns_, [&](const DataTableColumn& one) { return base::SameIgnoringCase(one.name, name); });
    return column == columns_.end() ? nullptr : &*column;
}

const DataTableColumn& OpenDataTable::NeedColumn(std::string_view name) const {
    if (const DataTableColumn* column = FindColumn(name)) return *column;
    RefuseUnknownColumn(name);
}

void OpenDataTable::Create(const std::vector<DataTableColumn>& columns) {
    Change(fmt::format("create table {} ({})", table_, kFixedColumns));
    for (const DataTableColumn& column : columns) AddDataTableColumn(column);
}

void OpenDataTable::Drop() {
    Change("drop table if exists " + table_);
    connection_.Delete<DataTable>("where id=?", id_);
}

void OpenDataTable::Finish() {
    if (added_rows_ != 0)
        connection_.Execute("update data_table_meta set row_count=row_count+? where id=?", added_rows_, id_);
    if (has_new_columns_)
        connection_.Update<DataTable>("columns=? where id=?", json::Text(json::ToValue(columns_)), id_);
}

std::string OpenDataTable::IndexOf(std::string_view column) const {
    return QuotedName(fmt::format("uq_{}_{}", uid_, column));
}

void OpenDataTable::CreateIndexOf(std::string_view column) {
    Change(fmt::format("create unique index {} on {} ({})", IndexOf(column), table_, QuotedName(column)));
}

bool OpenDataTable::HasIndexOf(std::string_view column) {
    return connection_
        .Value<std::int64_t>("select 1 from sqlite_master where type='index' and name=?",
                             fmt::format("uq_{}_{}", uid_, column))
        .has_value();
}

void OpenDataTable::ReplaceConstraints() {
    const std::string name = "dt_" + uid_;
    const std::string plain = name + "_plain";
    std::string definitions(kFixedColumns);
    std::string names = "id, created_at, updated_at";
    for (const DataTableColumn& column : columns_) {
        definitions += ", " + Definition(column);
        names += ", " + QuotedName(column.name);
    }
    Change(fmt::format("create table {} ({})", QuotedName(plain), definitions));
    Change(fmt::format("insert into {} ({}) select {} from {}", QuotedName(plain), names, names, table_));
    // Ids of deleted rows stay used.
    connection_.Execute("delete from sqlite_sequence where name=?", plain);
    connection_.Execute("update sqlite_sequence set name=? where name=?", plain, name);
    Change("drop table " + table_);
    Change(fmt::format("alter table {} rename to {}", QuotedName(plain), table_));
    for (const DataTableColumn& column : columns_)
        if (column.unique) CreateIndexOf(column.name);
}

std::int64_t OpenDataTable::Change(const std::string& sql, std::span<const storage::Bound> values) {
    try {
        return connection_.Change(sql, values);
    } catch (const storage::DuplicateKey& error) {
        const std::string column = ColumnOf(error, uid_);
        base::ThrowInternal(fmt::format("column '{}' is unique, and another row has this value already", column),
                            base::OnPages("data_tables.taken").With("column", column));
    }
}

}  // namespace workspace
