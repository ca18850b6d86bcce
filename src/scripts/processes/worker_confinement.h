#pragma once

#include <span>

namespace scripts::worker {

// What a worker process needs besides its socket to the server and the system's libraries.
struct Needs {
    std::span<const char* const> files = {};  // with all below them, to read
    bool network = false;
    bool programs = false;  // starting those among its files
};

// Takes all else from this process and its descendants for good: files, the network, the start of programs, and the
// rights of root. Throws Error when the system refuses.
void Confine(const Needs& needs);

}  // namespace scripts::worker
