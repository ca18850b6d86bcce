/*
 * Tells the model, inside an agent's system prompt, which MCP tools it can call through one
 * general tool, and how the project's file of external servers is changed. PrepareMCPPrompt
 * collects the workflow servers and the chosen external ones, and takes the calling tool off the
 * run's list when both come out empty. The list is therefore final only after that call.
 * ConfigSection works apart from it and looks at the card's built-in tools instead. In either part
 * MayReadTokens decides whether addresses that can hold a token reach the model.
 */
#include "agents/hosts/mcp_prompts.h"

#include <fmt/format.h>

#include <algorithm>
#include <map>

#include "agents/mcp/external_mcp_files.h"
#include "base/json/sort_keys.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "config/catalogues.h"
#include "config/links.h"
#include "workflows/bindings/mcp_servers.h"

namespace agents {
namespace {

constexpr std::string_view kTool = "use_mcp_tool";
constexpr std::string_view kIntroduction =
    "Call the tools below with use_mcp_tool. Set server to the heading after ##, and tool to the tool name.\n\n"
    "# Connected MCP Servers\n\n";
// A server may describe its tools at any length, but all of it must fit into a model's window beside the conversation.
constexpr std::size_t kMaxExternal = 200'000;
// The placeholders take the number of tools left out and the page of servers, in this order.
constexpr std::string_view kLeftOut =
    "{} more tools are left out here, since their descriptions are too long. People choose a server's tools on the "
    "page {}.\n";
// This is a format string, so the doubled braces come out as single ones. The four placeholders
// take the path of the file, the page of servers, the title of the agents' page and the name of
// the field.
constexpr std::string_view kConfig =
    "This file has the project's external MCP servers:\n{}\n\n"
    "To add, change or remove one, edit it, and keep its form: {{\"mcpServers\": {{KEY: SERVER}}}}. A remote server "
    "has a url that begins with http:// or https://, and may have type (\"streamable_http\"), category, enabled and "
    "token. A local one has a command in place of the url, and may have args and env. Leave the caches beside the file "
    "alone. Once you have added one, no agent has it yet. Tell the user to open the page {}, which tries it out, and "
    "then to choose it for the agents that shall use it, in each one's settings on the page {} under {}.";

std::string Heading(std::string_view server) { return fmt::format("## {}\n### Available Tools\n", server); }

// Lists the arguments by name with their descriptions, then prints the schema text as it was
// given. Only the top level of `properties` is listed; nested ones show in the schema text alone.
std::string DescribeTool(std::string_view name, std::string_view description, const json::Object& schema,
                         std::string_view schema_text) {
    // A sorted map makes the text independent of the order in the schema. Its views point into
    // `schema`, which must live until the lines are written.
    std::map<std::string_view, std::string_view> arguments;
    const json::Value* const properties = schema.if_contains("properties");
    if (properties && properties->is_object())
        for (const auto& [key, value] : properties->get_object()) {
            // JSON Schema also allows a bare true or false for a property. Such an argument is
            // still listed, with nothing after its colon.
            const json::Object* const property = value.if_object();
            const json::Value* const text = property ? property->if_contains("description") : nullptr;
            arguments[key] = text && text->is_string() ? std::string_view(text->get_string()) : std::string_view();
        }
    std::string lines;
    for (const auto& [key, text] : arguments) lines += fmt::format("    {}: {}\n", key, text);
    return fmt::format("- {}: {}\nArgs:\n{}\n    Input Schema:\n    {}\n", name, description, lines, schema_text);
}

// A schema that can't be read doesn't cost the tool its place: the list under Args stays empty,
// and the caller still prints the raw text.
json::Object SchemaOf(const workflows::MCPTool& tool) {
    try {
        return json::To<json::Object>(json::Parse(tool.inputSchema));
    } catch (const base::Error&) {
        return {};
    }
}

}  // namespace

std::string McpPrompts::GetMCPServersPrompt(const WebChatConfig& config) {
    std::string prompt;
    for (const workflows::McpServer& server : workflows_.GetMCPToolsWithCheck(config.project, config.mcpTools)) {
        // The model passes this heading back as `server`, so both forms have to name the server to
        // the calling tool.
        prompt += Heading(config.MayReadTokens()
                              ? config::PublicLink(settings_, "/v1/workflow/mcp/" + server.about.triggerToken)
                              : std::to_string(server.about.workflowId));
        for (const workflows::MCPTool& tool : server.tools)
            prompt += DescribeTool(tool.name, tool.desc, SchemaOf(tool), tool.inputSchema);
        prompt += '\n';
    }
    return prompt;
}

std::string McpPrompts::GetExternalMCPPrompt(const WebChatConfig& config) {
    const std::vector<std::string>& selected = config.selectedExternalMCPs;
    if (selected.empty()) return {};
    std::vector<ExternalMCPExposed> servers;
    try {
        // A failure here leaves the list empty, so the agent runs without its external servers
        // instead of not at all.
        servers = external_.LoadExposedExternalMCPs(config.project);
    } catch (const base::Error& error) {
        base::log::Warning("[web_agent] load external mcp: {}", error.what());
    }
    std::string prompt;
    int left_out = 0;
    for (const ExternalMCPExposed& server : servers) {
        // The order is that of the loaded list, not of the choice. A chosen id that no longer
        // exists is passed over.
        if (std::ranges::find(selected, server.id) == selected.end()) continue;
        prompt += Heading(config.MayReadTokens() || !IsWebAddress(server.url) ? server.url : server.id);
        for (const MCPToolDef& tool : server.tools) {
            // Sorted in a copy, so that equal schemas give equal text whatever order their keys
            // came in.
            json::Value schema = tool.inputSchema;
            json::SortKeys(schema);
            const std::string text =
                DescribeTool(tool.name, tool.description, tool.inputSchema, json::Text(schema, json::Escape::Html));
            // The limit counts bytes over all servers together. A tool that doesn't fit is
            // skipped, but a shorter one after it may still get in: at 199,000 bytes a text of
            // 1,500 is left out, and one of 800 is then kept. Headings and the closing note are
            // added without this check, so the result can end slightly above the limit.
            if (prompt.size() + text.size() > kMaxExternal) ++left_out;
            else prompt += text;
        }
        prompt += '\n';
    }
    if (left_out > 0) prompt += fmt::format(kLeftOut, left_out, PageOfServers(config));
    return prompt;
}

McpPrompts::Sections McpPrompts::PrepareMCPPrompt(const WebChatConfig& config, std::vector<std::string>& tools) {
    // Without the calling tool nothing is loaded, since the model could use none of it.
    if (std::ranges::find(tools, kTool) == tools.end()) return {};
    const std::string workflows = GetMCPServersPrompt(config);
    Sections sections{.external = std::string(base::Trim(GetExternalMCPPrompt(config)))};
    if (!workflows.empty()) sections.servers = std::string(kIntroduction).append(base::Trim(workflows));
    // A tool with no server to call would only mislead the model.
    if (sections.servers.empty() && sections.external.empty()) std::erase(tools, kTool);
    return sections;
}

// Changing the file takes either `edit` or `write`; the calling tool must be among the built-in
// ones too.
std::string McpPrompts::ConfigSection(const WebChatConfig& config) const {
    const auto has = [&](std::string_view key) {
        return std::ranges::find(config.builtInTools, key) != config.builtInTools.end();
    };
    // The file holds tokens, so only agents that may read them see it.
    if (!config.MayReadTokens() || !has(kTool) || (!has("edit") && !has("write"))) return {};
    return fmt::format(kConfig, external_.ExternalMCPConfigPath(config.project).native(), PageOfServers(config),
                       Quoted(config, "agent_cards.title"), Quoted(config, "external_servers.choice"));
}

std::string McpPrompts::Quoted(const WebChatConfig& config, std::string_view key) const {
    return fmt::format("\"{}\"", catalogues_.Text(config.lang, key));
}

std::string McpPrompts::PageOfServers(const WebChatConfig& config) const {
    return Quoted(config, "tool_market_title") + " > " + Quoted(config, "external_servers.title");
}

}  // namespace agents
