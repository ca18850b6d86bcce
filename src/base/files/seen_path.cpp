#include "base/files/seen_path.h"

#include <vector>

#include "base/error.h"
#include "base/text/characters.h"

namespace base {
namespace {

std::string AsSeen(std::string_view name) { return Composed(ToUtf8(name)); }

std::string FindName(const std::filesystem::path& folder, const std::string& name) {
    std::error_code missing;
    if (IsAscii(name) || std::filesystem::exists(std::filesystem::symlink_status(folder / name, missing))) return name;
    const std::string seen = AsSeen(name);
    std::vector<std::string> alike;
    std::filesystem::directory_iterator entry(folder, missing);
    for (; !missing && entry != std::filesystem::directory_iterator(); entry.increment(missing))
        if (AsSeen(entry->path().filename().native()) == seen) alike.push_back(entry->path().filename());
    if (alike.size() > 1) throw Error(codes::kInternal, "several names look like " + seen);
    return alike.empty() ? Composed(name) : alike[0];
}

}  // namespace

std::filesystem::path FindSeen(const std::filesystem::path& folder, const std::filesystem::path& path) {
    if (IsAscii(path.native())) return path;
    std::filesystem::path found;
    for (const std::filesystem::path& name : path) found /= FindName(folder / found, name);
    return found;
}

}  // namespace base
