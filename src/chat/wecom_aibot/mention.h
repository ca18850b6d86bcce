#pragma once

#include <string>
#include <vector>

namespace chat {

struct ChatBot;

// What somebody says in a group behind the bot's mention, with which his text begins: "@Our Robot /order tea". Nothing
// tells where the name ends, so a command of the bot begins what he says, and else the first blank ends the name.
std::string WithoutMention(const std::string& text, const std::vector<ChatBot>& commands);

}  // namespace chat
