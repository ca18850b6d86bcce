#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "storage/connection.h"
#include "workspace/data_tables/row_filter.h"

namespace workspace {

// One data table of a project within one read or one transaction (DataTables). What fails throws Error with a message
// for people, and nothing of the transaction remains.
class OpenDataTable {
public:
    OpenDataTable(storage::Connection& connection, const DataTable& table);

    const std::vector<DataTableColumn>& Columns() const { return columns_; }

    struct RowPage {
        std::vector<json::Object> rows;  // newest first: id, createdAt, updatedAt and every column, as text or null
        std::int64_t total = 0;
    };
    RowPage GetDataTableRows(std::int64_t limit, std::int64_t offset, const std::vector<RowFilter>& filters);

    // The keys of `values` are names of columns. The two times that every row has may stand there, too, and stay the
    // table's own: a row that was read can be given back.
    std::int64_t AddDataTableRow(const json::Object& values);
    // False when no row has this id.
    bool UpdateDataTableRow(std::int64_t id, const json::Object& values);
    void DeleteDataTableRows(const std::vector<std::int64_t>& ids);
    void ClearDataTableRows();
    // One cell for each column, in their order, as ToCell gives them.
    std::int64_t InsertRow(std::span<const storage::Bound> cells);

    void AddDataTableColumn(const DataTableColumn& column);
    void DeleteDataTableColumn(std::string_view name);

    // Null when there is none; letter case doesn't count.
    const DataTableColumn* FindColumn(std::string_view name) const;

    // Makes the SQL table with these columns, or drops it with its rows.
    void Create(const std::vector<DataTableColumn>& columns);
    void Drop();
    // Brings the description up to date, at the end of the transaction.
    void Finish();

private:
    const DataTableColumn& NeedColumn(std::string_view name) const;
    std::string IndexOf(std::string_view column) const;
    void CreateIndexOf(std::string_view column);
    bool HasIndexOf(std::string_view column);
    // A unique column may be so by a constraint of the SQL table, which no column can leave. A new SQL table with the
    // same rows has indexes instead.
    void ReplaceConstraints();
    std::int64_t Change(const std::string& sql, std::span<const storage::Bound> values = {});

    storage::Connection& connection_;
    const std::int64_t id_;
    const std::string uid_;
    const std::string table_;  // quoted
    const std::string now_;    // of everything that this transaction changes
    std::vector<DataTableColumn> columns_;
    bool has_new_columns_ = false;
    std::int64_t added_rows_ = 0;
    const std::int64_t row_count_;
    std::string insert_sql_;
    std::vector<storage::Bound> inserted_;
};

}  // namespace workspace
