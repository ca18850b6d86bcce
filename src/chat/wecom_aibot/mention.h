#pragma once

#include <string>
#include <vector>

namespace chat {

struct ChatBot;

// What somebody says in a group, where he mentions the bot: "@Our Robot /order tea". Nothing tells where the name ends,
// so a command of the bot begins what he says, wherever the mention stands. Else the first blank ends a name with which
// the text begins.
std::string WithoutMention(const std::string& text, const std::vector<ChatBot>& commands);

}  // namespace chat
