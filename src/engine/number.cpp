/*
 * Reads a whole text as a double or a 64-bit integer through std::from_chars, which neither skips
 * blanks nor depends on the locale; whatever it can't read in full gives nullopt.
 */
#include "engine/number.h"

#include <charconv>

namespace engine {
namespace {

template <class Number>
std::optional<Number> Parse(std::string_view text) {
    if (text.starts_with('+')) {
        text.remove_prefix(1);
        // from_chars takes a minus but no plus, so without this check "+-5" would read as -5.
        if (text.starts_with('-')) return std::nullopt;
    }
    Number number{};
    const auto read = std::from_chars(text.data(), text.data() + text.size(), number);
    // "12a" reads as 12 without an error, so the end must be compared too.
    if (read.ec != std::errc() || read.ptr != text.data() + text.size()) return std::nullopt;
    return number;
}

}  // namespace

std::optional<double> ToNumber(std::string_view text) {
    // The library also reads "inf" and "nan".
    const auto first = text.find_first_not_of("+-");
    if (first == std::string_view::npos || (text[first] != '.' && (text[first] < '0' || text[first] > '9')))
        return std::nullopt;
    return Parse<double>(text);
}

std::optional<std::int64_t> ToInteger(std::string_view text) { return Parse<std::int64_t>(text); }

}  // namespace engine
