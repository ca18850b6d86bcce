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

// The parameters of a command as somebody has given them: /order -n 2 --name green tea. The first word names the
// command. Any text may stand before the first flag and behind the last one, but none between them. Without parameters,
// or behind another word, there are none. Throws Error for the sender to read.
json::Object GetParsedFlagFromCmdInput(std::string_view text, const ChatBot& command);

// Whether the sender needs to be told of the command's parameters: "/order -h" asks for them, and in
// "/order -v no -n 2" a word belongs to none.
bool NeedsHelp(std::string_view text, const ChatBot& command);

}  // namespace chat
