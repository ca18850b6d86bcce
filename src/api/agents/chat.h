/*
 * Declares the handlers that check a chat question at once and leave the streamed answer to a
 * worker.
 */
#pragma once

#include "agents/bundle.h"

namespace accounts {
class Projects;
}
namespace ai {
struct Bundle;
}

namespace api {

class Reply;
class Routes;
struct AgentChatRequest;
struct Caller;

// People's conversations with agents, streamed as they happen.
class AgentChatApi {
public:
    AgentChatApi(agents::Bundle& agents, ai::Bundle& ai, accounts::Projects& projects)
        : agents_(agents), ai_(ai), projects_(projects) {}

    void Register(Routes& routes);

private:
    void Chat(const Caller& caller, const AgentChatRequest& question, std::string address, const Reply& reply);

    // Jobs use these through this object, so it and they must outlive every posted job.
    agents::Bundle& agents_;
    ai::Bundle& ai_;
    accounts::Projects& projects_;
};

}  // namespace api
