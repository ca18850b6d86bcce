#include "base/files/image.h"

namespace base {

using namespace std::string_view_literals;

bool IsImageFile(std::string_view start) {
    for (const std::string_view mark :
         {"\x89PNG\r\n\x1A\n"sv, "\xFF\xD8\xFF"sv, "GIF87a"sv, "GIF89a"sv, "\0\0\1\0"sv, "\0\0\2\0"sv})
        if (start.starts_with(mark)) return true;
    if (start.starts_with("RIFF")) return start.size() >= 14 && start.substr(8, 6) == "WEBPVP";
    // These two letters may also begin a text, which has no zero bytes.
    return start.starts_with("BM") && start.size() >= 10 && start.substr(6, 4) == "\0\0\0\0"sv;
}

}  // namespace base
