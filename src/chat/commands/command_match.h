#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "chat/commands/chat_bot.h"

namespace chat {

// What somebody wants of a bot.
struct Wish {
    std::string word;           // the first one of the message
    std::string argument = {};  // what follows it
    bool isBuiltIn = false;     // the word is one that every bot knows
    // The command that fits; null: none.
    const ChatBot* command = nullptr;

    // Such as a choice of Telegram's menu: it is no answer to a question.
    bool IsCommand() const { return word.starts_with('/') && (isBuiltIn || (command && command->keyword != kAnyText)); }
};

inline constexpr std::string_view kBuiltInWords[] = {"/help", "/start", "/list", "/man", "/skills", "/end_session"};

bool IsBuiltInWord(std::string_view word);

// Finds what a message asks for among a bot's commands. Words that every bot knows come first, if it answers them; then
// commands with a keyword, then the one for any text. One that is switched off fits only when no other does.
Wish FindCommand(const std::vector<ChatBot>& commands, bool knows_built_ins, std::string_view text);

// The command that takes every text meant for this one of them, which then never starts; null when some text starts it.
const ChatBot* TakerOf(const std::vector<ChatBot>& commands, const ChatBot& command);

// "exact": the first word is the keyword. "fuzzy": or the whole text is.
bool MatchesKeyword(const ChatBot& command, std::string_view text);

}  // namespace chat
