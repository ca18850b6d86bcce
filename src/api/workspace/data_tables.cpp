/*
 * Serves the data tables of a project: the tables themselves, their columns, their rows, and the
 * import of a file into one of them. Handlers check the request and then turn to `tables_` with
 * the caller's project and the table's uid. Work on a table's columns and rows runs in a function
 * handed to `Write` or `Read`, which supplies the open table and passes the function's result
 * back. `Import` reads a multipart form and may answer with questions before it writes anything.
 * The handlers capture `this`, so the object must live as long as its routes can be called.
 */
#include "api/workspace/data_tables.h"

#include "ai/knowledge/document_text.h"
#include "api/frame/paging.h"
#include "api/frame/routes.h"
#include "base/changed.h"
#include "base/text/encoding.h"
#include "base/text/values.h"
#include "http/bodies/multipart.h"
#include "workspace/data_tables/data_tables.h"
#include "workspace/data_tables/import.h"
#include "workspace/sheets/sheet.h"

namespace api {
namespace {

using base::codes::kInvalidParams;
using base::codes::kNotExist;
using workspace::DataTable;
using workspace::DataTableColumn;
using workspace::OpenDataTable;

// The base of the requests that address one table, and also the answer to creating one.
struct Uid {
    std::string uid;
};
BOOST_DESCRIBE_STRUCT(Uid, (), (uid))

struct NewTable {
    std::string name;
    std::vector<DataTableColumn> columns;
};
BOOST_DESCRIBE_STRUCT(NewTable, (), (name, columns))

struct TableList : Paging {
    std::string keyword;
};
BOOST_DESCRIBE_STRUCT(TableList, (Paging), (keyword))

struct NewName : Uid {
    std::string name;
};
BOOST_DESCRIBE_STRUCT(NewName, (Uid), (name))

struct NewColumn : Uid {
    std::string name;
    std::string type;
    bool unique = false;
};
BOOST_DESCRIBE_STRUCT(NewColumn, (Uid), (name, type, unique))

struct ColumnName : Uid {
    std::string colName;
};
BOOST_DESCRIBE_STRUCT(ColumnName, (Uid), (colName))

struct RowData : Uid {
    // Adding a row does not read this, and deleting one does not read `data`; the same struct
    // serves both.
    std::int64_t rowId = 0;
    json::Object data;
};
BOOST_DESCRIBE_STRUCT(RowData, (Uid), (rowId, data))

struct ChangedRow : RowData {
    // Absent and empty differ: without it the update is made unchecked, while an empty object
    // compares no cells but still makes a missing row an error.
    std::optional<json::Object> before;  // the cells as the caller has read them
};
BOOST_DESCRIBE_STRUCT(ChangedRow, (RowData), (before))

struct RowIds : Uid {
    std::vector<std::int64_t> rowIds;
};
BOOST_DESCRIBE_STRUCT(RowIds, (Uid), (rowIds))

struct RowList : Uid {
    std::int64_t limit = 0;
    std::int64_t offset = 0;
    json::Value filters;
};
BOOST_DESCRIBE_STRUCT(RowList, (Uid), (limit, offset, filters))

struct TableDesc {
    std::string uid;
    std::string name;
    std::vector<DataTableColumn> columns;
    base::Time createAt;
    base::Time updateAt;
};
BOOST_DESCRIBE_STRUCT(TableDesc, (), (uid, name, columns, createAt, updateAt))

TableDesc Describe(const DataTable& table) {
    // The values are matched to the fields of `TableDesc` by position, so a field added or moved
    // there must be added or moved here too. `uid` and `name`, or the two times, could be swapped
    // without a compile error.
    return {table.uid, table.name, table.Columns(), table.createAt, table.updateAt};
}

// Names that people give can be typed anywhere; those of imported columns may be any text.
bool IsColumnName(std::string_view name) {
    constexpr std::string_view kDigits = "0123456789";
    constexpr std::string_view kOthers = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ_";
    // The test for emptiness must precede `name[0]`. So "price_2" passes, while "", "2price" and
    // "unit price" do not. Letters are looked up in a fixed list, so the result does not depend on
    // the locale, and the bytes of accented letters are refused.
    return !name.empty() && kDigits.find(name[0]) == kDigits.npos && std::ranges::all_of(name, [&](char c) {
        return kDigits.find(c) != kDigits.npos || kOthers.find(c) != kOthers.npos;
    });
}

}  // namespace

void DataTableApi::Register(Routes& routes) {
    routes.Post("/data_table/create", Right::Write, [this](const Caller& caller, const NewTable& request) {
        if (request.name.empty()) throw caller.Refusal(kInvalidParams, "invalid_request_param", "name is required");
        // All columns are checked before the table is created, so one bad column leaves no table
        // behind. An empty list of columns passes this check.
        for (const DataTableColumn& column : request.columns) {
            if (!IsColumnName(column.name)) base::ThrowInvalid("invalid column name");
            if (!workspace::IsDataTableType(column.type)) base::ThrowInvalid("invalid column type");
        }
        return Ok(Uid{tables_.CreateDataTable(caller.project, caller.user, request.name, request.columns)});
    });

    routes.Post("/data_table/list", Right::Read, [this](const Caller& caller, const TableList& request) {
        const auto page = tables_.GetDataTableList(caller.project, request.keyword, request.limit, request.offset);
        std::vector<TableDesc> list;
        for (const DataTable& table : page.list) list.push_back(Describe(table));
        return List(page.total, list);
    });

    routes.Post("/data_table/get", Right::Read, [this](const Caller& caller, const Uid& request) {
        const auto table = tables_.GetDataTable(caller.project, request.uid);
        if (!table) throw base::Error(kNotExist);
        return Ok(Describe(*table));
    });

    routes.Post("/data_table/rename", Right::Write, [this](const Caller& caller, const NewName& request) {
        tables_.UpdateDataTableName(caller.project, request.uid, request.name);
        return Ok();
    });

    routes.Post("/data_table/delete", Right::Write, [this](const Caller& caller, const Uid& request) {
        tables_.DeleteDataTable(caller.project, request.uid);
        return Ok();
    });

    routes.Post("/data_table/add_column", Right::Write, [this](const Caller& caller, const NewColumn& request) {
        if (!IsColumnName(request.name) || !workspace::IsDataTableType(request.type))
            throw caller.Refusal(kInvalidParams, "invalid_request_param",
                                 "a column needs a name of English letters, digits and underscores, and a type");
        tables_.Write(caller.project, request.uid, [&](OpenDataTable& table) {
            table.AddDataTableColumn({request.name, request.type, request.unique});
        });
        return Ok();
    });

    routes.Post("/data_table/delete_column", Right::Write, [this](const Caller& caller, const ColumnName& request) {
        tables_.Write(caller.project, request.uid,
                      [&](OpenDataTable& table) { table.DeleteDataTableColumn(request.colName); });
        return Ok();
    });

    routes.Post("/data_table/add_row", Right::Write, [this](const Caller& caller, const RowData& request) {
        // `Write` returns what the function returns, here the id of the new row.
        const std::int64_t id = tables_.Write(
            caller.project, request.uid, [&](OpenDataTable& table) { return table.AddDataTableRow(request.data); });
        return Ok(json::Object{{"id", id}});
    });

    // Whoever says how the cells were replaces no newer ones, hears when the row has gone, and gets it as it is stored.
    routes.Post("/data_table/update_row", Right::Write, [this](const Caller& caller, const ChangedRow& request) {
        // The comparison, the update and the second reading share one `Write` and one open table.
        // Split over several calls, another change could slip in between the comparison and the
        // update. The return type is spelled out because `return {}` alone gives the compiler
        // nothing to deduce it from.
        return Ok(tables_.Write(caller.project, request.uid, [&](OpenDataTable& table) -> json::Object {
            if (!request.before) {
                table.UpdateDataTableRow(request.rowId, request.data);
                return {};
            }
            const auto row = table.TakeDataTableRow(request.rowId);
            if (!row) throw base::Failure(kNotExist, "no row has this id", base::OnPages("data_tables.row_gone"));
            // Only cells that the caller names and the row still has are compared. With `before`
            // as {"price": 5} and a stored price of 6, the update is refused; a change in a column
            // that `before` does not mention goes unnoticed, and a name the row no longer has is
            // skipped.
            for (const auto& [name, cell] : *request.before)
                if (const json::Value* stored = row->if_contains(name); stored && *stored != cell) base::ThrowChanged();
            table.UpdateDataTableRow(request.rowId, request.data);
            // Read anew, because `row` still holds the cells from before the update.
            return table.TakeDataTableRow(request.rowId).value();
        }));
    });

    routes.Post("/data_table/delete_row", Right::Write, [this](const Caller& caller, const RowData& request) {
        tables_.Write(caller.project, request.uid,
                      [&](OpenDataTable& table) { table.DeleteDataTableRows({request.rowId}); });
        return Ok();
    });

    routes.Post("/data_table/delete_rows", Right::Write, [this](const Caller& caller, const RowIds& request) {
        // An empty list is refused as a mistake in the request instead of being reported as a
        // deletion that succeeded.
        if (request.rowIds.empty()) base::ThrowInvalid("rowIds is required");
        tables_.Write(caller.project, request.uid,
                      [&](OpenDataTable& table) { table.DeleteDataTableRows(request.rowIds); });
        return Ok();
    });

    routes.Post("/data_table/rows", Right::Read, [this](const Caller& caller, const RowList& request) {
        auto page = tables_.Read(caller.project, request.uid, [&](OpenDataTable& table) {
            return table.GetDataTableRows(accounts::PageLimit(request.limit), accounts::PageOffset(request.offset),
                                          workspace::ReadRowFilters(request.filters));
        });
        return Ok(json::Object{{"rows", json::ToValue(page.rows)}, {"total", page.total}});
    });

    // `Body::Files` goes with a handler that takes the raw request, since `Import` reads the
    // multipart form itself.
    routes.Post("/data_table/import", {Right::Write, Body::Files},
                [this](const Caller& caller, const http::Request& request) { return Import(caller, request); });
}

Result DataTableApi::Import(const Caller& caller, const http::Request& request) {
    // `form` must stay alive to the end: `file` points to one of its parts, and `content` may be a
    // view of that part.
    const std::vector<http::Part> form = http::ReadMultipart(request);
    // A missing field reads as an empty string, so below there is no difference between a field
    // left out and one sent empty.
    const auto text = [&](std::string_view name) {
        const http::Part* part = http::FindPart(form, name);
        return part ? std::string(part->content) : std::string();
    };
    const std::string uid = text("uid");
    if (uid.empty()) base::ThrowInvalid("uid is required");
    // Checked before the file is decoded and read, so that work is not done for a table that is
    // not there.
    if (!tables_.GetDataTable(caller.project, uid)) throw base::Error(kNotExist);
    const http::Part* file = http::FindPart(form, "file");
    if (!file) base::ThrowInvalid("no file was sent");

    // Lowered first, so "Prices.CSV" counts as well.
    const bool is_csv = base::Lower(file->filename).ends_with(".csv");  // workbooks name their encoding
    const std::string encoding = text("encoding");
    std::string decoded;
    std::string_view content = file->content;
    // The decoded text is stored in `decoded` before `content` views it. Assigned straight to
    // `content`, the result would be gone at the end of the statement and the view would dangle.
    // Without a named encoding, `content` stays on the bytes as they were sent.
    if (is_csv && !encoding.empty()) content = decoded = base::DecodeText(content, "charset=" + encoding);
    const workspace::Sheet sheet = documents_.ReadSheet(file->filename, content, {});
    const workspace::Notation notation{.decimal = text("decimal"), .dates = text("dates")};

    // With "ask" set, open questions are returned and nothing is written. The file is not kept
    // here in the meantime, so the request that brings the answers must send it again. If there is
    // nothing to ask, the same request goes on and imports.
    if (text("ask") == "true") {
        auto questions = tables_.Read(caller.project, uid, [&](const OpenDataTable& table) {
            return workspace::AskForNotation(table, sheet, notation);
        });
        // Asked only while no encoding was named, so `content` still holds the undecoded bytes
        // here. The question goes to the front, as decoding also comes before the sheet is read
        // and the notation matters.
        if (is_csv && encoding.empty())
            if (auto question = workspace::AskForEncoding(content))
                questions.insert(questions.begin(), std::move(*question));
        if (!questions.empty()) return Ok(json::Object{{"questions", json::ToValue(questions)}});
    }

    // Only the exact word "overwrite" turns overwriting on; any other mode, or none, passes
    // `false`.
    const auto left_out = tables_.Write(caller.project, uid, [&](OpenDataTable& table) {
        return workspace::ImportDataTableRows(table, sheet, text("mode") == "overwrite", notation);
    });
    // Only lists with something in them are added, so a missing key means that nothing of that
    // kind was left out. If just some lines were skipped, the answer holds "skippedLines" alone;
    // if all four lists are empty, it is a plain `Ok()`.
    json::Object answer;
    if (!left_out.columns.empty()) answer["leftOut"] = json::ToValue(left_out.columns);
    if (!left_out.lines.empty()) answer["skippedLines"] = json::ToValue(left_out.lines);
    if (!left_out.sheets.empty()) answer["otherSheets"] = json::ToValue(left_out.sheets);
    if (!left_out.zeros.empty()) answer["withoutZeros"] = json::ToValue(left_out.zeros);
    return answer.empty() ? Ok() : Ok(answer);
}

}  // namespace api
