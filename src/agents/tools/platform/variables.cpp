/*
 * Lets a model list, create, change and delete the project's environment variables without showing
 * it what they hold. Listing rewrites the server's answer before it is returned, and creating and
 * changing take the value through Secret. Deleting takes a JSON array of keys and checks it before
 * the request is made.
 */
#include <algorithm>

#include "agents/tools/platform/platform_tool.h"
#include "agents/tools/platform/secrets.h"

namespace agents {
namespace {

using Call = PlatformCall;

std::string DeleteVariables(const Call& call) {
    std::vector<std::string> keys;
    // Whatever fails in here, be it a missing parameter, broken JSON, something other than a list
    // or an entry that isn't text, ends in the one message below.
    try {
        const json::Value list = json::Parse(call.Required("keys"));
        // A single key needs its brackets, too: ["A"] passes and "A" doesn't.
        if (!list.is_array()) base::ThrowInvalid("a list is needed");
        json::Read(list, keys);
    } catch (const base::Error&) {
        base::ThrowInvalid("invalid keys format, must be a JSON array");
    }
    // Outside the try, as the catch would replace this message with the one about the format.
    if (keys.empty()) base::ThrowInvalid("keys array cannot be empty");
    return call.Post("/v1/env_variable/delete", {{"keys", json::ToValue(keys)}});
}

// The values may be secrets, which the model's provider doesn't get.
std::string ListVariables(const Call& call) {
    // An offset that is missing or not a number becomes 0, and so does a negative one: "-5" is
    // sent as 0.
    const std::string answer = call.Post(
        "/v1/env_variable/list", {{"keyword", call.Text("keyword")},
                                  {"limit", call.Limit(20)},
                                  {"offset", std::max(WholeNumber(call.Text("offset")).value_or(0), std::int64_t{0})}});
    // The values are hidden in this copy. The text in answer still holds them, so it may be
    // returned only where no list was found.
    json::Value result = ResultIn(answer);
    json::Value* const list = result.is_object() ? result.get_object().if_contains("list") : nullptr;
    // Refusals end here, as they have no list.
    if (!list || !list->is_array()) return answer;
    for (json::Value& variable : list->get_array()) {
        // Each entry must have a value, as at throws for a missing member.
        json::Value& value = variable.at("value");
        if (value != "") value = kRedacted;  // whether there is one the model may know
    }
    // Built anew from the changed copy, in the same wrapping that the server's answer has.
    return json::Text({{"response", std::move(result)}});
}

}  // namespace

std::vector<PlatformTool> VariableTools() {
    return {
        {kPlatformSkill,
         "list_env_variables",
         "List the project's environment variables, without their values.",
         {Takes("keyword"), Takes("limit", "Default 20.", kNumber), Takes("offset", "", kNumber)},
         ListVariables},
        {kPlatformSkill,
         "create_env_variable",
         "Create an environment variable. Workflow nodes read it as {{var.env.KEY}}. Secrets to log in with belong "
         "into credentials.",
         {Needs("key", R"([a-zA-Z_]\w+)"), Needs("value"), Needs("type", "string, number, or boolean.")},
         [](const Call& call) {
             // The value is read through Secret and not Required, unlike the key and the type
             // beside it, because it may be one.
             return call.Post(
                 "/v1/env_variable/create",
                 {{"key", call.Required("key")},
                  {"value", call.Secret("value")},
                  {"type", call.Required("type", "type is required, must be one of: string, number, boolean")}});
         }},
        {kPlatformSkill,
         "modify_env_variable",
         "Change an environment variable's value.",
         {Needs("key"), Needs("value")},
         [](const Call& call) {
             // The request has no type, so changing that isn't offered here.
             return call.Post("/v1/env_variable/modify",
                              {{"key", call.Required("key")}, {"value", call.Secret("value")}});
         }},
        {kPlatformSkill,
         "delete_env_variables",
         AfterConfirmation("Delete environment variables."),
         {Needs("keys", "", kArray)},
         DeleteVariables},
    };
}

}  // namespace agents
