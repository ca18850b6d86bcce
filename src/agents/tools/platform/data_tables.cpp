/*
 * Provides the tools that create, describe, list, delete and query data tables by posts to
 * /v1/data_table. A query takes two posts: the first brings the table's columns, the second its
 * rows. CellOf then turns the cells from texts into JSON values by the type of their column. Where
 * an answer lacks the expected shape, the model gets it as the server sent it.
 */
#include "agents/tools/platform/platform_tool.h"
#include "workspace/data_tables/data_table.h"

namespace agents {
namespace {

using workspace::ColumnType;
using workspace::DataTableColumn;
using Call = PlatformCall;

// The part of a table's description that is needed to convert its cells.
struct Table {
    std::vector<DataTableColumn> columns;
};
BOOST_DESCRIBE_STRUCT(Table, (), (columns))

std::string CreateDataTable(const Call& call) {
    json::Object table{{"name", call.Required("name")}};
    // Without columns the member is left out of the request, rather than sent empty.
    if (const std::string& text = call.Text("columns"); !text.empty()) {
        // Stays null when parsing fails, so broken JSON and JSON that is no array end in the same
        // message.
        json::Value columns;
        try {
            columns = json::Parse(text);
        } catch (const base::Error&) {
        }
        if (!columns.is_array()) base::ThrowInvalid("invalid columns format");
        table.emplace("columns", std::move(columns));
    }
    return call.Post("/v1/data_table/create", table);
}

// The server gives all cells as texts, which a model would compare and sum up as such.
json::Value CellOf(const json::Value& cell, ColumnType type) {
    // Null and values that already have a type need no conversion.
    if (!cell.is_string()) return cell;
    const std::string_view text = cell.get_string();
    switch (type) {
        // Stays a text even if it looks like a number: "007" keeps its zeros.
        case ColumnType::String:
        case ColumnType::Datetime: break;
        case ColumnType::Boolean:
            // Only these two are converted; any other text, such as "yes", stays.
            if (text == "1" || text == "0") return text == "1";
            break;
        case ColumnType::Number:
            try {
                // "12.5" becomes 12.5. An empty text doesn't parse, and "null" parses but is no
                // number, so both stay texts.
                json::Value value = json::Parse(text);
                if (value.is_number()) return value;
            } catch (const base::Error&) {
                // It stays as it is.
            }
    }
    return cell;
}

std::string QueryDataTable(const Call& call) {
    const std::string& uid = call.Required("table_uid");
    const std::string described = call.Post("/v1/data_table/get", {{"uid", uid}});
    const json::Value table = ResultIn(described);
    // No result to work with, such as after an error: the model reads the server's own words, and
    // no rows are asked for.
    if (table.is_null()) return described;
    const std::string answer =
        call.Post("/v1/data_table/rows", {{"uid", uid}, {"limit", call.Limit(20)}, {"offset", 0}});
    json::Value page = ResultIn(answer);
    // Points into `page`, so the cells are changed in place, and `page` may be moved only after
    // the loops.
    json::Value* const rows = page.is_object() ? page.get_object().if_contains("rows") : nullptr;
    if (!rows || !rows->is_array()) return answer;
    // Goes by the described columns: a row without such a member is skipped, and members that no
    // column names stay as they came.
    for (const DataTableColumn& column : json::To<Table>(table).columns)
        for (json::Value& row : rows->get_array())
            if (json::Value* cell = row.is_object() ? row.get_object().if_contains(column.name) : nullptr)
                *cell = CellOf(*cell, column.Type());
    // Wrapped again, so that the model sees the same form as in the server's answers.
    return json::Text({{"response", std::move(page)}});
}

}  // namespace

std::vector<PlatformTool> DataTableTools() {
    return {
        {kPlatformSkill,
         "create_data_table",
         "Create a data table. id, createdAt and updatedAt are added. Workflows write its rows.",
         {Needs("name"), Takes("columns",
                               "[{name, type, unique}]. type: string, number, boolean or datetime. Names have letters, "
                               "digits and _, and begin with no digit.",
                               kArray)},
         CreateDataTable},
        {kPlatformSkill,
         "get_data_table",
         "Get a data table's columns.",
         {Needs("table_uid")},
         [](const Call& call) {
             return call.Post("/v1/data_table/get", {{"uid", call.Required("table_uid")}});
         }},
        {kPlatformSkill,
         "delete_data_table",
         AfterConfirmation("Delete a data table with its rows."),
         {Needs("table_uid")},
         [](const Call& call) {
             return call.Post("/v1/data_table/delete", {{"uid", call.Required("table_uid")}});
         }},
        {kPlatformSkill,
         "list_data_tables",
         "List data tables with their columns.",
         {Takes("keyword"), Takes("limit", "Default 20.", kNumber)},
         [](const Call& call) {
             // Always the first page; `keyword` and `limit` decide what is on it.
             return call.Post("/v1/data_table/list",
                              {{"keyword", call.Text("keyword")}, {"limit", call.Limit(20)}, {"offset", 0}});
         }},
        {kPlatformSkill,
         "query_data_table",
         "Get rows of a data table.",
         {Needs("table_uid"), Takes("limit", "Default 20.", kNumber)},
         QueryDataTable},
    };
}

}  // namespace agents
