/*
 * Tells pictures apart by comparing a file's first bytes with fixed marks, and asks for more bytes
 * where a mark alone would be too weak.
 */
#include "base/files/image.h"

#include <utility>

namespace base {

using namespace std::string_view_literals;

std::string_view ImageType(std::string_view start) {
    // The sv suffix keeps zero bytes. Without it, "\0\0\1\0" would be an empty mark, with which
    // any file starts.
    for (const auto& [mark, type] : {std::pair("\x89PNG\r\n\x1A\n"sv, "image/png"sv),
                                     {"\xFF\xD8\xFF"sv, "image/jpeg"sv},
                                     {"GIF87a"sv, "image/gif"sv},
                                     {"GIF89a"sv, "image/gif"sv},
                                     {"\0\0\1\0"sv, "image/x-icon"sv},
                                     {"\0\0\2\0"sv, "image/x-icon"sv}})
        if (start.starts_with(mark)) return type;
    // The size is checked first, as substr throws when the text ends before byte 8.
    if (start.starts_with("RIFF")) return start.size() >= 14 && start.substr(8, 6) == "WEBPVP" ? "image/webp" : "";
    // These two letters may also begin a text, which has no zero bytes.
    return start.starts_with("BM") && start.size() >= 10 && start.substr(6, 4) == "\0\0\0\0"sv ? "image/bmp" : "";
}

}  // namespace base
