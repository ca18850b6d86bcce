/*
 * Splits a message that begins with a slash and a word for compacting, in whatever case, into the
 * command and the text behind it.
 */
#include "agents/transcripts/slash_commands.h"

#include <algorithm>

#include "base/text/values.h"

namespace agents {
namespace {

constexpr std::string_view kSeparators = " \t\r\n";
constexpr std::string_view kCompactWords[] = {"compact", "compress", "压缩"};

}  // namespace

SplitMessage SplitReservedSlashCommand(std::string_view message) {
    const std::size_t begin = message.find_first_not_of(kSeparators);
    if (begin == message.npos || message[begin] != '/') return {SlashCommand::None, message};
    const std::size_t end = std::min(message.find_first_of(kSeparators, begin), message.size());
    const std::string word = base::Lower(message.substr(begin + 1, end - begin - 1));
    if (std::ranges::find(kCompactWords, word) == std::end(kCompactWords)) return {SlashCommand::None, message};
    // "/compact keep names" leaves "keep names"; with nothing behind the word, npos becomes the
    // message's size, and the rest is empty.
    const std::size_t rest = std::min(message.find_first_not_of(kSeparators, end), message.size());
    return {SlashCommand::Compact, message.substr(rest)};
}

}  // namespace agents
