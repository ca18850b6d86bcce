#include "base/text/search.h"

#include <cstring>

namespace base {

std::size_t Find(std::string_view text, std::string_view wanted, std::size_t from) {
    if (from > text.size()) return text.npos;
    if (wanted.empty()) return from;
    const void* found = ::memmem(text.data() + from, text.size() - from, wanted.data(), wanted.size());
    return found ? static_cast<std::size_t>(static_cast<const char*>(found) - text.data()) : text.npos;
}

std::vector<std::size_t> FindAll(std::string_view text, std::string_view wanted) {
    // For each beginning of the wanted text: how long a shorter one it ends with.
    std::vector<std::size_t> shorter(wanted.size() + 1);
    const auto follow = [&](std::size_t length, char next) {
        while (length > 0 && (length == wanted.size() || wanted[length] != next)) length = shorter[length];
        return wanted[length] == next ? length + 1 : 0;
    };
    for (std::size_t at = 1; at < wanted.size(); ++at) shorter[at + 1] = follow(shorter[at], wanted[at]);

    std::vector<std::size_t> places;
    std::size_t length = 0;  // of the beginning that the text has up to here
    for (std::size_t at = 0; at < text.size(); ++at)
        if ((length = follow(length, text[at])) == wanted.size()) places.push_back(at + 1 - length);
    return places;
}

}  // namespace base
