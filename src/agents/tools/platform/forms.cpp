#include "agents/tools/platform/platform_tool.h"

namespace agents {
namespace {

using Call = PlatformCall;

struct Form {
    std::string name;
    std::string jsonStr;
};
BOOST_DESCRIBE_STRUCT(Form, (), (name, jsonStr))

std::string UpdateForm(const Call& call) {
    const std::string& uid = call.Required("uid");
    Form form{.name = call.Text("name"), .jsonStr = call.Text("json_str")};
    if (form.name.empty() || form.jsonStr.empty()) {
        std::string answer = call.Post("/v1/form/get", {{"uid", uid}});
        const json::Value result = ResultIn(answer);
        if (result.is_null()) return answer;
        const auto stored = json::To<Form>(result);
        if (form.name.empty()) form.name = stored.name;
        if (form.jsonStr.empty()) form.jsonStr = stored.jsonStr;
    }
    return call.Post("/v1/form/update", {{"uid", uid}, {"name", form.name}, {"jsonStr", form.jsonStr}});
}

}  // namespace

std::vector<PlatformTool> FormTools() {
    return {
        {kFormSkill,
         "create_form",
         "Create a form and return its UID. Read the form skill for the json_str shape and components.",
         {Needs("name", "Form name."), Needs("json_str", "Form definition JSON string.")},
         [](const Call& call) {
             return call.Post("/v1/form/add",
                              {{"name", call.Required("name")}, {"jsonStr", call.Required("json_str")}});
         }},
        {kFormSkill,
         "update_form",
         "Update a form's name or definition. json_str uses the same shape as create_form.",
         {Needs("uid", "Form UID."), Takes("name", "New form name."),
          Takes("json_str", "New form definition JSON string.")},
         UpdateForm},
        {kFormSkill,
         "get_form",
         "Get a form's name, definition, and metadata.",
         {Needs("uid", "Form UID.")},
         [](const Call& call) {
             return call.Post("/v1/form/get", {{"uid", call.Required("uid")}});
         }},
        {kFormSkill,
         "delete_form",
         AfterConfirmation("Delete a form permanently."),
         {Needs("uid", "Form UID.")},
         [](const Call& call) {
             return call.Post("/v1/form/delete", {{"uid", call.Required("uid")}});
         }},
        {kFormSkill,
         "list_forms",
         "List forms of the current project.",
         {Takes("keyword", "Search keyword for the form name."),
          Takes("limit", "Maximum number of results. Default 20.", kNumber)},
         [](const Call& call) {
             return call.Post("/v1/form/list", {{"keyword", call.Text("keyword")},
                                                {"limit", LeadingNumber(call.Text("limit")).value_or(20)},
                                                {"offset", 0}});
         }},
    };
}

}  // namespace agents
