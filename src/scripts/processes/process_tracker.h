#pragma once

#include <sys/types.h>

#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <vector>

#include "scripts/processes/process_mark.h"

namespace scripts {

// Finds all processes of a server's scripts, by their marks. Each mark is read only once, so a scan costs little
// however many processes the computer has.
class ProcessTracker {
public:
    explicit ProcessTracker(const ProcessMark::Server& server = ThisServer()) : server_(server) {}

    // Must be told of each script's first process: a scan may have seen it before it got its mark.
    void Enter(pid_t script);

    // The processes of each script, which is named by the first one. This process isn't among them.
    std::map<pid_t, std::vector<pid_t>> Look();

    // Kills all processes of a script, also those that are started meanwhile.
    void End(pid_t script) { EndAllOf(script); }
    // The same for all scripts of the server.
    void EndAll() { EndAllOf(std::nullopt); }

private:
    struct Entry {
        ino_t entry = 0;
        pid_t script = 0;        // 0: belongs to none
        std::uint64_t seen = 0;  // the last scan that saw it
    };

    // Visits the latest processes first.
    void Scan(const std::function<void(pid_t script, pid_t process)>& visit);
    void EndAllOf(std::optional<pid_t> script);

    const ProcessMark::Server server_;
    std::mutex mutex_;
    std::unordered_map<pid_t, Entry> entries_;
    std::uint64_t scans_ = 0;
};

}  // namespace scripts
