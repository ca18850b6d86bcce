#pragma once

#include "agents/bundle.h"

namespace api {

class Routes;

// Agents as files, for another project or server.
class AgentExchangeApi {
public:
    explicit AgentExchangeApi(agents::Bundle& agents) : agents_(agents) {}

    // Before the routes that take any agent's uid.
    void Register(Routes& routes);

private:
    agents::Bundle& agents_;
};

}  // namespace api
