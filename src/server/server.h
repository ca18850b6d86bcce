#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "base/error.h"
#include "config/settings.h"

namespace server {

// The database can't be opened or its schema can't be prepared.
class DatabaseFailure : public base::Error {
public:
    using base::Error::Error;
};

// The running system: every service in the order in which it is built, and taken down in reverse.
class Server {
public:
    // Opens the database, completes the secrets, prepares the schema and the first accounts, and takes the port.
    // `settings` get what only the start can know: the missing secrets, the port and the public address.
    Server(config::CmdFlag& settings, const std::string& program_folder, const std::string& launch_folder);
    ~Server();

    // Begins to answer requests and starts the repeating jobs.
    void Start();
    // Whether the built-in administrator still has the first password.
    bool HasInitialPassword();

private:
    struct Parts;
    std::unique_ptr<Parts> parts_;
};

}  // namespace server
