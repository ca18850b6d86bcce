/*
 * Carries a card's choices from one project to another: names are written beside the ids on the
 * way out and turned back into ids on the way in. In both directions EachTool hands each path of
 * mcpTools to Apply, which calls one function for a tool's number and another for an external
 * server. A path for which the function returns false drops out of the list, and the function has
 * added the warning by then. NameChoices changes the node in place, while FindKnowledges and
 * FindTools leave it as it is and return new lists.
 */
#include "agents/cards/exported_choices.h"

#include <fmt/format.h>

#include <algorithm>
#include <functional>
#include <limits>

#include "agents/cards/card_tools.h"
#include "agents/cards/selections.h"
#include "agents/mcp/external_mcp_files.h"
#include "ai/knowledge/knowledge_bases.h"
#include "workflows/bindings/mcp_servers.h"

namespace agents {
namespace {

using workflows::MCPTool;

// One flat list over all servers. A tool carries its serverName and workflowId itself, so the
// callers don't need the server again.
std::vector<MCPTool> ToolsOf(const Choices& choices) {
    std::vector<MCPTool> all;
    for (const workflows::McpServer& server : choices.tools.mcpServers.GetMCPListByCreator(choices.project))
        all.insert(all.end(), server.tools.begin(), server.tools.end());
    return all;
}

// Nobody else needs the project's file of them, which may be damaged.
std::vector<ExternalMCPView> ServersFor(const AgentNode& node, const Choices& choices) {
    // An empty list is enough here, as Apply calls the server function only for texts with the
    // external prefix, and ParseMCPSelection finds all of those.
    if (ParseMCPSelection(json::Text(node.mcpTools)).servers.empty()) return {};
    return choices.servers.ListExternalMCPFile(choices.project);
}

std::string Shown(std::string_view tool, std::string_view server) {
    return fmt::format("tool \"{}\" of \"{}\"", tool, server);
}

// What becomes of the choices in a list of paths. Both return false for one that is left out.
struct Change {
    // The path may begin with the workflow's id, as a text.
    std::function<bool(json::Array& path, std::int64_t& tool)> tool;
    // Gets a copy of the id without its prefix. What the function leaves in it is written back
    // into the path.
    std::function<bool(std::string& server)> server;
};

// The first number in a path is taken as the tool and ends the walk. In ["7", 12] the text "7" is
// passed over and 12 goes to `tool`, together with the path so that the text before it can be
// changed too. The reference to the number points into the path, so `tool` must not add or remove
// parts.
bool Apply(const Change& change, json::Array& path) {
    for (json::Value& part : path) {
        if (std::int64_t* const tool = part.if_int64()) return change.tool(path, *tool);
        const auto* const text = part.if_string();
        if (!text || !std::string_view(*text).starts_with(kExternal)) continue;
        std::string server(std::string_view(*text).substr(kExternal.size()));
        if (!change.server(server)) return false;
        // With "external#ab" the function sees "ab", and if it sets "cd", the part becomes
        // "external#cd".
        part = std::string(kExternal) + server;
    }
    // A path with neither a tool nor a server is kept as it is.
    return true;
}

json::Value EachTool(const json::Value& paths, const Change& change) {
    if (!paths.is_array()) return paths;
    // The loop copies each path, because Apply writes into it and `paths` may be the node's own
    // list. Entries that aren't lists are kept unchanged.
    json::Array kept;
    for (json::Value path : paths.get_array())
        if (!path.is_array() || Apply(change, path.get_array())) kept.push_back(std::move(path));
    return kept;
}

base::Reason Missing(const std::string& name) { return base::OnPages("agent_cards.import_missing").With("name", name); }
base::Reason OnlyNumber(const std::string& name) {
    return base::OnPages("agent_cards.import_number").With("name", name);
}

}  // namespace

void NameChoices(AgentNode& node, const Choices& choices, std::vector<std::string>& warnings) {
    // Returns false so that the functions for Change can end with it.
    const auto leave_out = [&](const std::string& what) {
        warnings.push_back(what + " does not exist any more and was left out");
        return false;
    };
    // A node without the list stays without one, which is not the same as an empty list.
    // FindKnowledges keeps that difference too.
    if (node.knowledges)
        std::erase_if(*node.knowledges, [&](std::int64_t id) {
            const auto base = choices.tools.knowledge.GetKnowledge(choices.project, id);
            // erase_if removes on true, the reverse of Change, hence the negation.
            if (!base) return !leave_out(fmt::format("knowledge base {}", id));
            node.knowledgeNames.push_back({.id = id, .name = base->name});
            return false;
        });
    const std::vector<MCPTool> tools = ToolsOf(choices);
    const std::vector<ExternalMCPView> servers = ServersFor(node, choices);
    const auto name_tool = [&](json::Array&, std::int64_t id) {
        const auto tool = std::ranges::find(tools, id, &MCPTool::id);
        // The text runs on in leave_out: "tool 12 is switched off or does not exist any more and
        // was left out".
        if (tool == tools.end()) return leave_out(fmt::format("tool {} is switched off or", id));
        node.toolNames.push_back({.id = id, .name = tool->name, .server = tool->serverName});
        return true;
    };
    const auto name_server = [&](const std::string& id) {
        const auto server = std::ranges::find(servers, id, &ExternalMCPView::id);
        if (server == servers.end()) return leave_out(fmt::format("MCP server {}", id));
        node.serverNames.push_back({.id = id, .name = server->name});
        return true;
    };
    // The ids themselves stay, since the import looks up the names by them.
    node.mcpTools = EachTool(node.mcpTools, {.tool = name_tool, .server = name_server});
}

std::optional<std::vector<std::int64_t>> FindKnowledges(const AgentNode& node, const Choices& choices,
                                                        ImportWarnings& warnings) {
    if (!node.knowledges) return std::nullopt;
    ai::KnowledgeBases& bases = choices.tools.knowledge;
    std::vector<std::int64_t> found;
    for (const std::int64_t id : *node.knowledges) {
        const auto named = std::ranges::find(node.knowledgeNames, id, &ExportedName::id);
        if (named == node.knowledgeNames.end()) {
            // Without a name the id is kept in any case. The warning comes only if the number
            // means something here.
            if (const auto base = bases.GetKnowledge(choices.project, id))
                warnings.push_back(
                    {fmt::format("the file names knowledge base {} only by its number, which is \"{}\" here", id,
                                 base->name),
                     OnlyNumber(base->name)});
            found.push_back(id);
            continue;
        }
        auto same =
            bases.GetKnowledgeList(choices.project, named->name, std::numeric_limits<std::int64_t>::max(), 0).list;
        // Only exactly the same name counts, whatever else the search returns.
        std::erase_if(same, [&](const ai::Knowledge& base) { return base.name != named->name; });
        // Several bases may share a name. If 4 and 9 are both called "Docs", a file with 9 keeps
        // 9, while one with 7 gets the first in the list.
        const auto own = std::ranges::find(same, id, &ai::Knowledge::id);
        if (same.empty())
            warnings.push_back(
                {fmt::format("knowledge base \"{}\" is not in this project and was left out", named->name),
                 Missing(named->name)});
        else found.push_back(own == same.end() ? same.front().id : id);
    }
    return found;
}

json::Value FindTools(const AgentNode& node, const Choices& choices, ImportWarnings& warnings) {
    const std::vector<MCPTool> tools = ToolsOf(choices);
    const std::vector<ExternalMCPView> servers = ServersFor(node, choices);
    const auto leave_out = [&](const std::string& what, const std::string& name) {
        warnings.push_back({what + " is not in this project and was left out", Missing(name)});
        return false;
    };
    const auto find_tool = [&](json::Array& path, std::int64_t& id) {
        const auto own = std::ranges::find(tools, id, &MCPTool::id);
        const auto named = std::ranges::find(node.toolNames, id, &ExportedName::id);
        if (named == node.toolNames.end()) {
            if (own != tools.end())
                warnings.push_back({fmt::format("the file names tool {} only by its number, which is {} here", id,
                                                Shown(own->name, own->serverName)),
                                    OnlyNumber(own->name)});
            return true;
        }
        const auto is_same = [&](const MCPTool& tool) {
            return tool.name == named->name && tool.serverName == named->server;
        };
        // The tool with the file's own id wins if name and server fit as well. Otherwise the id
        // belongs to something else here, and the first tool that fits is taken.
        const auto tool = own != tools.end() && is_same(*own) ? own : std::ranges::find_if(tools, is_same);
        if (tool == tools.end()) return leave_out(Shown(named->name, named->server), named->name);
        id = tool->id;
        // The workflow's id has to follow the tool: ["7", 12] becomes ["9", 30] if the tool is
        // number 30 of workflow 9 here.
        if (path.front().is_string()) path.front() = std::to_string(tool->workflowId);
        return true;
    };
    const auto find_server = [&](std::string& id) {
        const auto named = std::ranges::find(node.serverNames, id, &ExportedServer::id);
        // Unlike a tool, a server whose id exists here is kept without comparing names. An id that
        // the file doesn't name stays without a warning.
        if (named == node.serverNames.end() || std::ranges::find(servers, id, &ExternalMCPView::id) != servers.end())
            return true;
        const auto server = std::ranges::find(servers, named->name, &ExternalMCPView::name);
        if (server == servers.end()) return leave_out(fmt::format("MCP server \"{}\"", named->name), named->name);
        id = server->id;
        return true;
    };
    return EachTool(node.mcpTools, {.tool = find_tool, .server = find_server});
}

}  // namespace agents
