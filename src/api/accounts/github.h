#pragma once

#include <string_view>

namespace accounts {
class Users;
}
namespace config {
struct CmdFlag;
}
namespace http {
class Client;
}

namespace api {

class Reply;
class Routes;
class Sessions;
struct Caller;

// Signing in with a GitHub account. The first time makes an account here, named "gh_" and the GitHub name.
class GithubApi {
public:
    GithubApi(const config::CmdFlag& settings, http::Client& client, accounts::Users& users, Sessions& sessions)
        : settings_(settings), client_(client), users_(users), sessions_(sessions) {}

    void Register(Routes& routes);

private:
    void NeedSetting() const;
    void SignIn(const Caller& caller, std::string_view code, const Reply& reply);

    const config::CmdFlag& settings_;
    http::Client& client_;
    accounts::Users& users_;
    Sessions& sessions_;
};

}  // namespace api
