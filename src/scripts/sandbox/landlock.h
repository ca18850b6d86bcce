#pragma once

#include <filesystem>
#include <vector>

#include "base/files/file.h"

namespace scripts {

using Paths = std::vector<std::filesystem::path>;

// Names a file without opening it. Not open when there is a link on the way.
base::File OpenWithoutLinks(const char* path);

// The version of Landlock in this kernel; 0 when it has none.
int LandlockVersion();

// What a process may do with files, by Landlock. Under any ruleset it also can't look into or trace a process outside,
// nor mount anything; from version 6 on it can't signal such a process or reach its abstract sockets.
class Ruleset {
public:
    enum class Access { List, Read, Write };

    // Allows nothing yet. Throws Error when the kernel refuses.
    Ruleset();

    // For the path and all below it. One that is missing is left out.
    void Allow(Access access, const std::filesystem::path& path);
    // All of that. Scripts may have put a link in the place of this folder, which isn't followed.
    void AllowOwn(const std::filesystem::path& folder);
    // Landlock can only allow, and what it allows for a folder holds for all below. So this allows each entry beside
    // the way to these paths, and nothing for the folders on that way: they can't be renamed or get new entries either.
    void AllowAllBut(Access access, const Paths& excepted);
    // Each entry of the folder as it is now, but for these files in it, also under the longer names that their next
    // versions have until they replace them.
    void AllowIn(Access access, const std::filesystem::path& folder, const Paths& excepted);

    // Restricts this process and its descendants irreversibly. Makes only system calls; on false, errno tells why.
    bool Enforce() const;

private:
    void Add(Access access, const std::filesystem::path& path, int open_flags);
    void Add(Access access, const base::File& file);

    base::File file_;
};

}  // namespace scripts
