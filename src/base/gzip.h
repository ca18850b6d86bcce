#pragma once

#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>

namespace base {

// Fast rather than small.
std::string Gzip(std::string_view bytes);
// Throws Error for damaged bytes, and for more than `max` unpacked ones.
std::string Gunzip(std::string_view bytes, std::size_t max);
// The same from file to file, for bytes that don't fit into memory.
void GunzipFile(const std::filesystem::path& packed, const std::filesystem::path& unpacked, std::uint64_t max);

}  // namespace base
