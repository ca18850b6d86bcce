#pragma once

namespace accounts {
class Messages;
class Projects;
}  // namespace accounts

namespace api {

class AskingRuns;
class Routes;

// The notices behind a person's bell, of all projects.
class MessageApi {
public:
    MessageApi(accounts::Messages& messages, accounts::Projects& projects, const AskingRuns& runs)
        : messages_(messages), projects_(projects), runs_(runs) {}

    void Register(Routes& routes);

private:
    accounts::Messages& messages_;
    accounts::Projects& projects_;
    const AskingRuns& runs_;
};

}  // namespace api
