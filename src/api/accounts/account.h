#pragma once

#include <string>

namespace accounts {
class Users;
struct Accounts;
}  // namespace accounts
namespace config {
struct CmdFlag;
}

namespace api {

class Routes;
class Sessions;
struct Caller;

// Where people sign in with GitHub, only the two accounts of the operator may.
bool MayDeleteAccounts(const config::CmdFlag& settings, accounts::Users& users, const std::string& user);

// What administrators do with everybody's accounts.
class AccountApi {
public:
    AccountApi(const config::CmdFlag& settings, accounts::Accounts& accounts, Sessions& sessions)
        : settings_(settings), accounts_(accounts), sessions_(sessions) {}

    void Register(Routes& routes);

private:
    const config::CmdFlag& settings_;
    accounts::Accounts& accounts_;
    Sessions& sessions_;
};

}  // namespace api
