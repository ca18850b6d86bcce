/*
 * Checks a model's call against the parameters that a tool declares and words the refusal that the
 * model gets to read. RefusalOf takes the first fault that WhatIsWrong finds and adds the names of
 * the parameters, so that the model can correct its call. Values are judged by their text form, so
 * a number or a yes/no may also come as a string.
 */
#include "agents/loop/call_check.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>

#include "base/text/values.h"

namespace agents {
namespace {

// Some models write all that they leave out.
bool IsMissing(const json::Value* value) {
    // An empty string counts as well, so it doesn't satisfy a required parameter, and an unknown
    // one that is null or empty isn't refused.
    return !value || value->is_null() || (value->is_string() && value->get_string().empty());
}

bool IsNumber(std::string_view text) {
    // from_chars takes a minus sign but no plus.
    if (text.starts_with('+')) text.remove_prefix(1);
    double number = 0;
    const auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), number);
    // A number beyond the range of a double, such as 1e999, is still a number. Text left over, as
    // in "3 rows", makes it none.
    return failure != std::errc::invalid_argument && end == text.data() + text.size();
}

// Whether a tool can read the value, which may also stand in a text. Any value has a text, and what a text holds of a
// list or an object is for the tool to say.
bool Fits(const json::Value& value, std::string_view type, std::string_view text) {
    text = base::Trim(text);
    // A string of blanks gets here, since IsMissing doesn't trim, and passes for every type.
    if (text.empty()) return true;
    if (type == "number") return IsNumber(text);
    if (type == "boolean") return YesOrNo(text).has_value();
    // A string such as "a, b" will do, but a bare 7 or true won't.
    if (type == "object" || type == "array") return value.is_structured() || value.is_string();
    return true;
}

std::string ParametersOf(const Tool& tool) {
    std::string names;
    for (const Param& param : tool.params) names += (names.empty() ? "" : ", ") + param.name;
    return names.empty() ? "It has no parameters." : fmt::format("Its parameters: {}.", names);
}

std::string WhatIsWrong(const Tool& tool, const ToolCall& call) {
    // Must come first: arguments that couldn't be read may be absent from `args`, and the model
    // would hear of a missing parameter instead of its broken JSON.
    if (!call.unreadable.empty())
        return fmt::format("Error: the arguments of tool '{}' are not valid JSON: {}.", tool.name, call.unreadable);
    for (const Param& param : tool.params)
        if (param.required && IsMissing(call.args.if_contains(param.name)))
            return fmt::format("Error: tool '{}' is missing required parameter '{}'.", tool.name, param.name);
    for (const auto& [name, value] : call.args)
        if (!IsMissing(&value) &&
            std::ranges::find(tool.params, std::string_view(name), &Param::name) == tool.params.end())
            return fmt::format("Error: tool '{}' has no parameter '{}'.", tool.name, std::string_view(name));
    for (const Param& param : tool.params) {
        const json::Value* const value = call.args.if_contains(param.name);
        // The test for a missing value also guards the dereference, as `value` is null for an
        // argument that isn't there.
        if (!IsMissing(value) && !Fits(*value, param.type, call.Str(param.name)))
            return fmt::format("Error: parameter '{}' of tool '{}' must be of type {}.", param.name, tool.name,
                               param.type);
    }
    return {};
}

}  // namespace

std::optional<bool> YesOrNo(std::string_view text) {
    // " Yes " gives true and "OFF" false; the whole word has to match.
    const std::string word = base::Lower(base::Trim(text));
    for (const std::string_view yes : {"1", "on", "yes", "true"})
        if (word == yes) return true;
    for (const std::string_view no : {"0", "no", "off", "false"})
        if (word == no) return false;
    return std::nullopt;
}

std::string RefusalOf(const Tool& tool, const ToolCall& call) {
    const std::string wrong = WhatIsWrong(tool, call);
    return wrong.empty() ? wrong : fmt::format("{} {}", wrong, ParametersOf(tool));
}

}  // namespace agents
