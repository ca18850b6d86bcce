#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

namespace engine {

// The whole text as a decimal number: sign, digits, fraction, exponent. Surrounding blanks make it invalid.
std::optional<double> ToNumber(std::string_view text);
// The same for a whole number of 64 bits: sign, digits.
std::optional<std::int64_t> ToInteger(std::string_view text);

}  // namespace engine
