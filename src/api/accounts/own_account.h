#pragma once

namespace accounts {
struct Accounts;
}
namespace config {
struct CmdFlag;
}

namespace api {

class Routes;
class Sessions;

// Signing in and out, and what people read and change about themselves.
class OwnAccountApi {
public:
    OwnAccountApi(const config::CmdFlag& settings, accounts::Accounts& accounts, Sessions& sessions)
        : settings_(settings), accounts_(accounts), sessions_(sessions) {}

    void Register(Routes& routes);

private:
    void RegisterSignIn(Routes& routes);

    const config::CmdFlag& settings_;
    accounts::Accounts& accounts_;
    Sessions& sessions_;
};

}  // namespace api
