#pragma once

#include <string_view>

namespace base {

// Whether a file that begins with these bytes is a picture that browsers show. SVG counts as text.
bool IsImageFile(std::string_view start);

}  // namespace base
