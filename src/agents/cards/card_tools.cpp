/*
 * Checks a card's working folder, tools and knowledge bases against its project and throws at the
 * first that does not fit. Given the earlier card, it tests only the tools and knowledge bases
 * that were added since.
 */
#include "agents/cards/card_tools.h"

#include <algorithm>

#include "agents/cards/agent_card.h"
#include "agents/cards/selections.h"
#include "agents/places/work_places.h"
#include "ai/knowledge/knowledge_bases.h"
#include "base/reason.h"
#include "workflows/bindings/mcp_servers.h"

namespace agents {
namespace {

// With ids 3, 5, 8 and 3, 8 before, only 5 is left to test.
std::vector<std::int64_t> Added(std::vector<std::int64_t> ids, const std::vector<std::int64_t>& before) {
    std::erase_if(ids, [&](std::int64_t id) { return std::ranges::find(before, id) != before.end(); });
    return ids;
}

}  // namespace

void CardTools::Check(const AgentCard& card, bool by_person, const AgentCard* before) const {
    places.CheckWorkDir(by_person ? card.userId : "", card.projectId, card.workDir);
    const std::string_view tools = before ? before->mcpTools : std::string_view();
    const std::string_view knowledges = before ? before->knowledges : std::string_view();
    try {
        // The cause travels separately from the general message, and the import shows it in place
        // of that message.
        mcpServers.IsMCPToolValid(card.projectId,
                                  Added(ParseMCPSelection(card.mcpTools).tools, ParseMCPSelection(tools).tools));
    } catch (const base::Error& error) {
        throw base::Failure(base::codes::kInvalidParams, "invalid mcp tools", base::OnPages("agent_cards.choice_gone"),
                            error.what());
    }
    const std::vector<std::int64_t> wanted = Added(ParseInt64Array(card.knowledges), ParseInt64Array(knowledges));
    // Fewer found than wanted, such as 2 of 3, means that the project lacks one.
    if (!wanted.empty() && knowledge.GetKnowledges(card.projectId, wanted).size() != wanted.size())
        base::ThrowInvalid("invalid knowledges", base::OnPages("agent_cards.choice_gone"));
}

}  // namespace agents
