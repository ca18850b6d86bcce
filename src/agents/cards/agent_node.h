#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "agents/cards/imported_skills.h"
#include "base/json/json.h"

// The file in which an agent travels from one project or server to another, with all that it is made of.
namespace agents {

struct AgentCompactionNode {
    std::optional<bool> enabled;  // true when missing
    std::int64_t maxContextTokens = 0;
    std::int64_t reserveTokens = 0;
    std::int64_t keepRecentTokens = 0;

    static constexpr std::string_view kJsonOptional[] = {"maxContextTokens", "reserveTokens", "keepRecentTokens"};
};
BOOST_DESCRIBE_STRUCT(AgentCompactionNode, (), (enabled, maxContextTokens, reserveTokens, keepRecentTokens))

// The names of other cards.
struct AgentNames {
    std::vector<std::string> names;

    bool empty() const { return names.empty(); }
};
json::Value ToValue(const AgentNames& names);
void Read(const json::Value& value, AgentNames& names);

// What a number of the card stands for (exported_choices.h).
struct ExportedName {
    std::int64_t id = 0;
    std::string name;
    std::string server;  // of a tool

    static constexpr std::string_view kJsonOptional[] = {"server"};
};
BOOST_DESCRIBE_STRUCT(ExportedName, (), (id, name, server))

struct ExportedServer {
    std::string id;
    std::string name;
};
BOOST_DESCRIBE_STRUCT(ExportedServer, (), (id, name))

// A card as it travels: by names in place of uids.
struct AgentNode {
    std::string name;
    std::string description;
    std::string systemPrompt;
    std::string workDir;
    std::string avatar;
    json::Value mcpTools;
    std::optional<std::vector<std::int64_t>> knowledges;
    std::optional<std::vector<std::string>> builtinTools;
    std::optional<std::vector<std::string>> skills;
    AgentNames subAgents;
    std::vector<AgentNode> embeddedSubAgents;  // cards that exist only as parts of this one
    std::optional<bool> enableThinking;        // true when missing
    std::optional<AgentCompactionNode> compaction;
    std::vector<AgentSkillPackage> privateSkills;  // those in the agent's own folder
    std::vector<ExportedName> knowledgeNames;
    std::vector<ExportedName> toolNames;      // of workflows
    std::vector<ExportedServer> serverNames;  // of external MCP servers

    static constexpr std::string_view kJsonOptional[] = {"subAgents",      "embeddedSubAgents", "privateSkills",
                                                         "knowledgeNames", "toolNames",         "serverNames"};
};
BOOST_DESCRIBE_STRUCT(AgentNode, (),
                      (name, description, systemPrompt, workDir, avatar, mcpTools, knowledges, builtinTools, skills,
                       subAgents, embeddedSubAgents, enableThinking, compaction, privateSkills, knowledgeNames,
                       toolNames, serverNames))

struct AgentDocument {
    static constexpr std::int64_t kVersion = 4;

    std::int64_t version = 0;
    std::vector<AgentNode> agents;
    std::optional<std::vector<std::string>> warnings;  // what could not come along, in words for people
};
BOOST_DESCRIBE_STRUCT(AgentDocument, (), (version, agents, warnings))

}  // namespace agents
