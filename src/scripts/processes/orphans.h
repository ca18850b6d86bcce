#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// The processes that a killed server leaves behind. Its reaper, a process that only waits for the server to die, kills
// them at once; if the reaper was killed too, the next server does.
namespace scripts {

// In the environment of everything that a server starts.
inline constexpr std::string_view kServerVariable = "QUENRIFT_SERVER";

// A name for this process that is never reused, and a check whether the process of such a name has ended.
const std::string& ServerName();
bool HasGone(std::string_view server_name);

// The value of that variable for this server, which works in this folder; and whether the server of such a mark has
// ended.
std::string ServerMark(const std::filesystem::path& folder);
bool HasServerGone(std::string_view server_mark);

// Kills the processes that were started by dead servers of this folder.
void EndOrphans(const std::filesystem::path& folder);

// The reaper's work: returns when the server at the other end of the socket has ended, and all processes that it
// started.
void RunReaper(int socket);

}  // namespace scripts
