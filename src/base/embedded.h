#pragma once

#include <span>
#include <string_view>

namespace base {

// A file that was built into the program.
struct EmbeddedFile {
    std::string_view path;
    std::string_view bytes;
};

}  // namespace base
