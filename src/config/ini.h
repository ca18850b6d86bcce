#pragma once

#include <string_view>

#include "base/text/values.h"

namespace config {

// Calls `visit(section, key, value)` for each "key = value" line. Only a line that begins with "#" or ";" is a comment,
// since passwords hold both. Surrounding blanks don't count; one pair of double quotes around a value is removed.
template <class Visit>
void ForEachIniLine(std::string_view text, Visit&& visit) {
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
    std::string_view section;
    while (!text.empty()) {
        const auto end = text.find('\n');
        const std::string_view line = base::Trim(text.substr(0, end));
        text.remove_prefix(end == std::string_view::npos ? text.size() : end + 1);
        if (line.empty() || line.front() == '#' || line.front() == ';') continue;
        if (line.front() == '[' && line.back() == ']') {
            section = base::Trim(line.substr(1, line.size() - 2));
            continue;
        }
        const auto equals = line.find('=');
        if (equals == std::string_view::npos) continue;
        std::string_view value = base::Trim(line.substr(equals + 1));
        if (value.size() >= 2 && value.front() == '"' && value.back() == '"') value = value.substr(1, value.size() - 2);
        visit(section, base::Trim(line.substr(0, equals)), value);
    }
}

}  // namespace config
