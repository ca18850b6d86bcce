#pragma once

#include <string>

#include "scripts/sandbox/landlock.h"

namespace scripts {

// Gives a process a mount namespace in which some folders are empty but for the folders that are kept. That holds only
// together with a Ruleset, which forbids unmounting and the detours through /proc.
class HidingMounts {
public:
    HidingMounts(Paths hidden, Paths kept);

    // Whether this system lets the server make such a namespace; many containers don't.
    bool IsPossible() const;
    // Makes only system calls; on false, errno tells why.
    bool Enter() const;

private:
    static constexpr std::size_t kMaxKept = 8;

    bool Unshare() const;

    const Paths hidden_;
    const Paths kept_;
    Paths pinned_;  // the folders on the way to the hidden ones: a mount point can't be renamed
    Paths made_;    // the kept folders and those on the way to them
    const std::string user_map_;
    const std::string group_map_;
};

}  // namespace scripts
