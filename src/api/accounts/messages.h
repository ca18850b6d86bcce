#pragma once

namespace accounts {
class Messages;
}

namespace api {

class Routes;

// The notices behind a person's bell, of all projects.
class MessageApi {
public:
    explicit MessageApi(accounts::Messages& messages) : messages_(messages) {}

    void Register(Routes& routes);

private:
    accounts::Messages& messages_;
};

}  // namespace api
