#pragma once

#include "agents/bundle.h"

namespace accounts {
class Users;
}

namespace api {

class Routes;

// What the project's agents have done, and what it has cost. All members of the project see it.
class AgentTraceApi {
public:
    AgentTraceApi(agents::Bundle& agents, accounts::Users& users) : agents_(agents), users_(users) {}

    void Register(Routes& routes);

private:
    void RegisterLists(Routes& routes);

    agents::Bundle& agents_;
    accounts::Users& users_;
};

}  // namespace api
