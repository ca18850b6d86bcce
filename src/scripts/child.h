#pragma once

#include <sys/types.h>

#include <atomic>
#include <cstdint>
#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

#include "scripts/file.h"

namespace scripts {

struct Command {
    std::vector<std::string> arguments;  // the program first: its name, or its whole path
    std::string folder;                  // where it starts; "": where the server works
    std::optional<std::uint32_t> user;   // whose rights it has; nothing: the server's
};

// The whole path of a program on the search path; nothing when it isn't installed.
std::optional<std::string> FindProgram(const std::string& name);

// A process in a group of its own. It inherits the files that it is given and nothing else of the server's: no open
// file, and none of its secrets. Ends with everything that it has started.
class Child {
public:
    enum class Life {
        Long,       // until this object dies
        WithThread  // also ends when the calling thread does, and so with a killed server
    };

    // `files` become its descriptors 0, 1, 2 and so on; -1 stands for the null device. Throws Error when the program
    // can't be started.
    Child(const Command& command, const std::vector<std::string>& environment, std::initializer_list<int> files,
          Life life);
    ~Child() { End(); }
    Child(const Child&) = delete;

    const std::string& Mark() const { return mark_; }
    // A descriptor that becomes readable when the process has ended.
    int Ending() const { return ending_.Number(); }

    // Kills what is left, and returns how the process itself has ended, as waitpid tells it.
    int End();

private:
    const std::string mark_;
    pid_t id_ = -1;
    File ending_;
    int status_ = 0;
};

}  // namespace scripts
