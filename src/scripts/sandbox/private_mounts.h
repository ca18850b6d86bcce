#pragma once

#include <string>

#include "scripts/sandbox/landlock.h"

namespace scripts {

// What a process sees of the file system. All paths are whole; those that have vanished are left out.
struct View {
    Paths hidden;    // folders that are empty but for what is kept of them
    Paths fixed;     // nothing in them can be changed, modes and times included; "/": in all others
    Paths pinned;    // folders that can't be renamed
    Paths readable;  // kept, and fixed
    Paths writable;  // kept, and open to changes

    struct Pair {
        std::filesystem::path at;
        std::filesystem::path to;
    };
    std::vector<Pair> links;  // in hidden folders
    std::vector<Pair> files;  // `to` shows in the place of the file `at`
};

// A mount namespace that gives a process its own View. That holds only together with a Ruleset, which forbids
// unmounting and the detours through /proc.
class PrivateMounts {
public:
    explicit PrivateMounts(View view);

    // Whether this system lets the server make such a namespace; many containers don't.
    bool IsPossible() const;
    // Makes only system calls; on false, errno tells why.
    bool Enter() const;

private:
    static constexpr std::size_t kMaxKept = 256;  // such as one for each skill of an agent

    bool Unshare() const;

    const View view_;
    Paths made_;  // the kept folders, those of links, and those on the way to them
    const std::string user_map_;
    const std::string group_map_;
};

// The folders with their ancestors, outer ones first, without those directly in "/".
Paths WithAncestors(const Paths& folders);

}  // namespace scripts
