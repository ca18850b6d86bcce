#pragma once

#include <string_view>

namespace api {

// Shown instead of a secret.
inline constexpr std::string_view kMask = "****";

}  // namespace api
