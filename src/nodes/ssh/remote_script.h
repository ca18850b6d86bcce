#pragma once

#include <stop_token>
#include <string>
#include <string_view>

#include "accounts/credentials/records.h"

namespace workspace {
class HostKeys;
}

namespace nodes::ssh {

// How a script on another machine came to its end, and what it printed.
struct Ended {
    std::string failure;  // "": it has succeeded
    std::string output;
    std::string errors;
};

struct Script {
    std::string text;
    bool holdsValues = false;  // in the variables of a shell like sh
};

// Has the account's shell on another machine read a script from its standard input. Blocks until the shell has ended.
// Throws Error when the server doesn't let us in, shows another host key than before, or no longer answers, when the
// shell can't read the script's values, and when the run is stopped.
Ended RunScript(const accounts::Ssh& account, const Script& script, workspace::HostKeys& host_keys,
                const std::stop_token& stop);

}  // namespace nodes::ssh
