/*
 * Keeps one extended copy of the system's user list per user id, and rebuilds it when it is
 * missing or not newer than the original.
 */
#include "scripts/sandbox/passwd.h"

#include <fmt/format.h>

#include "base/files/files.h"

namespace scripts {
namespace {

namespace fs = std::filesystem;

constexpr const char* kSystemFile = "/etc/passwd";

}  // namespace

std::string PasswdWith(const fs::path& folder, std::uint32_t user, const fs::path& home) {
    const fs::path file = folder / std::to_string(user);
    std::error_code missing;
    const auto made = fs::last_write_time(file, missing);
    if (!missing && made > fs::last_write_time(kSystemFile, missing)) return file;
    std::string text = base::ReadFile(kSystemFile).value_or("");
    // Without a final newline the added entry would run into the last one and spoil both.
    if (!text.empty() && !text.ends_with('\n')) text += '\n';
    text += fmt::format("quenrift-{0}:x:{0}:{0}::{1}:/bin/sh\n", user, home.native());
    base::MakeFolder(folder, 0755);
    base::WriteFileSafely(file, text, 0644);
    return file;
}

}  // namespace scripts
