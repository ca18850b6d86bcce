/*
 * Cuts the mention off a group message by looking for a known command first and falling back on
 * the first blank.
 */
#include "chat/wecom_aibot/mention.h"

#include <string_view>

#include "chat/commands/command_match.h"

namespace chat {
namespace {

constexpr std::string_view kBlanks = " \t\n\f\r";
// Four to an em, which the platform writes behind a name.
constexpr std::string_view kNameEnd = "\u2005";

bool NamesCommand(const std::vector<ChatBot>& commands, std::string_view text) {
    const Wish wish = FindCommand(commands, true, text);
    return wish.isBuiltIn || (wish.command && wish.command->keyword != kAnyText);
}

}  // namespace

std::string WithoutMention(const std::string& text, const std::vector<ChatBot>& commands) {
    std::string plain = text;
    // Blanks of the same byte length keep offsets in plain valid for text.
    for (std::size_t at = 0; (at = plain.find(kNameEnd, at)) != plain.npos;)
        plain.replace(at, kNameEnd.size(), kNameEnd.size(), ' ');
    const std::size_t name_end = text.starts_with('@') ? plain.find_first_of(kBlanks) : 0;
    for (std::size_t at = 0; (at = plain.find('/', at)) != plain.npos; ++at) {
        // Inside the name a slash needs no blank before it: "@Robot/order tea" gives "/order tea".
        const bool begins_word = at == 0 || at < name_end || kBlanks.find(plain[at - 1]) != kBlanks.npos;
        if (begins_word && NamesCommand(commands, std::string_view(text).substr(at))) return text.substr(at);
    }
    if (name_end == 0 || name_end == plain.npos) return text;
    // Without a command for it, "@Our Robot /order tea" becomes "Robot /order tea".
    const std::size_t said = plain.find_first_not_of(kBlanks, name_end);
    return said == plain.npos ? "" : text.substr(said);
}

}  // namespace chat
