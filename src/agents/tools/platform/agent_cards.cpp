#include "agents/tools/platform/platform_tool.h"

namespace agents {
namespace {

using Call = PlatformCall;

const std::string& Uid(const Call& call) {
    constexpr std::string_view kAllowed = "0123456789abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
    const std::string& uid = call.Text("uid");
    if (uid.empty() || uid.find_first_not_of(kAllowed) != uid.npos) base::ThrowInvalid("invalid or missing uid");
    return uid;
}

}  // namespace

std::vector<PlatformTool> AgentTools() {
    return {
        {kPlatformSkill,
         "list_agents",
         "List custom agents of the current project. Each item has uid, name, description, enabled, parentAgentUid, "
         "componentCount, and systemPrompt.",
         {Takes("include_sub_agents",
                "Set true to also list embedded sub-agents (owned by another agent, not usable standalone).",
                kBoolean)},
         [](const Call& call) {
             const std::string& more = call.Text("include_sub_agents");
             return call.Send({.method = "GET",
                               .path = "/v1/agent/list",
                               .query = {{"includeSubAgents", more == "1" || more == "true" ? "1" : ""}}});
         }},
        {kPlatformSkill,
         "get_agent",
         "Get a custom agent's full configuration: system prompt, work directory, built-in tools, MCP tools, knowledge "
         "bases, skills, sub-agents, and parentAgentUid (the owner when the card is an embedded sub-agent).",
         {Needs("uid", "Agent uid.")},
         [](const Call& call) { return call.Send({.method = "GET", .path = "/v1/agent/" + Uid(call)}); }},
        {kPlatformSkill,
         "create_agent",
         "Create a custom agent (agent card). The same card is what the AI workbench chat and the agent-app workflow "
         "node use. Read the platform skill for the agent_json shape.",
         {Needs("agent_json",
                "Agent card JSON. name is required; systemPrompt, workDir, builtinTools, skills, subAgents, "
                "parentAgentUid, knowledges, and mcpTools are optional. Set parentAgentUid to make the card an "
                "embedded sub-agent of an existing top-level card.",
                kObject)},
         [](const Call& call) {
             return call.Send(
                 {.method = "POST", .path = "/v1/agent/create", .body = call.Document("agent_json", {"name"})});
         }},
        {kPlatformSkill,
         "modify_agent",
         "Replace a custom agent. Call get_agent first, then send the full agent JSON; fields you omit are reset to "
         "empty. Only parentAgentUid differs: omit it to keep the current owner, send an empty text to promote an "
         "embedded sub-agent to top level, or a uid to make a top-level card an embedded sub-agent. After success, "
         "show a change comparison.",
         {Needs("uid", "Agent uid."),
          Needs("agent_json", "Full agent card JSON, same shape as create_agent.", kObject)},
         [](const Call& call) {
             return call.Send(
                 {.method = "PUT", .path = "/v1/agent/" + Uid(call), .body = call.Document("agent_json", {"name"})});
         }},
        {kPlatformSkill,
         "delete_agent",
         "Delete a custom agent permanently. Its embedded sub-agents are deleted too, and its uid is removed from "
         "other cards' subAgents. Workflows that use it in an agent-app node fail until they are re-pointed. Ask for "
         "confirmation first.",
         {Needs("uid", "Agent uid.")},
         [](const Call& call) { return call.Send({.method = "DELETE", .path = "/v1/agent/" + Uid(call)}); }},
    };
}

}  // namespace agents
