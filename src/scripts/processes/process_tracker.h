#pragma once

#include <sys/types.h>

#include <cstdint>
#include <map>
#include <mutex>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "scripts/processes/proc.h"

namespace scripts {

// Knows which processes belong to which script. A script carries a mark in its environment, and what it starts is found
// by its parent, by its session, or, when it has left both, by the mark that it has inherited. Each process is examined
// only once, so a scan costs little however many the computer has.
class ProcessTracker {
public:
    // `variable` holds the marks.
    explicit ProcessTracker(std::string_view variable) : variable_(variable) {}

    // Starts tracking processes with this mark.
    void Expect(const std::string& mark);
    // Registers the script's first process, whatever it does to its environment. It must not have been reaped yet.
    void Enter(pid_t process, const std::string& mark);

    std::map<std::string, std::vector<pid_t>> Look();

    // Kills them all, also those that are started meanwhile, and forgets the mark.
    void End(const std::string& mark);

private:
    struct Entry {
        ino_t entry = 0;
        std::uint64_t start = 0;
        std::string mark;        // "": belongs to no script
        std::uint64_t seen = 0;  // the last scan that saw it
    };
    using NewProcesses = std::map<pid_t, ProcessInfo>;

    std::string MarkOf(pid_t process, NewProcesses& newcomers);

    const std::string variable_;
    std::mutex mutex_;
    std::set<std::string> marks_;
    std::unordered_map<pid_t, Entry> entries_;
    std::uint64_t looks_ = 0;
};

}  // namespace scripts
