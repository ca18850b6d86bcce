/*
 * Reads and changes the rows and columns of one data table through a single connection, with
 * RowTable supplying what differs between databases. Values are matched to columns by name through
 * `places_`, turned into bound cells, and sent through Change, which translates a clash in a
 * unique column into a message for people. Inserts share the buffer `inserted_` and a statement
 * that is kept for the next one of the same shape. Changes to rows and columns are only noted in
 * `added_rows_` and `has_new_columns_`; Finish has to run at the end to bring them into the
 * table's description.
 */
#include "workspace/data_tables/open_data_table.h"

#include <fmt/format.h>

#include <algorithm>
#include <numeric>

#include "base/reason.h"
#include "base/text/characters.h"
#include "base/text/values.h"
#include "storage/database.h"
#include "workspace/data_tables/cells.h"
#include "workspace/data_tables/row_batch.h"

namespace workspace {
namespace {

// SQLite binds at most 32,766 values.
constexpr std::size_t kMaxBoundIds = 10'000;
// The order matters: GetDataTableRows and TakeRows read these by the places 0 to 2, AppendRow
// binds them in the same order, and the table's own columns follow from place 3.
constexpr std::string_view kFixedNames = "id, created_at, updated_at";
constexpr std::size_t kFixedColumns = 3;
// A page is held whole, more than once.
constexpr std::size_t kMaxPageBytes = std::size_t(64) << 20;
// A row with ten columns has 13 entries and so counts 2600 bytes before any text, which ends a
// page after some 25,000 rows even if their cells are empty.
constexpr std::size_t kBytesOfCell = 200;  // beside its text: its name, its place, and both again in the answer

}  // namespace

// The time is taken once, so that the rows written through this object share it. The description's
// text is kept as it was read, for Finish to compare.
OpenDataTable::OpenDataTable(storage::Connection& connection, const DataTable& table, TableChange* change)
    : connection_(connection),
      id_(table.id),
      rows_(RowTable::Of(connection, table, change)),
      now_(RowTime(base::Now())),
      described_columns_(table.columns),
      columns_(table.Columns()),
      row_count_(table.rowCount) {
    FindPlaces();
}

// Without filters, the total comes from the description as it was read and no rows are counted.
// With filters, SQLite finds the page by its ids, while MySQL counts first and then skips rows by
// the offset.
OpenDataTable::RowPage OpenDataTable::GetDataTableRows(std::int64_t limit, std::int64_t offset,
                                                       const std::vector<RowFilter>& filters) {
    RowSelection selection = BuildFilterSql(filters, columns_, *rows_);
    std::vector<storage::Bound>& values = selection.values;
    RowPage page{.total = row_count_};
    if (!selection.sql.empty() && connection_.IsSqlite()) {
        // One scan counts the rows and finds where the page lies.
        std::int64_t first = 0;
        std::int64_t last = 0;
        page.total = 0;
        const auto ids =
            connection_.Run("select id from " + rows_->Name() + selection.sql + " order by id desc", values);
        while (ids->Next()) {
            // With limit 10, offset 20 and 45 matching rows, `place` runs from -20 to 24: `first`
            // is the id of the 21st row, `last` that of the 30th, and the total comes to 45.
            const std::int64_t place = page.total++ - offset;
            if (place == 0) first = ids->Integer(0);
            if (place >= 0 && place < limit) last = ids->Integer(0);
        }
        // No row lies on the page, as when the offset is beyond the end. The total is right all
        // the same.
        if (last == 0) return page;
        // The ids descend, so `last` is the lower bound. The filter stays in the statement, since
        // rows that don't match may lie between the two ids; the offset is used up by now.
        selection.sql += " and id between ? and ?";
        values.insert(values.end(), {last, first});
        offset = 0;
    } else if (!selection.sql.empty()) {
        const auto rows = connection_.Run("select count(*) from " + rows_->Name() + selection.sql, values);
        if (rows->Next()) page.total = rows->Integer(0);
    }

    // Values are bound by position: those of the filter, then the two ids if there are any, then
    // limit and offset.
    values.insert(values.end(), {limit, offset});
    const auto rows = connection_.Run(fmt::format("select {} from {}{} order by id desc limit ? offset ?",
                                                  ColumnNames(), rows_->Name(), selection.sql),
                                      values);
    std::size_t bytes = 0;
    while (rows->Next()) {
        json::Object& row = page.rows.emplace_back();
        row.reserve(kFixedColumns + columns_.size());
        row.emplace("id", rows->Integer(0));
        row.emplace("createdAt", ShownRowTime(rows->Text(1)));
        row.emplace("updatedAt", ShownRowTime(rows->Text(2)));
        int place = kFixedColumns;
        for (const DataTableColumn& column : columns_) {
            const json::Value& cell = row.emplace(column.name, ShownCell(*rows, place++, column.Type())).first->value();
            bytes += cell.is_string() ? cell.get_string().size() : 0;
        }
        bytes += row.size() * kBytesOfCell;
        // Checked after each row, so reading stops at the first one too many instead of after the
        // whole page.
        if (bytes > kMaxPageBytes)
            base::ThrowInvalid("these rows are too many or too long to be given at once: ask for fewer",
                               base::OnPages("data_tables.too_long"));
    }
    return page;
}

std::int64_t OpenDataTable::AddDataTableRow(const json::Object& values) {
    std::vector<storage::Bound> cells(columns_.size());
    // Sized once and never grown, so that texts which cells may point to stay where they are until
    // the insert.
    std::vector<std::string> made(values.size());
    // Both times together mark a row that was read before. Without them, "id" goes to NeedColumn
    // like any other name.
    const bool was_read = values.contains("createdAt") && values.contains("updatedAt");
    for (std::size_t at = 0; const auto& [name, value] : values) {
        if (IsKeptTime(name) || (was_read && name == "id")) continue;
        const DataTableColumn& column = NeedColumn(name);
        // NeedColumn returns a reference into `columns_`, so the distance from its start is the
        // column's place.
        cells[&column - columns_.data()] = ToCell(column, value, made[at++]);
    }
    return InsertRow(AllColumns(), cells);
}

// The cells have to stand in the order of `columns`, one for each, because Insert binds them by
// position.
std::int64_t OpenDataTable::InsertRow(std::span<const std::size_t> columns, std::span<const storage::Bound> cells) {
    inserted_.clear();
    AppendRow(cells);
    Insert(columns, 1);
    return connection_.LastId();
}

// The rows go into one statement, so a clash in one of them keeps out the others, too.
void OpenDataTable::InsertRows(std::span<const std::size_t> columns, const RowBatch& batch) {
    inserted_.clear();
    for (std::size_t at = 0; at < batch.Rows(); ++at) AppendRow(batch.Row(at));
    Insert(columns, batch.Rows());
}

void OpenDataTable::AppendRow(std::span<const storage::Bound> cells) {
    // The empty first value leaves the choice of the id to the database. The views point into
    // `now_`, which lives as long as this object.
    inserted_.insert(inserted_.end(), {storage::Bound(), std::string_view(now_), std::string_view(now_)});
    inserted_.insert(inserted_.end(), cells.begin(), cells.end());
}

// Copies in the order of the ids and in batches whose rows include the id and both times, so
// AppendRow, which would set new ones, is left out. Columns are matched by place, not by name:
// both tables must have them in the same order.
void OpenDataTable::TakeRows(OpenDataTable& from, std::int64_t last_id) {
    RowBatch batch(kFixedColumns + columns_.size());
    const auto flush = [&] {
        inserted_.clear();
        for (std::size_t at = 0; at < batch.Rows(); ++at)
            inserted_.insert(inserted_.end(), batch.Row(at).begin(), batch.Row(at).end());
        // The last flush may find nothing to write, and Insert would still build a statement with
        // one row.
        if (batch.Rows() > 0) Insert(AllColumns(), batch.Rows());
        batch.Clear();
    };
    std::int64_t highest = 0;
    std::vector<storage::Bound> row(kFixedColumns + columns_.size());
    // One string for each place, so that the views in `row` don't share a text while the row is
    // put together.
    std::vector<std::string> texts(row.size());
    const auto rows =
        from.connection_.Run(fmt::format("select {} from {} order by id", from.ColumnNames(), from.rows_->Name()), {});
    while (rows->Next()) {
        row[0] = highest = rows->Integer(0);
        row[1] = std::string_view(texts[1] = rows->Text(1));
        row[2] = std::string_view(texts[2] = rows->Text(2));
        for (std::size_t at = 0; at < columns_.size(); ++at) {
            const std::size_t place = kFixedColumns + at;
            const int source = static_cast<int>(place);
            row[place] = {};
            if (rows->IsNull(source)) continue;
            const ColumnType was = from.columns_[at].Type();
            switch (const ColumnType type = columns_[at].Type()) {
                case ColumnType::Number: row[place] = rows->Real(source); break;
                case ColumnType::Boolean: row[place] = rows->Integer(source); break;
                case ColumnType::String:
                case ColumnType::Datetime:
                    // When a text column takes over cells of another type, it gets them in the
                    // form in which the old table showed them.
                    if (was == type) texts[place] = rows->Text(source);
                    else texts[place] = ShownCell(*rows, source, was).as_string();
                    row[place] = std::string_view(texts[place]);
                    break;
            }
        }
        batch.Add(row);
        if (batch.IsFull()) flush();
    }
    flush();
    // Suppose the greatest copied id is 7 and `last_id` is 12: a row 12 is added and deleted
    // again, and the next new row gets 13. The two steps cancel out in `added_rows_`.
    if (last_id <= highest) return;
    // A database counts on from the greatest id that it has seen.
    inserted_.assign(row.size(), storage::Bound());
    inserted_[0] = last_id;
    Insert(AllColumns(), 1);
    DeleteDataTableRows({last_id});
}

// Builds one statement for several rows and keeps it while the number of rows and the columns stay
// the same. Two rows with one column need "(?, ?, ?, ?), (?, ?, ?, ?)", and `inserted_` must hold
// those eight values in that order.
void OpenDataTable::Insert(std::span<const std::size_t> columns, std::size_t rows) {
    if (rows != insert_sql_rows_ || !std::ranges::equal(columns, insert_sql_columns_)) {
        std::string names(kFixedNames);
        std::string row = "(?, ?, ?";
        for (const std::size_t column : columns) {
            names += ", " + rows_->NameOf(columns_[column]);
            row += ", ?";
        }
        row += ")";
        insert_sql_ = fmt::format("insert into {} ({}) values {}", rows_->Name(), names, row);
        for (std::size_t more = 1; more < rows; ++more) insert_sql_.append(", ").append(row);
        insert_sql_rows_ = rows;
        insert_sql_columns_.assign(columns.begin(), columns.end());
    }
    added_rows_ += Change(insert_sql_, inserted_);
}

// The names in the statement and the values in `bound` grow together, with the time first and the
// id last. An "id" among the values isn't skipped here, unlike in AddDataTableRow with a row that
// was read.
bool OpenDataTable::UpdateDataTableRow(std::int64_t id, const json::Object& values) {
    std::string changes = "updated_at=?";
    std::vector<storage::Bound> bound{std::string_view(now_)};
    std::vector<std::string> made(values.size());
    for (const auto& [name, value] : values) {
        if (IsKeptTime(name)) continue;
        const DataTableColumn& column = NeedColumn(name);
        changes += fmt::format(", {}=?", rows_->NameOf(column));
        // The time already stands in `bound`, so one less than its size is the next unused text.
        bound.push_back(ToCell(column, value, made[bound.size() - 1]));
    }
    bound.push_back(id);
    return Change(fmt::format("update {} set {} where id=?", rows_->Name(), changes), bound) > 0;
}

std::optional<json::Object> OpenDataTable::TakeDataTableRow(std::int64_t id) {
    // MySQL lets others change a row that was only read.
    const std::vector<storage::Bound> bound{id};
    // Changes nothing in the row but locks it until the transaction ends. It has to come before
    // the read, or another writer could slip in between.
    Change(fmt::format("update {} set updated_at=updated_at where id=?", rows_->Name()), bound);
    RowPage page = GetDataTableRows(1, 0, {{.column = "id", .operator_ = "equals", .value = std::to_string(id)}});
    if (page.rows.empty()) return std::nullopt;
    return std::move(page.rows.front());
}

std::int64_t OpenDataTable::DeleteDataTableRows(const std::vector<std::int64_t>& ids) {
    std::int64_t deleted = 0;
    // 25,000 ids make three statements, with 10,000, 10,000 and 5,000 of them. An empty list makes
    // none and returns 0.
    for (std::size_t first = 0; first < ids.size(); first += kMaxBoundIds) {
        const std::size_t count = std::min(ids.size() - first, kMaxBoundIds);
        std::string places = "?";
        for (std::size_t more = 1; more < count; ++more) places += ",?";
        const auto some = std::span(ids).subspan(first, count);
        const std::vector<storage::Bound> bound(some.begin(), some.end());
        deleted += Change(fmt::format("delete from {} where id in ({})", rows_->Name(), places), bound);
    }
    // Counts the rows that were really deleted, so ids that don't exist leave the table's count
    // alone.
    added_rows_ -= deleted;
    return deleted;
}

void OpenDataTable::ClearDataTableRows() {
    // Others may have added some since the description was read.
    added_rows_ -= Change("delete from " + rows_->Name());
}

void OpenDataTable::AddDataTableColumns(const std::vector<DataTableColumn>& columns) {
    // Each column joins `columns_` and `places_` before the next is checked, so a name that stands
    // twice in the list is refused as well.
    for (const DataTableColumn& column : columns) {
        if (IsReservedColumn(column.name))
            base::ThrowInternal(fmt::format("column name '{}' is reserved", column.name));
        if (FindColumn(column.name)) base::ThrowInternal(fmt::format("column '{}' already exists", column.name));
        columns_.push_back(column);
        AddPlace(columns_.size() - 1);
    }
    // Must come before AddColumns, so that a table that would be too wide is refused before its
    // columns are asked for.
    rows_->RequireRoom(columns_);
    rows_->AddColumns(columns_, columns.size());
    has_new_columns_ = true;
    // No insert has 0 rows, so this makes the next one build its statement anew.
    insert_sql_rows_ = 0;
}

void OpenDataTable::DeleteDataTableColumn(std::string_view name) {
    // Compares the name exactly, where FindColumn would overlook letter case.
    const auto column = std::ranges::find(columns_, name, &DataTableColumn::name);
    if (column == columns_.end()) base::ThrowInternal(fmt::format("column '{}' not found", name));
    // Has to happen before the erase, while `column` still points to the column being dropped.
    rows_->DropColumn(*column, columns_);
    columns_.erase(column);
    // The columns behind the dropped one have moved up by one, so their old places would lead to
    // the wrong cells.
    FindPlaces();
    has_new_columns_ = true;
    insert_sql_rows_ = 0;
}

// The result points into `columns_` and is no longer valid once columns are added or dropped.
const DataTableColumn* OpenDataTable::FindColumn(std::string_view name) const {
    auto place = places_.find(base::Lower(name));
    // Headings from a Mac may have their accents as characters of their own.
    if (place == places_.end() && !base::IsAscii(name)) place = places_.find(base::Lower(base::Composed(name)));
    return place == places_.end() ? nullptr : &columns_[place->second];
}

// emplace keeps the entry that is there already. The first pass therefore gives each name as
// written its own place, and the second adds composed forms only where no column has taken them.
void OpenDataTable::FindPlaces() {
    places_.clear();
    // The same name counts before one that is only composed in another way.
    for (std::size_t column = 0; column < columns_.size(); ++column)
        places_.emplace(base::Lower(columns_[column].name), column);
    for (std::size_t column = 0; column < columns_.size(); ++column) AddPlace(column);
}

void OpenDataTable::AddPlace(std::size_t column) {
    const std::string& name = columns_[column].name;
    places_.emplace(base::Lower(name), column);
    places_.emplace(base::Lower(base::Composed(name)), column);
}

// RefuseUnknownColumn has to throw, as there is no column to return after it.
const DataTableColumn& OpenDataTable::NeedColumn(std::string_view name) const {
    if (const DataTableColumn* column = FindColumn(name)) return *column;
    RefuseUnknownColumn(name);
}

std::vector<std::size_t> OpenDataTable::AllColumns() const {
    std::vector<std::size_t> all(columns_.size());
    std::iota(all.begin(), all.end(), 0);
    return all;
}

std::string OpenDataTable::ColumnNames() const {
    std::string names(kFixedNames);
    for (const DataTableColumn& column : columns_) names += ", " + rows_->NameOf(column);
    return names;
}

// The columns take the same way as later additions, so the checks of names and room hold for a new
// table, too.
void OpenDataTable::Create(const std::vector<DataTableColumn>& columns) {
    rows_->Create();
    AddDataTableColumns(columns);
}

void OpenDataTable::Drop() {
    rows_->Drop();
    connection_.Delete<DataTable>("where id=?", id_);
}

// The count is changed by a difference, not set, so rows that others have added meanwhile stay
// counted. The columns are replaced only if their description still reads as it did at the start;
// otherwise the exception keeps this change from overwriting the other one.
void OpenDataTable::Finish() {
    // Last, since other writers wait for the end of whoever has changed the description.
    if (added_rows_ != 0)
        connection_.Execute("update data_table_meta set row_count=row_count+? where id=?", added_rows_, id_);
    if (has_new_columns_ && connection_.Update<DataTable>("columns=? where id=? and columns=?",
                                                          rows_->Describe(columns_), id_, described_columns_) == 0)
        throw storage::Unavailable("another process has changed the table's columns meanwhile");
}

// The changes to rows go through here, so a value that is already taken gives the same message,
// with the column's name as people know it, for an insert and for an update.
std::int64_t OpenDataTable::Change(const std::string& sql, std::span<const storage::Bound> values) {
    try {
        return connection_.Change(sql, values);
    } catch (const storage::DuplicateKey& error) {
        const std::string column = rows_->TakenColumn(error);
        base::ThrowInternal(fmt::format("column '{}' is unique, and another row has this value already", column),
                            base::OnPages("data_tables.taken").With("column", column));
    }
}

}  // namespace workspace
