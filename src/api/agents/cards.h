#pragma once

#include "agents/bundle.h"

namespace agents {
struct AgentCard;
}
namespace ai {
struct Bundle;
}

namespace api {

class Routes;
struct AgentRequest;
struct Caller;

// The cards that describe people's agents, and what a person needs to begin.
class AgentCardApi {
public:
    AgentCardApi(agents::Bundle& agents, ai::Bundle& ai) : agents_(agents), ai_(ai) {}

    void Register(Routes& routes);

private:
    void RegisterSettings(Routes& routes);
    void RegisterSetup(Routes& routes);

    // Puts what a person has sent into the card, after looking at it.
    void Fill(const Caller& caller, const AgentRequest& request, agents::AgentCard& card);

    agents::Bundle& agents_;
    ai::Bundle& ai_;
};

}  // namespace api
