#pragma once

#include <string>
#include <string_view>

namespace api {

// Shown instead of a secret.
inline constexpr std::string_view kMask = "****";

// Replaces it by the mask. An empty one stays empty, so that readers see whether it is set.
inline void Mask(std::string& secret) {
    if (!secret.empty()) secret = kMask;
}

}  // namespace api
