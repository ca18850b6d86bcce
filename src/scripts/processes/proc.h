#pragma once

#include <sys/resource.h>
#include <sys/types.h>

#include <cstdint>
#include <optional>
#include <vector>

// What the system tells about processes in /proc. Any of them may be gone at any moment.
namespace scripts {

struct Listed {
    pid_t process;
    ino_t entry;  // the inode in /proc: a later process with the same pid has another
};
std::vector<Listed> ListProcesses();

struct ProcessInfo {
    pid_t parent = 0;
    pid_t group = 0;
    std::uint64_t start = 0;  // together with the pid it identifies a process uniquely
    bool hasEnded = false;    // a zombie: ended, but not reaped yet
};
std::optional<ProcessInfo> InfoOf(pid_t process);

// How many locks it may hold on files; 0 stands for any number.
std::optional<rlimit> LimitOfLocks(pid_t process);

// Bytes in memory; 0 when the process has ended. The first is quick and counts shared pages in full; the second divides
// them among those who share them.
std::int64_t ResidentMemory(pid_t process);
std::int64_t ProportionalMemory(pid_t process);
// Bytes that new programs could take on this computer; 0 when it doesn't tell.
std::int64_t AvailableMemory();

}  // namespace scripts
