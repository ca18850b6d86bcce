#pragma once

#include "agents/cards/agent_card.h"

namespace api {

// A card as browsers get it, with its lists as lists. Its owner isn't shown.
json::Object ViewOf(const agents::AgentCard& card);

// What stands in a card's text, or `otherwise`.
json::Value ReadStored(const std::string& text, json::Value otherwise);

}  // namespace api
