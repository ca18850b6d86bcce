#pragma once

#include <cstddef>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace api {

// Shown instead of a secret.
inline constexpr std::string_view kMask = "****";

// The value as JSON text for the log: secrets become "****", and what is longer than `limit` bytes is cut.
std::string MaskedText(const json::Value& value, std::size_t limit = 4096);

}  // namespace api
