#pragma once

#include <string_view>

namespace config {

// Calls `visit(section, key, value)` for each "key = value" line. Only a line that begins with "#" or ";" is a comment,
// since passwords hold both. Surrounding blanks don't count; one pair of double quotes around a value is removed.
template <class Visit>
void ForEachIniLine(std::string_view text, Visit&& visit) {
    constexpr std::string_view blanks = " \t\r";
    const auto trim = [&](std::string_view part) {
        const auto first = part.find_first_not_of(blanks);
        if (first == std::string_view::npos) return std::string_view();
        return part.substr(first, part.find_last_not_of(blanks) - first + 1);
    };
    if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);
    std::string_view section;
    while (!text.empty()) {
        const auto end = text.find('\n');
        const std::string_view line = trim(text.substr(0, end));
        text.remove_prefix(end == std::string_view::npos ? text.size() : end + 1);
        if (line.empty() || line.front() == '#' || line.front() == ';') continue;
        if (line.front() == '[' && line.back() == ']') {
            section = trim(line.substr(1, line.size() - 2));
            continue;
        }
        const auto equals = line.find('=');
        if (equals == std::string_view::npos) continue;
        std::string_view value = trim(line.substr(equals + 1));
        if (value.size() >= 2 && value.front() == '"' && value.back() == '"') value = value.substr(1, value.size() - 2);
        visit(section, trim(line.substr(0, equals)), value);
    }
}

}  // namespace config
