#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "storage/connection.h"
#include "workspace/data_tables/row_filter.h"
#include "workspace/data_tables/row_table.h"

namespace workspace {

class RowBatch;

// One data table of a project within one read or one transaction (DataTables). What fails throws Error with a message
// for people, and nothing of the transaction remains.
class OpenDataTable {
public:
    // Only a write has a `change`.
    OpenDataTable(storage::Connection& connection, const DataTable& table, TableChange* change = nullptr);

    const std::vector<DataTableColumn>& Columns() const { return columns_; }

    struct RowPage {
        std::vector<json::Object> rows;  // newest first: id, createdAt, updatedAt and every column, as text or null
        std::int64_t total = 0;
    };
    RowPage GetDataTableRows(std::int64_t limit, std::int64_t offset, const std::vector<RowFilter>& filters);

    // The keys of `values` are names of columns. The two times that every row has may stand there, too, and stay the
    // table's own: a row that was read can be given back. Beside them, the id of a row to add doesn't count either.
    std::int64_t AddDataTableRow(const json::Object& values);
    // False when no row has this id.
    bool UpdateDataTableRow(std::int64_t id, const json::Object& values);
    // That row, or nothing. Nobody else changes it before this change of the table ends.
    std::optional<json::Object> TakeDataTableRow(std::int64_t id);
    // Returns how many there were.
    std::int64_t DeleteDataTableRows(const std::vector<std::int64_t>& ids);
    void ClearDataTableRows();
    // One cell for each of these columns, by their places, as ToCell gives them. The others stay empty.
    std::int64_t InsertRow(std::span<const std::size_t> columns, std::span<const storage::Bound> cells);
    // Many such rows, or none of them.
    void InsertRows(std::span<const std::size_t> columns, const RowBatch& batch);

    // For a long write. Whoever wants to change the columns meanwhile waits alone: MySQL would let all others wait,
    // too.
    void TakeTurn() { rows_->TakeTurn(); }

    void AddDataTableColumn(const DataTableColumn& column) { AddDataTableColumns({column}); }
    // All at once is quicker.
    void AddDataTableColumns(const std::vector<DataTableColumn>& columns);
    void DeleteDataTableColumn(std::string_view name);

    // Null when there is none; letter case doesn't count.
    const DataTableColumn* FindColumn(std::string_view name) const;

    // Makes the SQL table with these columns, or drops it with its rows.
    void Create(const std::vector<DataTableColumn>& columns);
    void Drop();
    // Copies all rows of a table in another database, whose columns this one has, with their ids and times. New rows
    // get ids above `last_id`.
    void TakeRows(OpenDataTable& from, std::int64_t last_id);
    // Brings the description up to date, at the end of the transaction.
    void Finish();

private:
    const DataTableColumn& NeedColumn(std::string_view name) const;
    // Their names as part of a statement, with those that every table has.
    std::string ColumnNames() const;
    std::vector<std::size_t> AllColumns() const;
    void FindPlaces();
    void AddPlace(std::size_t column);
    // A new row's values come to `inserted_`, from which they are inserted.
    void AppendRow(std::span<const storage::Bound> cells);
    void Insert(std::span<const std::size_t> columns, std::size_t rows);
    std::int64_t Change(const std::string& sql, std::span<const storage::Bound> values = {});

    storage::Connection& connection_;
    const std::int64_t id_;
    const std::unique_ptr<RowTable> rows_;
    const std::string now_;  // of everything that this transaction changes
    const std::string described_columns_;
    std::vector<DataTableColumn> columns_;
    std::unordered_map<std::string, std::size_t> places_;  // by their names, in small letters
    bool has_new_columns_ = false;
    std::int64_t added_rows_ = 0;
    const std::int64_t row_count_;
    std::string insert_sql_;
    std::size_t insert_sql_rows_ = 0;
    std::vector<std::size_t> insert_sql_columns_;
    std::vector<storage::Bound> inserted_;
};

}  // namespace workspace
