#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "agents/cards/agent_card.h"
#include "agents/cards/agent_node.h"
#include "agents/cards/exported_choices.h"

namespace agents {

class AgentCards;

struct AgentImportItem {
    std::string uid;
    std::string name;
    std::string error;
    json::Object text;  // the same for pages
    std::vector<std::string> warnings;
    std::vector<std::optional<json::Object>> warningTexts;  // the same for pages
    bool embedded = false;

    static constexpr std::string_view kJsonOptional[] = {"uid",      "error",        "text",
                                                         "warnings", "warningTexts", "embedded"};
};
BOOST_DESCRIBE_STRUCT(AgentImportItem, (), (uid, name, error, text, warnings, warningTexts, embedded))

struct AgentImportResult {
    std::vector<AgentImportItem> imported;
    std::vector<AgentImportItem> failed;
    std::int64_t total = 0;
};
BOOST_DESCRIBE_STRUCT(AgentImportResult, (), (imported, failed, total))

// Makes cards of the nodes of a document, one after the other. A node that fails stops no other one, and what has been
// made stays. Names lead to the person's cards in the project, and to those of the same document that came before.
class AgentImport {
public:
    // `by_person` as in CardTools.
    AgentImport(AgentCards& cards, Choices choices, std::string user, bool by_person);

    AgentImportResult Import(const std::vector<AgentNode>& nodes);

private:
    void ImportAgentNode(const AgentNode& node);
    // Returns the uid of a card that the parent is to name, or "".
    std::string ImportEmbeddedNode(const AgentNode& node, const AgentCard& parent, ImportWarnings& warnings);
    std::string ReuseName(const AgentNode& node, const AgentCard& parent, const std::string& uid,
                          ImportWarnings& warnings);
    AgentCard CreateImportedAgent(const AgentNode& node, const std::string& parent, ImportWarnings& warnings);
    AgentCard CardOf(const AgentNode& node, ImportWarnings& warnings) const;
    ImportWarnings Restore(const AgentCard& card, const AgentNode& node) const;

    AgentCards& cards_;
    const Choices choices_;
    const std::string user_;
    const bool by_person_;
    std::map<std::string, std::string> byName_;  // uids
    AgentImportResult result_;
};

}  // namespace agents
