#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// The processes that a killed server leaves behind. Its reaper, a process that only waits for the server to die, kills
// them at once; if the reaper was killed too, the next server does.
namespace scripts {

// In the environment of the reaper: the mark of its server.
inline constexpr std::string_view kServerVariable = "QUENRIFT_SERVER";

// A name for this process that is never reused, and a check whether the process of such a name has ended.
const std::string& ServerName();
bool HasGone(std::string_view server_name);

// What names this server, which works in this folder, to others that see the same containers; and whether the server of
// such a mark has ended.
std::string ServerMark(const std::filesystem::path& folder);
bool HasServerGone(std::string_view server_mark);

// Kills what the scripts of dead servers have left.
void EndOrphans();

// The reaper's work: returns when the server at the other end of the socket has ended, and all processes of its
// scripts.
void RunReaper(int socket);

}  // namespace scripts
