#pragma once

#include <filesystem>
#include <stop_token>
#include <string>
#include <string_view>

#include "state/locks.h"

namespace workspace {

// The host keys of SSH servers, in a file such as OpenSSH's known_hosts. Whoever enters a server for the first time
// records its key, and from then on it must show the same one.
class HostKeys {
public:
    HostKeys(std::filesystem::path file, state::Locks& locks) : file_(std::move(file)), locks_(locks) {}

    const std::string& File() const { return file_.native(); }

    // Held while a new key is looked for once more and added, so that no server gets two.
    state::LockHandle Lock(const std::stop_token& stop) { return locks_.WaitForLock("ssh host keys", stop); }
    void Add(std::string_view line);

private:
    const std::filesystem::path file_;
    state::Locks& locks_;
};

}  // namespace workspace
