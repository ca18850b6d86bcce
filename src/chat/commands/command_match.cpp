/*
 * Decides which command a message starts. FindCommand splits off the first word, looks for a
 * built-in one and then goes through the commands by rank, with MatchesKeyword as the test.
 * TakerOf runs the same search on sample texts to see whether another workflow's command gets them
 * first.
 */
#include "chat/commands/command_match.h"

#include <algorithm>

#include "base/log/log.h"
#include "base/text/values.h"
#include "chat/commands/words.h"

namespace chat {

std::vector<ChatBotParameter> ParametersOf(const ChatBot& command) {
    if (command.parameters.empty()) return {};
    try {
        return json::To<std::vector<ChatBotParameter>>(json::Parse(command.parameters));
    } catch (const base::Error& error) {
        base::log::Error("the parameters of the command {} can't be read: {}", command.id, error.what());
        return {};
    }
}

bool IsBuiltInWord(std::string_view word) { return std::ranges::find(kBuiltInWords, word) != std::end(kBuiltInWords); }

bool MatchesKeyword(const ChatBot& command, std::string_view text) {
    if (command.keyword.empty() || text.empty()) return false;
    // Lets a keyword of several words fit, such as "green tea", which no first word can equal.
    if (command.keywordMatch == "fuzzy" && base::Trim(text) == command.keyword) return true;
    const std::vector<std::string_view> words = WordsOf(text);
    return !words.empty() && CommandWord(words.front()) == command.keyword;
}

Wish FindCommand(const std::vector<ChatBot>& commands, bool knows_built_ins, std::string_view text) {
    const std::vector<std::string_view> words = WordsOf(text);
    Wish wish;
    if (!words.empty()) {
        wish.word = CommandWord(words.front());
        // Works because the words are views into the text itself. In " /tea 2" the word begins at
        // 1 and has 4 bytes, so the argument is taken from 5 on.
        const auto rest = static_cast<std::size_t>(words.front().data() - text.data()) + words.front().size();
        wish.argument = base::Trim(text.substr(rest));
        wish.isBuiltIn = IsBuiltInWord(wish.word);
    }
    if (wish.isBuiltIn && knows_built_ins) return wish;
    // Being switched on outranks having a keyword: an enabled command for any text wins over a
    // disabled one whose keyword fits. Within a rank the first in the list wins.
    for (const bool enabled : {true, false})
        for (const bool takes_any : {false, true})
            for (const ChatBot& command : commands) {
                if (command.enabled != enabled || (command.keyword == kAnyText) != takes_any) continue;
                if (!takes_any && (command.msgType != "text" || !MatchesKeyword(command, text))) continue;
                // Points into the caller's list, which must outlive the wish and stay unchanged.
                wish.command = &command;
                return wish;
            }
    return wish;
}

const ChatBot* TakerOf(const std::vector<ChatBot>& commands, const ChatBot& command) {
    const bool takes_any = command.keyword == kAnyText;
    const ChatBot* taker = nullptr;
    // The command alone and with more behind it; for any text, one that names no command.
    for (const std::string& text : {takes_any ? "" : command.keyword, takes_any ? "" : command.keyword + " more"}) {
        // A fuzzy "green tea" doesn't fit "green tea more", so that sample says nothing about it.
        if (!takes_any && !MatchesKeyword(command, text)) continue;
        const ChatBot* const found = FindCommand(commands, false, text).command;
        // One sample that reaches the command's own workflow is enough to show that it can start.
        if (!found || found->workflowId == command.workflowId) return nullptr;
        taker = found;
    }
    return taker;
}

}  // namespace chat
