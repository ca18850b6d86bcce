/*
 * Looks a bot's text up in the catalogue and fills its places from left to right; places without a
 * value stay, and surplus values are dropped.
 */
#include "chat/bots/chat_texts.h"

#include "accounts/languages.h"
#include "config/catalogues.h"

namespace chat {

std::string ChatTexts::Language() const { return languages_.GetLanguage("quenrift"); }

std::string ChatTexts::operator()(std::string_view key, std::initializer_list<std::string_view> values) const {
    std::string text(catalogues_.Text(Language(), key));
    std::size_t from = 0;
    for (const std::string_view value : values) {
        const std::size_t place = text.find("%s", from);
        if (place == text.npos) break;
        text.replace(place, 2, value);
        // Goes on behind the inserted value, so a "%s" within that value isn't filled.
        from = place + value.size();
    }
    return text;
}

}  // namespace chat
