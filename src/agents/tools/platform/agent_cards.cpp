/*
 * Provides the tools that list, read, create, replace and delete agents through /v1/agent. Those
 * for one agent go through Send, which puts a checked uid into the request's path. A replacement
 * carries the digest that the context's `seen` holds for that agent as its version. Only the list
 * has its long prompts cut, since get_agent is there for the whole.
 */
#include "agents/tools/platform/platform_tool.h"
#include "agents/tools/platform/seen_versions.h"
#include "base/text/utf8.h"

namespace agents {
namespace {

using Call = PlatformCall;

// The uid becomes a part of the request's path, where a slash, dot or question mark could lead to
// another address. So "a/b" is refused before anything is sent, as is an empty one.
const std::string& Uid(const Call& call) {
    constexpr std::string_view kAllowed = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    const std::string& uid = call.Text("uid");
    if (uid.empty() || uid.find_first_not_of(kAllowed) != uid.npos) base::ThrowInvalid("invalid or missing uid");
    return uid;
}

// About one agent. The server tells nobody whether a stranger's exists.
std::string Send(const Call& call, const char* method, const std::string& body = {}) {
    return WithNotExist(call.Send({.method = method, .path = "/v1/agent/" + Uid(call), .body = body}),
                        base::codes::kPermissionDenied);
}

// Enough to tell agents apart.
void CutPrompt(json::Object& card) {
    constexpr std::size_t kMaxCharacters = 200;
    const json::Value* const prompt = card.if_contains("systemPrompt");
    // A card without a prompt, or whose prompt is no text, stays as it is.
    if (!prompt || !prompt->is_string()) return;
    // A copy, because `first` points into it while the card's own text is replaced below.
    const std::string text(prompt->get_string());
    const std::string_view first = base::FirstCharacters(text, kMaxCharacters);
    // A prompt within the limit comes back at its full size and gets no mark.
    if (first.size() < text.size()) card["systemPrompt"] = std::string(first) + "… (get_agent has all of it)";
}

std::string ModifyAgent(const Call& call) {
    const std::string& uid = Uid(call);
    json::Object card = json::Parse(call.Document("agent_json", {"name"})).get_object();
    // Overwrites any version that the model wrote into the document, so it can't claim to have
    // seen another state than it did.
    card["version"] = call.Context().seen->DigestOf(uid);
    return WithVersionOf(Send(call, "PUT", json::Text(card)), "uid", json::Value(uid));
}

}  // namespace

std::vector<PlatformTool> AgentTools() {
    return {
        {kPlatformSkill,
         "list_agents",
         "List the project's agents.",
         {Takes("include_sub_agents", "Also those that belong to another agent.", kBoolean)},
         [](const Call& call) {
             // An omitted argument counts as no, without asking Flag, and is sent as an empty
             // value.
             const bool more = !call.Text("include_sub_agents").empty() && call.Flag("include_sub_agents");
             return WithEachEntry(
                 call.Send(
                     {.method = "GET", .path = "/v1/agent/list", .query = {{"includeSubAgents", more ? "1" : ""}}}),
                 CutPrompt);
         }},
        {kPlatformSkill,
         "get_agent",
         "Get an agent's whole configuration.",
         {Needs("uid")},
         [](const Call& call) { return Send(call, "GET"); }},
        {kPlatformSkill,
         "create_agent",
         "Create an agent, for chats and for the workflow node agent-app. Read agents.md of the platform skill first.",
         {Needs("agent_json", "", kObject)},
         [](const Call& call) {
             // Neither uid nor version goes along here, unlike in ModifyAgent.
             return call.Send(
                 {.method = "POST", .path = "/v1/agent/create", .body = call.Document("agent_json", {"name"})});
         }},
        {kPlatformSkill,
         "modify_agent",
         "Replace an agent: call get_agent, change it, and send all of it. Members that you omit are reset, but for "
         "parentAgentUid. Then tell the user what has changed.",
         {Needs("uid"), Needs("agent_json", "", kObject)},
         ModifyAgent},
        {kPlatformSkill,
         "delete_agent",
         AfterConfirmation(
             "Delete an agent with its own sub-agents. Workflows that use it fail until they name another."),
         {Needs("uid")},
         [](const Call& call) { return Send(call, "DELETE"); }},
    };
}

}  // namespace agents
