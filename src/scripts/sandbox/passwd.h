#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

namespace scripts {

// A copy of /etc/passwd that also names this system user, for its programs to see in that place: ssh, for one, refuses
// a user without a name. It lies in `folder`, and follows the system's file.
std::string PasswdWith(const std::filesystem::path& folder, std::uint32_t user, const std::filesystem::path& home);

}  // namespace scripts
