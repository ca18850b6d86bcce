/*
 * Gives a model tools to create, change, read, delete and list forms, each a thin call to the
 * server. FormTools pairs each tool's parameters with the function that runs it, and most pass the
 * server's answer on as it is. Changing a form takes more work: arguments left out are filled from
 * the stored form, and the version sent depends on whether the definition is replaced.
 */
#include "agents/tools/platform/platform_tool.h"
#include "agents/tools/platform/seen_versions.h"

namespace agents {
namespace {

using Call = PlatformCall;

struct Form {
    std::string name;
    std::string jsonStr;
    std::string currentVersion;
};
BOOST_DESCRIBE_STRUCT(Form, (), (name, jsonStr, currentVersion))

std::string GetForm(const Call& call) {
    return WithNotExist(call.Post("/v1/form/get", {{"uid", call.Required("uid")}}), base::codes::kInvalidParams);
}

// With json_str given, the version sent is the digest noted in the context's seen versions. With
// only a name, definition and version both come from the form read just now. The stored form is
// fetched only if one of the two arguments is empty.
std::string UpdateForm(const Call& call) {
    const std::string& uid = call.Required("uid");
    Form form{.name = call.Text("name"), .jsonStr = call.Text("json_str"), .currentVersion = {}};
    const bool replaces = !form.jsonStr.empty();
    if (replaces) form.currentVersion = call.Context().seen->DigestOf(uid);
    if (form.name.empty() || !replaces) {
        std::string answer = GetForm(call);
        // A failed read ends the update here, and the model gets that answer instead.
        const json::Value result = ResultIn(answer);
        if (result.is_null()) return answer;
        const auto stored = json::To<Form>(result);
        if (form.name.empty()) form.name = stored.name;
        if (!replaces) {
            form.jsonStr = stored.jsonStr;
            form.currentVersion = stored.currentVersion;
        }
    }
    return WithVersionOf(
        call.Post("/v1/form/update",
                  {{"uid", uid}, {"name", form.name}, {"jsonStr", form.jsonStr}, {"version", form.currentVersion}}),
        "uid", json::Value(uid));
}

}  // namespace

std::vector<PlatformTool> FormTools() {
    return {
        {kFormSkill,
         "create_form",
         "Create a form. Read form/SKILL.md beside the other built-in skills for json_str.",
         {Needs("name"), Needs("json_str")},
         [](const Call& call) {
             return call.Post("/v1/form/add",
                              {{"name", call.Required("name")}, {"jsonStr", call.Required("json_str")}});
         }},
        {kFormSkill,
         "update_form",
         "Change a form's name or definition.",
         {Needs("uid"), Takes("name"), Takes("json_str")},
         UpdateForm},
        {kFormSkill, "get_form", "Get a form.", {Needs("uid")}, GetForm},
        {kFormSkill,
         "delete_form",
         AfterConfirmation("Delete a form."),
         {Needs("uid")},
         [](const Call& call) {
             return call.Post("/v1/form/delete", {{"uid", call.Required("uid")}});
         }},
        {kFormSkill,
         "list_forms",
         "List forms.",
         {Takes("keyword"), Takes("limit", "Default 20.", kNumber)},
         [](const Call& call) {
             // LeadingNumber accepts trailing words, so "15 forms" asks for 15; empty text or
             // "many" gives 20.
             return call.WithLinks(
                 call.Post("/v1/form/list", {{"keyword", call.Text("keyword")},
                                             {"limit", LeadingNumber(call.Text("limit")).value_or(20)},
                                             {"offset", 0}}),
                 "url");
         }},
    };
}

}  // namespace agents
