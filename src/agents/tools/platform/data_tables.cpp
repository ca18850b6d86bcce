#include "agents/tools/platform/platform_tool.h"

namespace agents {
namespace {

using Call = PlatformCall;

std::string CreateDataTable(const Call& call) {
    json::Object table{{"name", call.Required("name")}};
    if (const std::string& text = call.Text("columns"); !text.empty()) {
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

}  // namespace

std::vector<PlatformTool> DataTableTools() {
    return {
        {kPlatformSkill,
         "create_data_table",
         "Create a data table. id, createdAt, and updatedAt are added automatically.",
         {Needs("name", "Table name."),
          Takes("columns",
                "Column definitions. Each item has name, type (string, number, boolean, or datetime), and optional "
                "unique. Names use letters, digits, and underscores, and start with a letter or underscore.",
                kArray)},
         CreateDataTable},
        {kPlatformSkill,
         "get_data_table",
         "Get a data table's columns and metadata.",
         {Needs("table_uid", "Data table UID.")},
         [](const Call& call) {
             return call.Post("/v1/data_table/get", {{"uid", call.Required("table_uid")}});
         }},
        {kPlatformSkill,
         "delete_data_table",
         AfterConfirmation("Delete a data table permanently."),
         {Needs("table_uid", "Data table UID.")},
         [](const Call& call) {
             return call.Post("/v1/data_table/delete", {{"uid", call.Required("table_uid")}});
         }},
        {kPlatformSkill,
         "list_data_tables",
         "List data tables of the current project, including their columns.",
         {Takes("keyword", "Search keyword."), Takes("limit", "Maximum number of results. Default 20.", kNumber)},
         [](const Call& call) {
             return call.Post("/v1/data_table/list",
                              {{"keyword", call.Text("keyword")}, {"limit", call.Limit(20)}, {"offset", 0}});
         }},
        {kPlatformSkill,
         "query_data_table",
         "Get rows from a data table.",
         {Needs("table_uid", "Data table UID."), Takes("limit", "Maximum number of rows. Default 20.", kNumber)},
         [](const Call& call) {
             return call.Post("/v1/data_table/rows",
                              {{"uid", call.Required("table_uid")}, {"limit", call.Limit(20)}, {"offset", 0}});
         }},
    };
}

}  // namespace agents
