#pragma once

#include "agents/cards/agent_node.h"

namespace agents {

struct AgentCard;
class AgentCards;
class WorkPlaces;

// The card with its parts and its own skills. Other cards that it may ask go by name only.
AgentDocument ExportAgent(AgentCards& cards, const WorkPlaces& places, const AgentCard& card);

}  // namespace agents
