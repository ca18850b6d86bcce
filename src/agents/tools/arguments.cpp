/*
 * Reads paths, whole numbers and durations out of tool arguments, and writes a one-member JSON
 * object for summaries. The functions share no state. They differ in what they do with bad input:
 * a path keeps bytes it can't decode, a number becomes 0, and a duration that isn't empty but has
 * no known form throws.
 */
#include "agents/tools/arguments.h"

#include <fmt/format.h>
#include <re2/re2.h>
#include <utf8proc.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "base/error.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace agents {

std::string NormalizeToolPath(std::string_view path) {
    std::string text;
    while (!path.empty()) {
        // At least one byte, so that the loop moves on even where no valid sequence begins. Such a
        // byte isn't a blank and is copied as it is.
        const std::size_t size = std::max<std::size_t>(base::SequenceLength(path), 1);
        utf8proc_int32_t character = 0;
        utf8proc_iterate(reinterpret_cast<const utf8proc_uint8_t*>(path.data()), static_cast<utf8proc_ssize_t>(size),
                         &character);
        if (utf8proc_category(character) == UTF8PROC_CATEGORY_ZS) text += ' ';
        else text += path.substr(0, size);
        path.remove_prefix(size);
    }
    const std::string_view trimmed = base::Trim(text);
    return std::string(trimmed.substr(trimmed.starts_with('@') ? 1 : 0));
}

std::int64_t IntArg(const ToolCall& call, std::string_view key) {
    const std::string argument = call.Str(key);
    std::string_view text = base::Trim(argument);
    const bool is_negative = text.starts_with('-');
    // std::from_chars takes a minus sign but no plus sign.
    if (text.starts_with('+')) text.remove_prefix(1);
    std::int64_t number = 0;
    const auto [end, failure] = std::from_chars(text.data(), text.data() + text.size(), number);
    // All of the text must be used up: "2.5" stops at the point and gives 0. A number that is out
    // of range does reach the end, so it passes here and is cut to the limit below.
    if (end != text.data() + text.size() || failure == std::errc::invalid_argument) return 0;
    using Limits = std::numeric_limits<std::int64_t>;
    if (failure == std::errc::result_out_of_range) return is_negative ? Limits::min() : Limits::max();
    return number;
}

std::chrono::seconds SecondsArg(const ToolCall& call, std::string_view key) {
    const std::string argument = base::Lower(base::Trim(call.Str(key)));
    if (argument.empty()) return {};
    // Only milliseconds, minutes and hours are captured. With seconds or no unit all three texts
    // stay empty, and the number counts as it is.
    static const RE2 kDuration(
        R"(([-+]?\d+(?:\.\d*)?)\s*(?:(ms)|s|secs?|seconds?|(m|mins?|minutes?)|(h|hrs?|hours?))?)");
    double number = 0;
    std::string thousandths;
    std::string minutes;
    std::string hours;
    if (!RE2::FullMatch(argument, kDuration, &number, &thousandths, &minutes, &hours))
        base::ThrowInvalid(fmt::format("{} must be a number of seconds, not \"{}\"", key, argument));
    if (!thousandths.empty()) number /= 1000;
    if (!minutes.empty()) number *= 60;
    if (!hours.empty()) number *= 3600;
    constexpr double kMax = 1e9;
    // Rounded up, so that 900ms becomes 1 and not 0, which TimeoutOf takes for no timeout given.
    // Negative numbers become 0, and the upper bound keeps the conversion to an integer in range.
    return std::chrono::seconds(static_cast<std::int64_t>(std::ceil(std::clamp(number, 0.0, kMax))));
}

std::string Summary(std::string_view key, std::string_view value) {
    return json::Text(json::Object{{key, value}}, json::Escape::Html);
}

}  // namespace agents
