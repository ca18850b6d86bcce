#pragma once

#include <cstddef>
#include <string>
#include <string_view>

namespace base {

// Fast rather than small.
std::string Gzip(std::string_view bytes);
// Throws Error for damaged bytes, and for more than `max` unpacked ones.
std::string Gunzip(std::string_view bytes, std::size_t max);

}  // namespace base
