#pragma once

#include "agents/bundle.h"
#include "base/workers.h"

namespace api {

class Routes;

// People's sessions with agents, and the folders in which they keep them.
class AgentSessionApi {
public:
    explicit AgentSessionApi(agents::Bundle& agents) : agents_(agents) {}

    void Register(Routes& routes);

private:
    void RegisterMessages(Routes& routes);
    void RegisterFolders(Routes& routes);

    agents::Bundle& agents_;
    base::Workers readers_{"messages", 8};  // the agents' own end first, while people still ask
};

}  // namespace api
