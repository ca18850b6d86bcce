#include "scripts/processes/orphans.h"

#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <charconv>
#include <fstream>
#include <set>
#include <string>

#include "scripts/processes/proc.h"
#include "scripts/processes/process_tracker.h"

namespace scripts {
namespace {

// "" when it doesn't run.
std::string NameOf(pid_t process) {
    const auto info = InfoOf(process);
    return info && !info->hasEnded ? fmt::format("{}-{}", process, info->start) : "";
}

// Containers and other servers have folders of the same name.
std::string HomeOf(const std::filesystem::path& folder) {
    struct stat status {};
    ::stat(folder.c_str(), &status);
    return fmt::format("{}-{}-", status.st_dev, status.st_ino);
}

// By what a script can't imitate: all of them have a filter of system calls, which they never lose. Where the server
// has one, too, as in many containers, its reaper isn't told from them.
bool IsReaper(pid_t process) {
    std::ifstream status(fmt::format("/proc/{}/status", process));
    for (std::string line; std::getline(status, line);)
        if (line.starts_with("Seccomp:")) return line.ends_with("\t0");
    return false;
}

}  // namespace

const std::string& ServerName() {
    static const std::string name = NameOf(::getpid());
    return name;
}

bool HasGone(std::string_view server_name) {
    pid_t process = 0;
    std::from_chars(server_name.data(), server_name.data() + server_name.size(), process);
    return NameOf(process) != server_name;
}

std::string ServerMark(const std::filesystem::path& folder) { return HomeOf(folder) + ServerName(); }

bool HasServerGone(std::string_view server_mark) {
    // Behind the two numbers of its folder.
    const std::size_t inode = server_mark.find('-') + 1;
    return HasGone(server_mark.substr(server_mark.find('-', inode) + 1));
}

void EndOrphans() {
    std::set<ProcessMark::Server> servers;
    std::set<ProcessMark::Server> reaped;
    for (const Listed& listed : ListProcesses()) {
        const auto mark = MarkOf(listed.process);
        if (!mark) continue;
        servers.insert(mark->server);
        if (mark->script == listed.process && IsReaper(listed.process)) reaped.insert(mark->server);
    }
    // A reaper that still works ends the others itself, and then waits for late containers.
    for (const ProcessMark::Server& server : servers)
        if (HasGone(server) && !reaped.contains(server)) ProcessTracker(server).EndAll();
}

void RunReaper(int socket) {
    char never = 0;
    while (::read(socket, &never, 1) < 0 && errno == EINTR) {
    }
    if (const auto mark = MarkOf(::getpid())) ProcessTracker(mark->server).EndAll();
}

}  // namespace scripts
