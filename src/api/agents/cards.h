#pragma once

#include <cstdint>

#include "agents/bundle.h"
#include "base/json/json.h"

namespace agents {
struct AgentCard;
}
namespace ai {
struct Bundle;
}

namespace workflows {
class Workflows;
}

namespace api {

class Routes;
struct AgentRequest;
struct Caller;

// The cards that describe people's agents, and what a person needs to begin.
class AgentCardApi {
public:
    AgentCardApi(agents::Bundle& agents, ai::Bundle& ai, workflows::Workflows& workflows)
        : agents_(agents), ai_(ai), workflows_(workflows) {}

    void Register(Routes& routes);

private:
    void RegisterSettings(Routes& routes);
    void RegisterSetup(Routes& routes);

    json::Array UsableIn(const Caller& caller, std::int64_t workflow);
    // Puts what a person has sent into the card, after looking at it.
    void Fill(const Caller& caller, const AgentRequest& request, agents::AgentCard& card);

    agents::Bundle& agents_;
    ai::Bundle& ai_;
    workflows::Workflows& workflows_;
};

}  // namespace api
