/*
 * Provides the tools that list, create, replace and delete credentials by posts to /v1/credential.
 * Creating and replacing share FormOf and thus send the same whole form, to which a replacement
 * adds the id. Arguments are checked before the post, so a broken one changes nothing on the
 * server.
 */
#include <fmt/format.h>

#include "agents/tools/platform/platform_tool.h"

namespace agents {
namespace {

using Call = PlatformCall;

json::Value ParametersOf(const Call& call) {
    // Read through Secret, unlike the other members of the form, which come from Text.
    const std::string& text = call.Secret("parameters");
    // Without parameters the form has an empty object, not an error or a null.
    if (text.empty()) return json::Object();
    try {
        return json::Parse(text);
    } catch (const base::Error& error) {
        // Says which argument was broken, as the parser knows only the text.
        base::ThrowInvalid(fmt::format("parameters is not valid JSON: {}", error.what()));
    }
}

json::Object FormOf(const Call& call) {
    return {{"name", call.Text("name")},
            {"desc", call.Text("desc")},
            {"template", call.Text("template")},
            {"default", !call.Text("default").empty() && call.Flag("default")},
            {"parameters", ParametersOf(call)}};
}

std::string DeleteCredential(const Call& call) {
    json::Array ids;
    for (const std::string& piece : call.Pieces("ids")) {
        // Empty pieces are passed over, so "1,,3" gives 1 and 3.
        if (piece.empty()) continue;
        const auto id = WholeNumber(piece);
        // One broken id refuses the whole call before any credential is deleted.
        if (!id) base::ThrowInvalid("invalid credential id: " + piece);
        ids.emplace_back(*id);
    }
    // Also reached when there were only commas; the server never gets an empty list from here.
    if (ids.empty()) base::ThrowInvalid("ids is required");
    return call.Post("/v1/credential/delete", {{"ids", std::move(ids)}});
}

}  // namespace

std::vector<PlatformTool> CredentialTools() {
    // Both create_credential and modify_credential take these, so that their arguments stay in
    // step with FormOf.
    const Param name = Needs("name");
    const Param desc = Takes("desc");
    const Param kind = Needs("template");
    const Param is_default = Takes("default", "", kBoolean);
    const Param parameters = Needs("parameters", "", kObject);
    return {
        {kPlatformSkill,
         "list_credentials",
         "List credentials.",
         {Takes("keyword"), Takes("limit", "Default 20.", kNumber),
          Takes("templates", "Such as telegram,ssh,database-config.")},
         [](const Call& call) {
             return call.Post("/v1/credential/list", {{"keyword", call.Text("keyword")},
                                                      {"limit", call.Limit(20)},
                                                      {"offset", 0},
                                                      {"templates", ListOrNull(call.Pieces("templates"))}});
         }},
        {kPlatformSkill,
         "create_credential",
         "Create a credential. Its parameters depend on its template: read credentials.md of the platform skill.",
         {name, desc, kind, is_default, parameters},
         [](const Call& call) { return call.Post("/v1/credential/create", FormOf(call)); }},
        {kPlatformSkill,
         "modify_credential",
         "Replace a credential.",
         {Needs("id"), name, desc, kind, is_default, parameters},
         [](const Call& call) {
             // Read before the form, so a bad id ends the call before the parameters are touched.
             const std::int64_t id = call.Id("id", "invalid credential id");
             json::Object form = FormOf(call);
             form.emplace("id", id);
             return call.Post("/v1/credential/modify", form);
         }},
        {kPlatformSkill,
         "delete_credential",
         AfterConfirmation("Delete credentials."),
         {Needs("ids", "Such as 1,2,3.")},
         DeleteCredential},
    };
}

}  // namespace agents
