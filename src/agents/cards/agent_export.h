#pragma once

#include "agents/cards/agent_node.h"

namespace agents {

struct AgentCard;
class AgentCards;
struct Choices;

// The card with its parts and its own skills. Other cards that it may ask go by name only.
AgentDocument ExportAgent(AgentCards& cards, const Choices& choices, const AgentCard& card);

}  // namespace agents
