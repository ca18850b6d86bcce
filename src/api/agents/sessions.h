#pragma once

#include "agents/bundle.h"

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
};

}  // namespace api
