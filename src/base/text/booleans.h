#pragma once

#include <optional>
#include <string_view>

namespace base {

// What a word such as "1", "t" or "true" says; nothing for one that says neither yes nor no.
constexpr std::optional<bool> ReadBoolean(std::string_view word) {
    for (const std::string_view yes : {"1", "t", "T", "true", "TRUE", "True"})
        if (word == yes) return true;
    for (const std::string_view no : {"0", "f", "F", "false", "FALSE", "False"})
        if (word == no) return false;
    return std::nullopt;
}

}  // namespace base
