#pragma once

namespace ai {
class KnowledgeBases;
}
namespace workflows {
class McpServers;
}

namespace agents {

struct AgentCard;
class WorkPlaces;

// What a card may choose: only what its person and their project have.
struct CardTools {
    const WorkPlaces& places;
    ai::KnowledgeBases& knowledge;
    workflows::McpServers& mcpServers;

    // Throws Error. `by_person`: not a program or an agent asks. `before`: the card as it was. What that has chosen may
    // have been deleted or switched off since, and is no reason to refuse other changes.
    void Check(const AgentCard& card, bool by_person, const AgentCard* before = nullptr) const;
};

}  // namespace agents
