/*
 * Implements the tool with which an agent calls a tool of an MCP server. Run cleans the arguments
 * and turns errors into an observation; Call checks permission and chooses the route. A workflow
 * of this server is asked within the process through ServerApi, and other servers go through the
 * external client. Both routes come back as an Outcome, whose error, when not empty, marks the
 * call as failed.
 */
#include "agents/tools/use_mcp_tool.h"

#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <utility>

#include "agents/loop/tool_context.h"
#include "agents/mcp/external_mcps.h"
#include "agents/tools/platform/execute_workflow.h"
#include "agents/tools/server_api.h"
#include "base/text/values.h"
#include "http/client/own_server.h"
#include "workflows/bindings/mcp_servers.h"

namespace agents {
namespace {

constexpr const char* kTitle = "USE MCP Tool";
// Serves both ways: it recognises a workflow's address and builds the path of the request.
constexpr std::string_view kWorkflowPath = "/v1/workflow/mcp/";
constexpr std::chrono::seconds kWorkflowLimit{150};  // one that asks a model may take two minutes

// Only an answer from a workflow fills executionUid; for other servers it stays empty.
struct Outcome {
    std::string output;
    std::string executionUid = {};
    std::string error = {};
};

// Follows the keys down through nested objects. A missing key, a value that is no object on the
// way or no string at the end all give an empty text, so callers can't tell these from an empty
// string.
std::string TextAt(const json::Value& value, std::initializer_list<std::string_view> path) {
    const json::Value* at = &value;
    for (const std::string_view key : path) {
        const json::Object* const members = at->if_object();
        at = members ? members->if_contains(key) : nullptr;
        if (!at) return {};
    }
    return at->is_string() ? std::string(at->get_string()) : std::string();
}

// What names a workflow of this server: the end of its address, or the whole of what is no address. Nothing for a
// server elsewhere.
std::optional<std::string> WorkflowNamed(const config::CmdFlag& settings, const std::string& reference) {
    // Without a slash, rfind gives npos, and adding 1 wraps to 0, which takes the whole reference.
    // "a/b" gives "b".
    if (!IsWebAddress(reference)) return reference.substr(reference.rfind('/') + 1);
    const auto path = http::PathOnThisServer(settings, reference);
    if (!path) return std::nullopt;
    // An address of this server outside the workflow path is refused here, rather than treated as
    // a server elsewhere.
    if (!path->starts_with(kWorkflowPath))
        base::ThrowInternal("this address is no MCP server: it belongs to the server on which you work");
    return path->substr(kWorkflowPath.size());
}

json::Value ParseArguments(const std::string& text) {
    try {
        json::Value arguments = json::Parse(text);
        // Null is let through as a call without arguments. Arrays, numbers and strings fall to the
        // throw at the end, which stands outside the try block so that its message isn't wrapped a
        // second time.
        if (arguments.is_object() || arguments.is_null()) return arguments;
    } catch (const base::Error& error) {
        base::ThrowInternal(fmt::format("invalid arguments JSON: {}", error.what()));
    }
    base::ThrowInternal("invalid arguments JSON: an object is expected");
}

std::string ArgumentsOf(const ToolCall& call) {
    std::string text = call.Str("arguments");
    const json::Value* const value = call.args.if_contains("arguments");
    // Arguments given as something other than a string are taken as Str renders them, without the
    // cleaning below.
    if (!value || !value->is_string()) return text;
    text = std::string(base::Trim(text));
    // JSON forbids raw line breaks and tabs inside strings, and between tokens they mean nothing.
    // Escaped ones, a backslash and a letter, are untouched.
    std::erase_if(text, [](char c) { return c == '\n' || c == '\t'; });
    return text;
}

// A workflow of this server answers in the same process, whatever the server's address is outside. Only a member of its
// project hears why a call has failed; `member` is null for others.
Outcome CallWorkflow(const McpToolServices& services, const ToolContext& context, const ServerApi::Member* member,
                     const std::string& token, const std::string& secret, const std::string& tool,
                     json::Value arguments) {
    if (!services.api) base::ThrowInternal("the server doesn't answer requests yet");
    http::Request request;
    request.method = "POST";
    request.rawPath = request.path = std::string(kWorkflowPath).append(token);
    request.peer = "127.0.0.1";
    request.headers.Add("Content-Type", "application/json");
    AddSource(context.node, request.headers);
    if (!secret.empty()) request.headers.Add("Authorization", "Bearer " + secret);
    // A JSON-RPC 2.0 request, with the id of the running execution as its id.
    request.body = json::Text(json::Object{{"method", "tools/call"},
                                           {"params", {{"name", tool}, {"arguments", std::move(arguments)}}},
                                           {"jsonrpc", "2.0"},
                                           {"id", context.executionUid}});
    const auto response =
        services.api->Call(member, std::move(request), std::chrono::steady_clock::now() + kWorkflowLimit, context.stop);
    // Also reached when a stop was requested, since Call gives nothing in both cases.
    if (!response) base::ThrowInternal("the workflow gives no answer in time");
    const json::Value answer = json::Parse(response->body);
    // A refusal by protocol is returned rather than thrown, and carries no execution id.
    if (const std::string refusal = TextAt(answer, {"error", "message"}); !refusal.empty())
        return {.output = {}, .error = "rpc error: " + refusal};
    Outcome outcome{.output = {}, .executionUid = TextAt(answer, {"result", "_meta", "executionUid"})};
    // Looks for the result before at() is used, which would throw on a missing key.
    const json::Value* const content = answer.is_object() && answer.get_object().contains("result")
                                           ? answer.at("result").as_object().if_contains("content")
                                           : nullptr;
    if (!content || !content->is_array()) base::ThrowInternal("the workflow's answer has no result");
    // Only the first content item is read; an empty list leaves the output empty and is no error.
    if (!content->get_array().empty()) outcome.output = TextAt(content->get_array().front(), {"text"});
    if (answer.at("result").as_object().contains("isError")) outcome.error = std::exchange(outcome.output, {});
    return outcome;
}

// Throws Error for a tool that its host hasn't given to the run.
void CheckReach(const McpToolServices& services, const ToolContext& context, const std::string& reference,
                const std::optional<ExternalMcpFiles::Found>& listed, const std::string& tool) {
    const auto& reach = context.reach.mcp;
    // A run without such a list isn't restricted here.
    if (!reach) return;
    // A given server passes with all its tools; Call asks afterwards whether the tool is disabled.
    if (listed && std::ranges::find(reach->servers, listed->server.id) != reach->servers.end()) return;
    // A listed server that wasn't given isn't tried as a workflow, so it ends at the refusal
    // below.
    const auto workflow = listed ? std::nullopt : WorkflowNamed(services.settings, reference);
    const auto own = workflow ? services.workflows.FindServer(context.project, *workflow) : std::nullopt;
    // Filled only when own is set, which is why the loop may dereference own without asking.
    const auto servers = own ? services.workflows.GetMCPToolsWithCheck(context.project, reach->ofWorkflows)
                             : std::vector<workflows::McpServer>();
    // The workflow and the tool's name must both match, so being given one tool doesn't open the
    // others of the same workflow.
    for (const workflows::McpServer& server : servers)
        if (server.about.workflowId == own->workflowId &&
            std::ranges::find(server.tools, tool, &workflows::MCPTool::name) != server.tools.end())
            return;
    base::ThrowInternal(
        fmt::format("you may not use the tool \"{}\" of \"{}\": call only those that are listed in your instructions",
                    tool, reference));
}

Outcome Call(const McpToolServices& services, const ToolContext& context, const std::string& reference,
             const std::string& tool, const std::string& arguments_text) {
    const auto listed = services.files.FindByReference(context.project, reference);
    // Reach is checked before the disabled state and the arguments, so a tool that wasn't given is
    // refused for that reason first.
    CheckReach(services, context, reference, listed, tool);
    if (listed && !listed->Allows(tool)) base::ThrowInternal(fmt::format("mcp tool \"{}\" is disabled", tool));
    json::Value arguments = ParseArguments(arguments_text);
    // A reference that isn't listed serves as the url itself, with the other settings left at
    // their defaults.
    const McpServerConfig server = listed ? listed->server : McpServerConfig{.url = reference};

    // The url may be a bare name here, which WorkflowNamed also takes for a workflow. Only a web
    // address elsewhere, or a local server, goes on to the external client.
    if (const auto workflow = server.IsLocal() ? std::nullopt : WorkflowNamed(services.settings, server.url)) {
        const auto own = services.workflows.FindServer(context.project, *workflow);
        if (own) CheckMayStart(context);
        else CheckDepth(context);
        const ServerApi::Member member = MemberOf(context);
        // For a workflow not found in this project, the name from the reference serves as the
        // token and no member is passed. The workflow's own secret goes before the one configured
        // for the server.
        return CallWorkflow(services, context, own ? &member : nullptr, own ? own->triggerToken : *workflow,
                            own && !own->token.empty() ? own->token : server.token, tool, std::move(arguments));
    }

    McpUser user{.project = context.project};
    // A run that may not write passes on its user, folder and closed files; one that may write
    // passes the project alone.
    if (!context.reach.mayWrite) {
        user.user = context.user;
        user.folder = context.reach.workDir;
        user.closedFiles = context.reach.closedFiles;
    }
    // Fills only the output, so Run learns of a failure on this route from a thrown Error.
    return {services.external.Call(context, user, server, tool, std::move(arguments))};
}

ToolResult Run(const McpToolServices& services, const ToolContext& context, const ToolCall& call) {
    const std::string server(base::Trim(call.Str("server")));
    const std::string tool(base::Trim(call.Str("tool")));
    const std::string arguments = ArgumentsOf(call);
    // Returns before any server is contacted, and without a summary of the arguments.
    if (tool.empty()) {
        constexpr const char* kMissing = "tool is required";
        context.EmitToolResult(kTitle, "", kMissing);
        return {.observation = fmt::format("Failed to parse use_mcp_tool parameters: {}", kMissing), .hasFailed = true};
    }
    Outcome outcome;
    try {
        // When this throws, outcome keeps its empty output and only the error is set.
        outcome = Call(services, context, server, tool, arguments);
    } catch (const base::Error& error) {
        outcome.error = error.what();
    }
    context.EmitToolResult(kTitle, "", outcome.error);
    // The summary records the arguments as cleaned, not as the model wrote them.
    return {.observation = fmt::format(" The mcp tool '{}' is executed.\nOutput:\n{}\nError:{}", tool, outcome.output,
                                       outcome.error.empty() ? "<nil>" : outcome.error),
            .argsSummary = json::Text(json::Object{{"arguments", arguments}, {"server", server}, {"tool", tool}}),
            .hasFailed = !outcome.error.empty(),
            .subExecutionUid = std::move(outcome.executionUid)};
}

}  // namespace

// The handler holds its own copy of the services struct, but what its members refer to must
// outlive the tool.
Tool UseMcpTool(const McpToolServices& services) {
    return {
        .name = "use_mcp_tool",
        .display = kTitle,
        .description =
            "Call a tool provided by an MCP (Model Context Protocol) server. Use this when you need to "
            "access external capabilities or data sources exposed via MCP.",
        .params = {{.name = "server",
                    .required = true,
                    .description = "The server heading exactly as listed after ## in the MCP server sections below "
                                   "(a URL, a name or an id)"},
                   {.name = "tool", .required = true, .description = "The name of the tool to call on the MCP server"},
                   {.name = "arguments", .required = true, .description = "The JSON arguments for the tool call"}},
        .run = [services](ToolContext& context, const ToolCall& call) { return Run(services, context, call); }};
}

}  // namespace agents
