#pragma once

#include "accounts/data_owners.h"

namespace agents {

class AgentSessions;
class SessionRuns;
class WorkPlaces;

// What people have with agents: their conversations, tasks and folders end with the account, and their agents pass on.
// With a project goes all of that.
class DeletedUsers final : public accounts::DataOwner {
public:
    DeletedUsers(storage::Databases& databases, AgentSessions& sessions, SessionRuns& runs, const WorkPlaces& places)
        : databases_(databases), sessions_(sessions), runs_(runs), places_(places) {}

    void PassOn(storage::Connection& connection) override;
    void ForgetUser(const std::string& name) override;
    bool ForgetProject(const std::string& project, const std::stop_token& stop) override;

private:
    storage::Databases& databases_;
    AgentSessions& sessions_;
    SessionRuns& runs_;
    const WorkPlaces& places_;
};

}  // namespace agents
