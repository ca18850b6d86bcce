#pragma once

#include <string>
#include <vector>

#include "agents/cards/agent_card.h"
#include "storage/connection.h"

// Cards are composed in one level: a card may own others as its parts, and may name further ones that it can ask. A
// part has neither, and stays with its owner or becomes a card of its own. These checks belong to the transaction that
// writes a card. They throw Error with a text for people.
namespace agents {

// `current` is the card as it is stored, null for a new one.
void CheckParent(storage::Connection& connection, const AgentCard& card, const AgentCard* current);

// The list without blanks and repeats, as JSON. Each must be a card of the same person and project, and no part.
std::string CheckedSubAgents(storage::Connection& connection, const AgentCard& card);

}  // namespace agents
