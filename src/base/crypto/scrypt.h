#pragma once

#include <string>
#include <string_view>

namespace base {

// 32 bytes derived by scrypt with N = 2^`log_cost`, r = 8 and p = 1, which takes 2^`log_cost` KB of memory. Throws
// Error when that is over 256 MB or can't be allocated.
std::string Scrypt(std::string_view password, std::string_view salt, int log_cost);

}  // namespace base
