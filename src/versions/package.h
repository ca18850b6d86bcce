#pragma once

#include <filesystem>

namespace versions {

// Takes the program out of a package, a tar archive packed with gzip. Throws Error for an archive without one, and for
// one that reaches outside.
void UnpackProgram(const std::filesystem::path& package, const std::filesystem::path& program);

}  // namespace versions
