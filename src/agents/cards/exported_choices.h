#pragma once

#include <string>
#include <vector>

#include "agents/cards/agent_node.h"
#include "agents/cards/import_warning.h"

// Cards choose knowledge bases, workflows' tools and MCP servers by ids, which mean something else in another project.
// So a file also names them, and the names find what is the same there.
namespace agents {

struct CardTools;
class ExternalMcpFiles;

// What the cards of a project can choose.
struct Choices {
    const CardTools& tools;
    ExternalMcpFiles& servers;
    std::string project;
};

// Adds the names. Choices that can't be used any more are left out, with a warning.
void NameChoices(AgentNode& node, const Choices& choices, std::vector<std::string>& warnings);

// What the node has chosen, by the ids of this project. What this doesn't have is left out, with a warning. An
// older file has no names: its ids stay, and the warning tells what a number stands for here.
std::optional<std::vector<std::int64_t>> FindKnowledges(const AgentNode& node, const Choices& choices,
                                                        ImportWarnings& warnings);
json::Value FindTools(const AgentNode& node, const Choices& choices, ImportWarnings& warnings);

}  // namespace agents
