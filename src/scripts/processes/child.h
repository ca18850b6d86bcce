#pragma once

#include <sys/types.h>

#include <cstdint>
#include <filesystem>
#include <initializer_list>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files/file.h"
#include "scripts/processes/process_tracker.h"
#include "scripts/sandbox/sandbox.h"

namespace scripts {

using Environment = std::map<std::string, std::string>;

struct Command {
    std::vector<std::string> arguments;             // the program first: its name, or its whole path
    Environment variables;                          // in addition to the default ones
    std::string folder;                             // where it starts; "": where the server works
    std::optional<std::uint32_t> user;              // whose rights it has, and whose group's; nothing: the server's
    std::string passwd;                             // a file that it sees as /etc/passwd; "": the system's
    Sandbox* sandbox = nullptr;                     // null only for the server's own code
    std::vector<std::filesystem::path> ownFolders;  // what the sandbox leaves open of the server's folder
    std::optional<ReadOnly> readOnly;               // nothing: it may also change what is closed to nobody

    Sandbox::User User() const;  // under whose rights it runs

    bool operator==(const Command&) const = default;
};

// Throws Error for a text that can't stand on a command line or in an environment.
void CheckArgument(std::string_view text);

// The whole path of a program on the search path; nothing when it isn't installed. For another user than the server's,
// only one that everybody may run counts.
std::optional<std::string> FindProgram(const std::string& name, Sandbox::User user = Sandbox::User::Server);

// A process in a session of its own. It inherits the files that it is given and no other of the server's. Ends with
// everything that it has started.
class Child {
public:
    // `files` become its descriptors 0, 1, 2 and so on; -1 stands for the null device. Throws Error when the program
    // can't be started.
    Child(const Command& command, Environment environment, std::initializer_list<int> files, ProcessTracker& tracker);
    ~Child() { End(); }
    Child(const Child&) = delete;

    pid_t Id() const { return id_; }
    // A descriptor that becomes readable when the process has ended.
    int Ending() const { return ending_.Number(); }
    bool HasEnded() const;

    // Kills what is left, and returns how the process itself has ended, as waitpid tells it.
    int End();

private:
    ProcessTracker& tracker_;
    pid_t id_ = -1;
    base::File ending_;
    int status_ = 0;
};

}  // namespace scripts
