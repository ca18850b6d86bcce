#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/error.h"
#include "config/settings.h"

namespace server {

// The database or Redis can't be used, or the settings don't let this process share them.
class DatabaseFailure : public base::Error {
public:
    static constexpr int kExitCode = 2;
    using base::Error::Error;
};

// The running system: the assembly of all services, and HTTP in front of it, which ends first.
class Server {
public:
    // Opens the database, completes the secrets, prepares the schema and the first accounts, and takes the port.
    // `settings` get what only the start can know: the missing secrets, the port and the public address. Throws
    // DatabaseFailure when the database or Redis can't be used, as `Start` does.
    Server(config::CmdFlag& settings, const std::string& program_folder, const std::string& launch_folder);
    ~Server();

    // Starts the services and begins to answer requests.
    void Start();
    // Whether it ends only to go on as a newer version.
    bool WantsRestart() const;
    // Whether the built-in administrator still has the first password.
    bool HasInitialPassword();

private:
    struct Parts;
    std::unique_ptr<Parts> parts_;
};

}  // namespace server
