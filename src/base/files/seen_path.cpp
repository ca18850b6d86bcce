/*
 * Walks a path name by name and swaps each for the name the folder really has, comparing names in
 * the form that AsSeen gives. ASCII names are taken as they stand, without a look at the disk;
 * others go through FindName, which lists a folder only when the exact name isn't there. From the
 * first name that isn't found, the rest is only composed.
 */
#include "base/files/seen_path.h"

#include <optional>
#include <vector>

#include "base/error.h"
#include "base/text/characters.h"

namespace base {
namespace {

std::string AsSeen(std::string_view name) { return Composed(ToUtf8(name)); }

// Nothing when the folder has no such name.
std::optional<std::string> FindName(const std::filesystem::path& folder, const std::string& name) {
    std::error_code missing;
    // symlink_status rather than status, so that a link that leads nowhere counts as there.
    if (std::filesystem::exists(std::filesystem::symlink_status(folder / name, missing))) return name;
    const std::string seen = AsSeen(name);
    std::vector<std::string> alike;
    std::filesystem::directory_iterator entry(folder, missing);
    for (; !missing && entry != std::filesystem::directory_iterator(); entry.increment(missing))
        if (AsSeen(entry->path().filename().native()) == seen) alike.push_back(entry->path().filename());
    // Nothing tells which of them is meant.
    if (alike.size() > 1) throw Error(codes::kInternal, "several names look like " + seen);
    return alike.empty() ? std::nullopt : std::optional(alike[0]);
}

}  // namespace

std::filesystem::path FindSeen(const std::filesystem::path& folder, const std::filesystem::path& path) {
    if (IsAscii(path.native())) return path;
    std::filesystem::path found;
    for (auto name = path.begin(); name != path.end(); ++name) {
        const auto seen = IsAscii(name->native()) ? name->native() : FindName(folder / found, *name);
        if (!seen) {
            // Nor is anything below it there to be found, and a path can have thousands of names.
            for (; name != path.end(); ++name) found /= Composed(name->native());
            break;
        }
        found /= *seen;
    }
    return found;
}

}  // namespace base
