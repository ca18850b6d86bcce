#pragma once

#include <stop_token>
#include <string>
#include <string_view>

#include "base/json/json.h"

namespace workspace {
class HostKeys;
}

namespace nodes::ssh {

// The parameters of a credential for another machine.
struct Account {
    std::string host;
    std::int64_t port = 0;
    std::string user;
    std::string password;    // with a private key: the one that opens it
    std::string privateKey;  // in OpenSSH's or PEM's form; "": the user signs in by password

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(Account, (), (host, port, user, password, privateKey))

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
Ended RunScript(const Account& account, const Script& script, workspace::HostKeys& host_keys,
                const std::stop_token& stop);

}  // namespace nodes::ssh
