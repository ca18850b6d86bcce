#pragma once

#include <string_view>
#include <vector>

#include "base/json/json.h"
#include "chat/commands/chat_bot.h"

namespace chat {

// The value of a parameter that is given as text. Throws Error: "parse error" or "value out of range".
json::Value ReadParameter(std::string_view type, std::string_view text);

// What a parameter is when nobody gives it.
json::Value DefaultOf(const ChatBotParameter& parameter);

// The parameters of a command as somebody has given them: /order -n 2 --name "green tea". The first word names the
// command, and what follows the last flag is ignored. Without parameters, or behind another word, there are none.
// Throws Error for the sender to read.
json::Object GetParsedFlagFromCmdInput(std::string_view text, const ChatBot& command);

// Whether the text asks for the command's parameters in place of giving them: "/order -h".
bool AsksForFlags(std::string_view text, const ChatBot& command);

}  // namespace chat
