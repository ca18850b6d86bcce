#pragma once

namespace accounts {
class Credentials;
}

namespace api {

class Routes;

// The credentials of a project. Lists never show their parameters; who may write sees them one by one.
class CredentialApi {
public:
    explicit CredentialApi(accounts::Credentials& credentials) : credentials_(credentials) {}

    void Register(Routes& routes);

private:
    accounts::Credentials& credentials_;
};

}  // namespace api
