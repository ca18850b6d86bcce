#include "agents/cards/card_tools.h"

#include "agents/cards/agent_card.h"
#include "agents/cards/selections.h"
#include "agents/hosts/work_places.h"
#include "ai/knowledge/knowledge_bases.h"
#include "workflows/bindings/mcp_servers.h"

namespace agents {

void CardTools::Check(const AgentCard& card, bool by_person) const {
    places.CheckWorkDir(by_person ? card.userId : "", card.projectId, card.workDir);
    try {
        mcpServers.IsMCPToolValid(card.projectId, ParseMCPSelection(card.mcpTools).tools);
    } catch (const base::Error& error) {
        throw base::Error(base::codes::kInvalidParams, "invalid mcp tools", error.what());
    }
    const std::vector<std::int64_t> wanted = ParseInt64Array(card.knowledges);
    if (!wanted.empty() && knowledge.GetKnowledges(card.projectId, wanted).size() != wanted.size())
        base::ThrowInvalid("invalid knowledges");
}

}  // namespace agents
