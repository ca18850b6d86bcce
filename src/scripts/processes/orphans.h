#pragma once

#include <filesystem>
#include <string>
#include <string_view>

// What a killed server leaves behind. Its keeper, a process that only waits for that, ends it at once; should the
// keeper have been killed too, the next server does.
namespace scripts {

// In the environment of everything that a server starts.
inline constexpr std::string_view kServerVariable = "QUENRIFT_SERVER";

// Names this process for good, and tells whether the one of such a name has gone.
const std::string& ServerName();
bool HasGone(std::string_view server_name);

// The value of that variable for this server, which works in this folder.
std::string ServerMark(const std::filesystem::path& folder);

// Ends what servers that worked there and have gone have started.
void EndOrphans(const std::filesystem::path& folder);

// The keeper's work: returns when the server at the other end of the socket has gone, and all that it has started.
void Keep(int socket);

}  // namespace scripts
