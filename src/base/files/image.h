#pragma once

#include <string_view>

namespace base {

// The media type of a picture that browsers show, by the file's first bytes; "" for anything else. SVG counts as text.
std::string_view ImageType(std::string_view start);
inline bool IsImageFile(std::string_view start) { return !ImageType(start).empty(); }

}  // namespace base
