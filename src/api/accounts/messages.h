#pragma once

namespace accounts {
class Messages;
class Projects;
}  // namespace accounts

namespace api {

class Routes;

// The notices behind a person's bell, of all projects.
class MessageApi {
public:
    MessageApi(accounts::Messages& messages, accounts::Projects& projects) : messages_(messages), projects_(projects) {}

    void Register(Routes& routes);

private:
    accounts::Messages& messages_;
    accounts::Projects& projects_;
};

}  // namespace api
