/*
 * Gives tools the arguments of a call as text, whatever JSON type the model chose. Str, Strings
 * and ArgsJson all go through ToText, so a value reads the same by each way.
 */
#include "agents/loop/tool.h"

#include <fmt/format.h>

#include <cmath>

#include "base/json/sort_keys.h"

namespace agents {
namespace {

std::string ToText(const json::Value& value) {
    if (value.is_null()) return {};
    if (value.is_string()) return std::string(value.get_string());
    // Numbers never have an exponent, which a model would copy into commands.
    if (value.is_double()) {
        const double number = value.get_double();
        // Just below the largest 64-bit integer, about 9.223e18; beyond that the cast would be
        // undefined.
        constexpr double kWhole = 9.2e18;
        if (std::trunc(number) == number && std::abs(number) < kWhole)
            return std::to_string(static_cast<std::int64_t>(number));
        std::string text = fmt::format("{:.17f}", number);
        // Takes the fewest decimals that read back as the same number: 0.1 fails as "0" and
        // succeeds as "0.1". Whole numbers from 9.2e18 up succeed with none.
        for (int digits = 0; digits < 17; ++digits)
            if (std::string shorter = fmt::format("{:.{}f}", number, digits); std::stod(shorter) == number)
                return shorter;
        return text;
    }
    // Sorted keys give equal objects the same text, whatever order the model wrote them in.
    json::Value sorted = value;
    json::SortKeys(sorted);
    return json::Text(sorted, json::Escape::Html);
}

}  // namespace

std::string ToolCall::Str(std::string_view key) const {
    const json::Value* const value = args.if_contains(key);
    return value ? ToText(*value) : "";
}

std::vector<std::string> ToolCall::Strings(std::string_view key) const {
    std::vector<std::string> texts;
    const json::Value* const value = args.if_contains(key);
    if (!value) return texts;
    if (const json::Array* const list = value->if_array()) {
        // Elements aren't split, so a list can hold "my file.txt", which as a plain text would
        // become two pieces.
        for (const json::Value& item : *list)
            if (std::string text = ToText(item); !text.empty()) texts.push_back(std::move(text));
        return texts;
    }
    constexpr std::string_view kSeparators = " \t\r\n,;";
    const std::string text = ToText(*value);
    for (std::size_t begin = 0; (begin = text.find_first_not_of(kSeparators, begin)) != text.npos;) {
        const std::size_t end = std::min(text.find_first_of(kSeparators, begin), text.size());
        texts.push_back(text.substr(begin, end - begin));
        begin = end;
    }
    return texts;
}

// Without this check, a call with no arguments would give "{}".
std::string ToolCall::ArgsJson() const { return args.empty() ? "" : ToText(args); }

}  // namespace agents
