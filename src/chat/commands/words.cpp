#include "chat/commands/words.h"

#include <algorithm>

namespace chat {

std::vector<std::string_view> WordsOf(std::string_view text) {
    constexpr std::string_view kBlanks = " \t\n\f\r";
    std::vector<std::string_view> words;
    for (std::size_t begin = text.find_first_not_of(kBlanks); begin != text.npos;) {
        const std::size_t end = std::min(text.find_first_of(kBlanks, begin), text.size());
        words.push_back(text.substr(begin, end - begin));
        begin = text.find_first_not_of(kBlanks, end);
    }
    return words;
}

std::string_view CommandWord(std::string_view word) {
    return word.starts_with('/') ? word.substr(0, word.find('@')) : word;
}

}  // namespace chat
