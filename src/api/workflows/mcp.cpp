/*
 * Serves workflows as MCP tools to agents that speak JSON-RPC over HTTP, and lists a project's
 * servers. Serve finds the workflow by the token at the end of the path, checks the bearer token,
 * parses the message and answers simple methods at once. A tool call becomes a run, and
 * HandleToolRequest leaves a callback with it that answers when the result is there. Answers in
 * JSON-RPC form go through MCPResponse, which holds the version and id to be repeated.
 */
#include "api/workflows/mcp.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "api/frame/masking.h"
#include "api/frame/routes.h"
#include "api/workflows/published.h"
#include "api/workflows/source.h"
#include "base/crypto/crypto.h"
#include "base/json/json_structure.h"
#include "base/json/sort_keys.h"
#include "base/log/log.h"
#include "config/links.h"
#include "runs/places/caller_places.h"
#include "runs/runs.h"
#include "workflows/bindings/mcp_servers.h"
#include "workflows/bindings/trigger_tokens.h"

namespace api {

struct MCPRequest {
    std::string jsonrpc;
    json::Value id;
    std::string method;
    json::Value params;
    bool isNotification = false;  // it has no id, and nobody reads an answer
};
// isNotification isn't described here, so it is no part of the JSON form and has to be set by
// hand.
BOOST_DESCRIBE_STRUCT(MCPRequest, (), (jsonrpc, id, method, params))

namespace {

constexpr std::string_view kVersion = "2.0";  // of JSON-RPC

// Some are the server's own numbers; the standard's differ.
enum class Refusal {
    NoMethod = -32601,
    NoTool = -32602,
    Internal = -32603,
    NoServer = -32604,
    Unauthorized = -32605,
    Invalid = -32701,
};

MCPRequest ParseJSONRPCRequest(const std::string& body) {
    const auto refuse = [](const std::string& text) { throw base::Error(base::codes::kInvalidParams, text); };
    MCPRequest request;
    try {
        const json::Value message = json::Parse(body);
        json::CheckReadable(message);
        json::Read(message, request);
        // Only a missing id makes a notification. A message with "id": null still gets an answer.
        request.isNotification = !message.get_object().contains("id");
    } catch (const base::Error& error) {
        refuse(std::string("invalid JSON-RPC request: ") + error.what());
    }
    // This stands outside the try block, so its text doesn't get the prefix for unreadable
    // requests.
    if (request.jsonrpc != kVersion) refuse("unsupported JSON-RPC version: " + request.jsonrpc);
    return request;
}

// What is wrong with the caller's token; "" when nothing is.
std::string CheckBearerToken(const http::Request& request, const std::string& token) {
    constexpr std::string_view kBearer = "Bearer ";
    // A server without a token of its own asks for no header.
    if (token.empty()) return {};
    const std::string_view sent = request.headers.Get("Authorization");
    if (sent.empty()) return "Authorization request header not detect Bearer Token";
    // The scheme is compared exactly and the token may hold no space: "bearer abc" and "Bearer a
    // b" are both invalid.
    if (!sent.starts_with(kBearer) || sent.find(' ', kBearer.size()) != sent.npos)
        return "Authorization request header invalid";
    return base::SameSecret(sent.substr(kBearer.size()), token) ? "" : "Bearer Token invalid";
}

// Gives "" when params is no object or the name is missing or no string, so that the lookup of the
// tool can refuse all these cases alike.
std::string CalledTool(const MCPRequest& request) {
    const json::Object* params = request.params.if_object();
    const json::Value* name = params ? params->if_contains("name") : nullptr;
    return name && name->is_string() ? std::string(name->get_string()) : std::string();
}

// An empty text is one that was given.
std::vector<std::string> MissingArguments(const MCPRequest& request, const workflows::MCPTool& tool) {
    const json::Object* const params = request.params.if_object();
    const json::Value* const given = params ? params->if_contains("arguments") : nullptr;
    const json::Object* const arguments = given ? given->if_object() : nullptr;
    // Starts from all required names and strikes out those given, so without an arguments object
    // all of them are missing. For required city and day, {"city": "", "day": null} leaves day.
    std::vector<std::string> missing = RequiredArguments(tool);
    std::erase_if(missing, [&](const std::string& name) {
        const json::Value* const value = arguments ? arguments->if_contains(name) : nullptr;
        return value && !value->is_null();
    });
    return missing;
}

// The output of the workflow's start node.
std::string TriggerDataOf(const MCPRequest& request) {
    json::Value data = json::ToValue(request);
    // Absent params are left out rather than written as null. Otherwise the keys are sorted, so
    // the order in which an agent wrote them doesn't change the text.
    if (request.params.is_null()) data.get_object().erase("params");
    else json::SortKeys(data.get_object().at("params"));
    return json::Text(data, json::Escape::Html);
}

// A text as people read it, not as JSON writes it.
std::string Readable(std::string output) {
    // Only a JSON string is unwrapped: "hi" loses its quotes, while an object stays as JSON. Text
    // such as "a" and b fails to parse and is kept whole. An empty result, also from an empty JSON
    // string, becomes a dash.
    if (output.starts_with('"')) {
        try {
            output = json::To<std::string>(json::Parse(output));
        } catch (const base::Error&) {
            // It only begins like JSON.
        }
    }
    return output.empty() ? "-" : output;
}

// The same for each server and request; the protocol version that the agent proposes isn't looked
// at.
json::Object Identity() {
    return {{"capabilities", {{"tools", {{"listChanged", false}}}}},
            {"protocolVersion", "2024-11-05"},
            {"serverInfo", {{"name", "quenrift-mcp-tools-server"}, {"version", "1.0.0"}}}};
}

// A run that produced its output counts as successful, whatever else happened to it. The cause of a failure may hold a
// variable's value, so it is only for those who write the project's workflows, and for their agents.
std::string FailureOf(const runs::Result& run, bool hears_causes) {
    // The order matters. An unclear run reports its error even if it has output; after that,
    // output outweighs an error. A run with no output, no error and no stop returns "", which
    // counts as success and is shown as a dash.
    if (run.IsUnclear()) return run.error;
    if (!run.output.empty()) return {};
    if (!run.error.empty()) return hears_causes ? run.error : fmt::format("execution {} failed", run.uid);
    const bool was_stopped = run.status == runs::Status::Stop || run.status == runs::Status::Stopping;
    return was_stopped ? "the run was stopped" : "";
}

}  // namespace

// Sends the response to the agent. It may be kept, and used later from any thread.
class MCPResponse {
public:
    explicit MCPResponse(const Reply& reply) : reply_(reply) {
        // Set on construction, so that refusals carry these headers as well as results.
        reply_.SetHeader("Access-Control-Allow-Origin", "*");
        reply_.SetHeader("Access-Control-Allow-Methods", "POST, OPTIONS");
        reply_.SetHeader("Access-Control-Allow-Headers", "Content-Type");
    }

    // The answer to a request that can't be read names neither version nor id.
    void AnswerTo(const MCPRequest& request) { head_ = {{"jsonrpc", kVersion}, {"id", request.id}}; }

    // A notification gets a status without any JSON-RPC message.
    void Acknowledge() const { reply_.SendRaw({.status = 202}); }
    void Result(json::Value result) const { Send("result", std::move(result)); }
    // What a tool has to say. A model reads also why it has failed, where a refusal would end its program. `uid`: of
    // the run, "" if none has begun.
    void Tell(std::string_view text, bool has_failed, const std::string& uid) const {
        // A failed tool still travels as a result and is marked by isError, which is absent on
        // success. Fail is for requests that don't get as far as a tool.
        json::Object result{{"content", json::Array{{{"type", "text"}, {"text", text}}}}};
        if (has_failed) result["isError"] = true;
        if (!uid.empty()) result["_meta"] = {{"executionUid", uid}};
        Result(std::move(result));
    }
    void Fail(Refusal refusal, std::string_view message) const {
        Send("error", json::Object{{"code", static_cast<int>(refusal)}, {"message", message}});
    }

private:
    void Send(std::string_view member, json::Value value) const {
        // Works on a copy, so head_ stays as it was and the method can be const.
        json::Object answer = head_;
        answer[member] = std::move(value);
        Send(answer);
    }
    void Send(const json::Object& answer) const {
        http::Response response;
        response.headers.Add("Content-Type", "application/json");
        response.body = json::Text(answer);
        reply_.SendRaw(std::move(response));
    }

    Reply reply_;
    json::Object head_{{"jsonrpc", ""}, {"id", nullptr}};
};

void McpApi::Register(Routes& routes) {
    const auto serve = [this](const Caller& caller, const http::Request& request, const Reply& reply) {
        Serve(caller, request, reply);
    };
    const auto exists = [this](const http::Request& head) {
        // The token is what follows the last slash: "/workflow/mcp/abc" gives "abc". Serve cuts
        // the path in the same way, and the two must agree.
        return tokens_.GetWebHookByToken(head.path.substr(head.path.rfind('/') + 1)) != nullptr;
    };
    // The route is public because agents have no login here; Serve itself checks the tokens.
    const RouteOptions options{Right::Public, {.session = SessionUse::Read, .largeBody = exists, .forPages = true}};
    // By GET, agents ask for a stream of messages, which this server doesn't have.
    routes.Get("/workflow/mcp/:token", options, [](const Caller&, const http::Request&, const Reply& reply) {
        http::Response response{.status = 405};
        response.headers.Add("Allow", "POST");
        reply.SendRaw(std::move(response));
    });
    routes.Post("/workflow/mcp/:token", options, serve);

    routes.Post("/workflow/mcps", Right::Read, [this](const Caller& caller) {
        std::vector<json::Object> list;
        for (auto& [about, tools] : servers_.GetMCPListByCreator(caller.project)) {
            // This must come before the link is built below, since the link contains the token.
            // Readers who may not write get the link with the masked one.
            if (!caller.MayWrite()) Mask(about.triggerToken);
            json::Array named;
            for (const auto& tool : tools)
                named.push_back(json::Object{{"id", tool.id}, {"name", tool.name}, {"desc", tool.desc}});
            // The size of the sample text counts its closing null, so one is taken off and the
            // time is cut to 19 characters, down to the seconds.
            list.push_back(
                {{"workflowId", about.workflowId},
                 {"name", about.name},
                 {"url", config::PublicLink(settings_, "/v1/workflow/mcp/" + about.triggerToken)},
                 {"type", about.type},
                 {"createAt", base::TimeText(about.createAt).substr(0, std::size("2026-01-02 03:04:05") - 1)},
                 {"mcpTools", std::move(named)}});
        }
        return List(static_cast<std::int64_t>(list.size()), list);
    });
}

void McpApi::Serve(const Caller& caller, const http::Request& http, const Reply& reply) {
    std::shared_ptr<const workflows::TriggerTarget> target;
    std::optional<workflows::McpServer> server;
    std::string outage;
    try {
        target = tokens_.GetWebHookByToken(http.path.substr(http.path.rfind('/') + 1));
        // A switched-off workflow leaves server empty and is answered like an unknown token.
        if (target && target->workflow.enabled) server = servers_.GetServer(target->workflow.id);
    } catch (const storage::Unavailable& error) {
        // The agent is told only the general text, while the cause goes to the log.
        outage = error.what();
        base::log::Error("mcp: {}: {}", outage, error.Cause());
    }
    // Empty also when there is no server, so it means a good token only together with server, as
    // the condition below tests.
    const std::string wrong_token = server ? CheckBearerToken(http, server->about.token) : "";

    MCPResponse response(reply);
    MCPRequest request;
    std::string broken;
    try {
        // A refusal names the request's id, but that is no reason to parse the large body of an unauthenticated caller.
        if ((server && wrong_token.empty()) || http.body.size() <= http::kSmallBodyLimit) {
            // If this is skipped, broken stays empty and the response keeps its null id. A large
            // body with a wrong token therefore ends in Unauthorized without an id.
            request = ParseJSONRPCRequest(http.body);
            response.AnswerTo(request);
        }
    } catch (const base::Error& error) {
        broken = error.what();
    }
    // An outage also leaves server empty, so it has to be answered before "resource not found".
    if (!outage.empty()) return response.Fail(Refusal::Internal, outage);
    if (!server) return response.Fail(Refusal::NoServer, "resource not found");
    if (!broken.empty())
        return response.Fail(Refusal::Invalid, "request body：" + http.body + "，error log：" + broken);
    // The method is text from outside and is logged before the token is judged, so it is cut to
    // 100 bytes. The target is set here, because a server is only found through one.
    base::log::Info("mcp {} of workflow {}, {} bytes", request.method.substr(0, 100), target->workflow.id,
                    http.body.size());
    if (!wrong_token.empty()) return response.Fail(Refusal::Unauthorized, wrong_token);

    // This comes before the methods are told apart, so even tools/call without an id is
    // acknowledged and starts no run.
    if (request.isNotification) return response.Acknowledge();
    if (request.method == "initialize") return response.Result(Identity());
    if (request.method == "ping" || request.method == "shutdown") return response.Result(json::Object());
    if (request.method == "tools/list")
        return response.Result(json::Object{{"tools", workflows::GetMcpTools(server->tools)}});
    if (request.method != "tools/call") return response.Fail(Refusal::NoMethod, "Method not found");

    const std::string name = CalledTool(request);
    const auto tool = std::ranges::find(server->tools, name, &workflows::MCPTool::name);
    if (tool == server->tools.end()) return response.Fail(Refusal::NoTool, "Unknown tool: " + name);
    // Told as a tool's failure, so that the model can read which names to add. The uid is empty
    // because no run has begun.
    if (const auto missing = MissingArguments(request, *tool); !missing.empty())
        return response.Tell(fmt::format("missing arguments: {}", fmt::join(missing, ", ")), true, "");
    runs::StartRequest start{.kind = runs::StartKind::Outside,
                             .workflow = runs::StoredWorkflow(target->workflow),
                             .data = TriggerDataOf(request),
                             .byStranger = caller.byStranger,
                             .parent = SourceOf(http.headers)};
    places_.Mark(start, caller.clientAddress);
    // The right to write counts only in the workflow's own project; a writer from another project
    // hears no causes.
    const bool hears_causes = caller.MayWrite() && caller.project == target->workflow.project;
    // The notice is fetched now, and the callback keeps this text instead of the caller.
    HandleToolRequest(std::move(start), response, hears_causes, caller.Text("mcp_execute_timeout_notice"));
}

void McpApi::HandleToolRequest(runs::StartRequest request, const MCPResponse& response, bool hears_causes,
                               std::string too_late) {
    // The callback holds its own copies, as it may be called after this method has returned.
    // Lateness is tested first, so a late run gives the notice whatever else its result holds.
    const auto answer = [response, hears_causes, too_late = std::move(too_late)](const runs::Result& run) {
        const std::string failure = run.IsLate() ? too_late : FailureOf(run, hears_causes);
        response.Tell(failure.empty() ? Readable(run.output) : failure, !failure.empty(), run.uid);
    };
    // Copied before the request is moved from, because the log line in the handler below still
    // needs them.
    const std::int64_t workflow_id = request.workflow.id;
    const std::string name = request.workflow.name;
    try {
        runs_.Call(std::move(request), answer, kOutsideCaller);
    } catch (const base::Error& error) {
        // Reached when the call itself throws, so there is no run to name and the uid stays empty.
        base::log::Error("add execution with workflow id:{}, name:{}, error:{}", workflow_id, name, error.what());
        response.Tell(error.what(), true, "");
    }
}

}  // namespace api
