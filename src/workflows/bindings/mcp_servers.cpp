/*
 * Turns a workflow's document into the stored rows of a tool server, and reads them back for
 * agents and for those who choose tools. On a change, Check builds the server with
 * GetMCPToolParameter, refuses what agents couldn't use and settles the address token; Write
 * builds it again and updates the rows. The readers use those rows and never the document.
 * GetMcpTools and RequiredArguments both go through SchemaForAgents, so they agree on a tool's
 * arguments.
 */
#include "workflows/bindings/mcp_servers.h"

#include <fmt/format.h>

#include <algorithm>
#include <array>

#include "base/crypto/crypto.h"
#include "base/json/sort_keys.h"
#include "base/reason.h"
#include "base/text/values.h"
#include "workflows/bindings/argument_schema.h"
#include "workflows/document/live_start.h"

namespace workflows {
namespace {

// A missing or null parameter gives "", a string comes trimmed, and anything else as its JSON
// text, so a schema may be stored as text or as an object.
std::string TextOf(const AppData& app, std::string_view key) {
    const json::Value* value = app.parameters.if_contains(key);
    if (!value || value->is_null()) return {};
    return std::string(base::Trim(value->is_string() ? std::string(value->get_string()) : json::Text(*value)));
}

// Reading into ToolInputSchema drops unknown members, and sorting the names under "$defs" and
// "properties" gives the same text for schemas that differ merely in the order of those names. An
// empty schema is brought into this form too.
std::string Normalised(const std::string& name, const std::string& input_schema) {
    ToolInputSchema schema;
    try {
        if (!input_schema.empty()) json::Read(json::Parse(input_schema), schema);
    } catch (const base::Error& error) {
        base::ThrowInternal(name + ": " + error.what());
    }
    json::Value value = json::ToValue(schema);
    for (const std::string_view free : {"$defs", "properties"})
        if (json::Value* member = value.get_object().if_contains(free)) json::SortKeys(*member);
    return json::Text(value);
}

// What the document offers to agents; nothing when something else starts it.
std::optional<McpServer> GetMCPToolParameter(const Workflow& workflow, const WorkflowData& document,
                                             const config::Catalogues& texts, std::string_view language) {
    if (workflow.triggerApp != kMcpTrigger) {
        const auto has = [&](std::string_view kind) {
            return std::ranges::find(document.apps, kind, &AppData::template_) != document.apps.end();
        };
        // Tools without their trigger would be out of reach, so the author is told. Where the
        // document has that trigger but something else starts the workflow, there is simply no
        // server.
        if (has(kMcpTool) && !has(kMcpTrigger))
            base::ThrowInternal(std::string(texts.Text(language, "no_mcp_trigger_notice")));
        return std::nullopt;
    }
    const AppData* const trigger = LiveStart(document, kMcpTrigger);
    if (!trigger) return std::nullopt;
    McpServer server{.about = {.project = workflow.project,
                               .workflowId = workflow.id,
                               .triggerToken = workflow.triggerToken,
                               .name = TextOf(*trigger, "name"),
                               .type = TextOf(*trigger, "type"),
                               .token = TextOf(*trigger, "token")}};
    for (const AppData& app : document.apps) {
        // A tool counts when the trigger connects to it directly; other tool nodes are passed over
        // without an error.
        if (app.template_ != kMcpTool ||
            std::ranges::find(trigger->connections, app.instId) == trigger->connections.end())
            continue;
        const std::string name = TextOf(app, "name");
        std::string input_schema = Normalised(name, TextOf(app, "input_schema"));
        // AddMCPTools finds rows by workflow and name, so two tools of one name would share a row.
        if (std::ranges::find(server.tools, name, &MCPTool::name) != server.tools.end())
            base::ThrowInternal(name + " duplicated mcp tool", base::OnPages("error.tool_twice"));
        server.tools.push_back({.project = workflow.project,
                                .workflowId = workflow.id,
                                .appinstid = app.instId,
                                .triggerToken = workflow.triggerToken,
                                .serverName = server.about.name,
                                .name = name,
                                .desc = TextOf(app, "desc"),
                                .isAuto = true,
                                .inputSchema = std::move(input_schema)});
    }
    if (server.tools.empty()) base::ThrowInternal(std::string(texts.Text(language, "no_enabled_mcp_tool_notice")));
    return server;
}

// One that was stored earlier doesn't keep its workflow from being changed.
void RefuseIncomplete(const MCPTool& tool, const Change& change) {
    const auto problem = ProblemOfMcpTool(tool.name, tool.desc);
    if (problem.empty()) return;
    // Always found: GetMCPToolParameter took the tool's appinstid from this same document.
    const AppData& app = *std::ranges::find(change.document->apps, tool.appinstid, &AppData::instId);
    // The exemption holds while the node, its template and these three texts are unchanged. With a
    // desc that was empty before, renaming the tool from "a" to "b" is refused until the desc is
    // filled in.
    const auto is_same = [&](const AppData& old) {
        return old.instId == app.instId && old.template_ == app.template_ &&
               std::ranges::all_of(std::array{"name", "desc", "input_schema"},
                                   [&](std::string_view key) { return TextOf(old, key) == TextOf(app, key); });
    };
    if (change.oldDocument && std::ranges::any_of(change.oldDocument->apps, is_same)) return;
    base::ThrowInternal(fmt::format("{}: {}", app.name, problem),
                        base::OnPages("error.tool_incomplete").With("name", app.name));
}

// Such a token can't be sent. One that was stored earlier doesn't keep its workflow from being changed.
void RefuseBlankToken(const std::string& token, const Change& change) {
    // TextOf has trimmed the token, so " ab " arrives as "ab" and passes, while "a b" is refused.
    if (token.find_first_of(" \t\r\n") == std::string::npos) return;
    const AppData* const old = change.oldDocument ? LiveStart(*change.oldDocument, kMcpTrigger) : nullptr;
    if (old && TextOf(*old, "token") == token) return;
    const std::string& name = LiveStart(*change.document, kMcpTrigger)->name;
    base::ThrowInternal(name + ": the token contains a space", base::OnPages("error.token_blank").With("name", name));
}

// GetMCPToolsWithCheck and IsMCPToolValid are given tool ids, so the rows of tools are updated
// rather than replaced. If a and b are stored and b and c come, a is deleted, b keeps its id and c
// is inserted.
void AddMCPTools(storage::Connection& connection, McpServer server) {
    const std::int64_t id = server.about.workflowId;
    connection.Delete<MCP>("where workflow_id=?", id);
    connection.Insert(server.about);
    for (const MCPTool& old : connection.Select<MCPTool>("where workflow_id=?", id))
        if (std::ranges::find(server.tools, old.name, &MCPTool::name) == server.tools.end())
            connection.Delete<MCPTool>("where id=?", old.id);
    for (MCPTool& tool : server.tools)
        if (connection.Save(tool, "where workflow_id=? and name=?", id, tool.name) == 0) connection.Insert(tool);
}

}  // namespace

std::string_view ProblemOfMcpTool(std::string_view name, std::string_view desc) {
    return name.empty() || desc.empty() ? "name/desc is required" : "";
}

void McpServers::Check(Change& change) {
    // A deletion, or a change without a document, has nothing to check.
    if (!change.after || !change.document) return;
    const auto server = GetMCPToolParameter(*change.after, *change.document, texts_, change.language);
    if (!server) return;
    for (const MCPTool& tool : server->tools) RefuseIncomplete(tool, change);
    RefuseBlankToken(server->about.token, change);
    // Agents keep the address: it stays the same for as long as the workflow serves them.
    const bool has_token = change.before && change.before->triggerApp == kMcpTrigger;
    // Taken from the stored row, whatever the new one carries. A workflow that had another trigger
    // until now gets a fresh token, even if it once served agents.
    change.after->triggerToken = has_token ? change.before->triggerToken : base::Sha1(base::UUID());
}

// Rows stay when a workflow is switched off, so its tools have the same ids when it is switched on
// again.
void McpServers::Write(storage::Connection& connection, const Change& change) {
    // Only the enabled flag has changed.
    if (change.before && change.after && change.before->md5 == change.after->md5) return;
    // Built anew because the row got its token at the end of Check and, when it is new, its id
    // after that.
    if (change.after && change.document && change.after->triggerApp == kMcpTrigger)
        return AddMCPTools(connection, *GetMCPToolParameter(*change.after, *change.document, texts_, change.language));
    // Reached for example on deletion, where Id() comes from `before`, and after a move to another
    // trigger.
    connection.Delete<MCP>("where workflow_id=?", change.Id());
    connection.Delete<MCPTool>("where workflow_id=?", change.Id());
}

// Also finds the server of a workflow that is switched off, which GetMCPListByCreator leaves out.
std::optional<McpServer> McpServers::GetServer(std::int64_t workflow_id) {
    return databases_.Main().Read([&](storage::Connection& connection) -> std::optional<McpServer> {
        auto about = connection.Find<MCP>("where workflow_id=?", workflow_id);
        if (!about) return std::nullopt;
        return McpServer{*std::move(about), connection.Select<MCPTool>("where workflow_id=? order by id", workflow_id)};
    });
}

std::vector<McpServer> McpServers::GetMCPListByCreator(std::string_view project) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        std::vector<McpServer> servers;
        for (MCP& about : connection.Select<MCP>("where project=? and workflow_id in (select id from workflow "
                                                 "where project=? and enabled=?) order by workflow_id desc",
                                                 project, project, true)) {
            auto tools = connection.Select<MCPTool>("where workflow_id=? order by id", about.workflowId);
            servers.push_back({std::move(about), std::move(tools)});
        }
        return servers;
    });
}

std::vector<McpServer> McpServers::GetMCPToolsWithCheck(std::string_view project,
                                                        const std::vector<std::int64_t>& tools) {
    std::vector<McpServer> servers;
    if (tools.empty()) return servers;
    for (McpServer& server : GetMCPListByCreator(project)) {
        // Ids that are unknown, switched off or of another project vanish without an error. If one
        // server holds tools 1 and 2 and another 3 and 4, asking for 2 and 9 leaves the first
        // server with tool 2.
        std::erase_if(server.tools,
                      [&](const MCPTool& tool) { return std::ranges::find(tools, tool.id) == tools.end(); });
        if (!server.tools.empty()) servers.push_back(std::move(server));
    }
    return servers;
}

// Refuses by throwing. What counts is that the workflow of a tool is an enabled one of this
// project.
void McpServers::IsMCPToolValid(std::string_view project, const std::vector<std::int64_t>& tools) {
    if (tools.empty()) return;
    const std::vector<McpServer> own = GetMCPListByCreator(project);
    if (own.empty()) base::ThrowInternal("no enabled tool");
    databases_.Main().Read([&](storage::Connection& connection) {
        for (const std::int64_t id : tools) {
            const auto tool = connection.Find<MCPTool>("where id=?", id);
            // Dereferences `tool`, so it may be called only after the test of `tool` below.
            const auto serves = [&](const McpServer& server) { return server.about.workflowId == tool->workflowId; };
            if (tool && std::ranges::none_of(own, serves)) base::ThrowInternal(fmt::format("not [{}] mcp owner", id));
        }
    });
}

// `reference` is a trigger token or a workflow id in decimal, such as "42". An empty one finds
// nothing, even where a stored token is empty.
std::optional<MCP> McpServers::FindServer(std::string_view project, std::string_view reference) {
    for (MCP& server : databases_.Main().Read(
             [&](storage::Connection& connection) { return connection.Select<MCP>("where project=?", project); }))
        if (!reference.empty() && (server.triggerToken == reference || std::to_string(server.workflowId) == reference))
            return std::move(server);
    return std::nullopt;
}

json::Array GetMcpTools(const std::vector<MCPTool>& tools) {
    json::Array described;
    for (const MCPTool& tool : tools) {
        ToolInputSchema schema;
        try {
            json::Read(json::Parse(tool.inputSchema), schema);
        } catch (const base::Error&) {
            // One unreadable schema costs that tool alone; the others are still offered.
            continue;
        }
        // Assume that every tool is destructive, since a workflow may do anything.
        json::Object one{{"annotations", json::Object{{"destructiveHint", true},
                                                      {"idempotentHint", false},
                                                      {"openWorldHint", true},
                                                      {"readOnlyHint", false}}}};
        if (!tool.desc.empty()) one["description"] = tool.desc;
        one["inputSchema"] = SchemaForAgents(schema);
        one["name"] = tool.name;
        described.push_back(std::move(one));
    }
    return described;
}

std::vector<std::string> RequiredArguments(const MCPTool& tool) try {
    // Goes through the same steps as the list for agents, so a required name whose property was
    // dropped there isn't demanded here.
    const json::Object schema = SchemaForAgents(json::To<ToolInputSchema>(json::Parse(tool.inputSchema)));
    const json::Value* const required = schema.if_contains("required");
    return required ? json::To<std::vector<std::string>>(*required) : std::vector<std::string>();
} catch (const base::Error&) {
    return {};  // agents are told of no such tool
}

}  // namespace workflows
