#pragma once

#include "storage/database.h"

namespace agents {

class AgentSessions;

// Whoever gets the name of a deleted account later must not read its conversations, nor inherit its tasks. Its cards
// stay, for workflows that go on use them.
class DeletedUsers {
public:
    DeletedUsers(storage::Databases& databases, AgentSessions& sessions) : databases_(databases), sessions_(sessions) {}

    // Called when an account was deleted, and at each start.
    void Forget();

private:
    storage::Databases& databases_;
    AgentSessions& sessions_;
};

}  // namespace agents
