#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <string>
#include <string_view>
#include <vector>

// Every process that runs people's code carries a mark in its environment, which the processes that it starts inherit.
// So they are found wherever they have gone.
namespace scripts {

inline constexpr std::string_view kMarkVariable = "QUENRIFT_SCRIPT";
// Says which server has started it.
inline constexpr std::string_view kServerVariable = "QUENRIFT_SERVER";

struct Marked {
    pid_t process;
    std::string mark;
};
std::vector<Marked> FindMarked(std::string_view variable = kMarkVariable);

// Kills them all, also those that are started meanwhile.
void EndMarked(std::string_view mark);

// The mark of this server, which works in this folder.
std::string ServerMark(const std::filesystem::path& folder);
// Kills what servers that worked there have left behind when they were killed themselves.
void EndOrphans(const std::filesystem::path& folder);

// Bytes in memory; 0 when the process is gone. The first is quick and counts shared pages in full; the second divides
// them among those who share them.
std::int64_t ResidentMemory(pid_t process);
std::int64_t ProportionalMemory(pid_t process);

}  // namespace scripts
