#include "base/text/encoding.h"

#include <iconv.h>

#include <cerrno>
#include <memory>

#include "base/text/utf8.h"

namespace base {

std::optional<std::string> Decode(std::string_view bytes, const std::string& encoding) {
    const iconv_t converter = iconv_open("UTF-8", encoding.c_str());
    if (converter == reinterpret_cast<iconv_t>(-1)) return std::nullopt;
    const std::unique_ptr<void, int (*)(iconv_t)> owner(converter, iconv_close);
    std::string text;
    char* next = const_cast<char*>(bytes.data());
    for (std::size_t left = bytes.size(); left > 0;) {
        char piece[4096];
        char* end = piece;
        std::size_t room = sizeof piece;
        const bool stumbles = iconv(converter, &next, &left, &end, &room) == std::size_t(-1) && errno != E2BIG;
        text.append(piece, end);
        if (!stumbles || left == 0) continue;
        text += kReplacement;
        ++next;
        --left;
    }
    return text;
}

}  // namespace base
