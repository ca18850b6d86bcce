#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "agents/sessions/agent_message.h"
#include "base/json/json.h"

// What browsers get to see of an agent's work. Whole workflows and the data of runs would fill the page: a fixed text
// or a short preview stands for them. Only the way out is changed, never what is stored.
namespace api {

// A row as it leaves, also without what is for the model alone.
void ShowMessage(agents::AgentMessage& message);
// The same for an event of a run that is going on.
void ShowEvent(std::string_view event, json::Object& payload);
// An answer with a mark in the place of each workflow or run that it quotes.
std::string ShownAnswer(std::string_view text);

}  // namespace api
