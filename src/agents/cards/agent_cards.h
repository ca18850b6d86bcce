#pragma once

#include <optional>
#include <string>
#include <vector>

#include "agents/cards/agent_card.h"
#include "base/uid.h"
#include "storage/database.h"

namespace config {
class Catalogues;
}

namespace agents {

// The agents that people have described. Each belongs to one person in one project.
class AgentCards {
public:
    AgentCards(storage::Databases& databases, const config::Catalogues& catalogues, base::UidGenerator& uids)
        : databases_(databases), catalogues_(catalogues), uids_(uids) {}

    std::optional<AgentCard> GetAgentByUid(const std::string& uid);
    // Only an agent of this person in this project.
    std::optional<AgentCard> FindOwn(const std::string& uid, const std::string& user, const std::string& project);
    // In the order in which people keep them.
    std::vector<AgentCard> GetAgentList(const std::string& user, const std::string& project);
    // Those of everybody in the project that have chosen this tool of a workflow.
    std::vector<AgentCard> GetAgentsWithTool(const std::string& project, std::int64_t tool);
    // Those of everybody in the project that have chosen this knowledge base.
    std::vector<AgentCard> GetAgentsWithKnowledge(const std::string& project, std::int64_t knowledge);
    // Those that exist only as parts of this one.
    std::vector<AgentCard> GetAgentComponents(const std::string& uid);

    // The card that every person has in every project. Makes it when it is missing.
    AgentCard EnsureDefaultAgent(const std::string& user, const std::string& project, const std::string& lang);

    // Both throw Error when the card breaks the rules of composition.h. The new one gets its uid.
    AgentCard CreateAgent(AgentCard card);
    // Replaces all that people edit.
    void UpdateAgent(AgentCard card);
    // With its parts; no card names them afterwards, and their scheduled tasks go to the agent `heir` and are paused.
    // Returns the uids that are gone.
    std::vector<std::string> DeleteAgentByUid(const AgentCard& card, const std::string& heir);
    // Has the card name further ones. Throws Error like UpdateAgent.
    void AddSubAgents(const std::string& uid, const std::vector<std::string>& more);
    // These let an agent use further external MCP servers, and another knowledge base.
    void AddExternalServers(const std::string& uid, const std::vector<std::string>& ids);
    void AddKnowledge(const std::string& uid, std::int64_t id);
    // Stores only this list of names.
    void UpdateAgentSkills(const std::string& uid, const std::vector<std::string>& skills);
    // At start: mends what crashes and earlier versions have left. Clears parents that are gone, and drops references
    // to missing cards.
    void NormalizeAgentComposition();

    // The agents that this one may call: its parts, and those that it names.
    std::vector<std::string> CallableSubAgentUids(const AgentCard& card);

private:
    storage::Databases& databases_;
    const config::Catalogues& catalogues_;
    base::UidGenerator& uids_;
};

}  // namespace agents
