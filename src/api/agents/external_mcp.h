#pragma once

#include "agents/bundle.h"

namespace api {

class Routes;

// A project's external MCP servers, whose tools its agents may use.
class ExternalMcpApi {
public:
    explicit ExternalMcpApi(agents::Bundle& agents) : agents_(agents) {}

    void Register(Routes& routes);

private:
    agents::Bundle& agents_;
};

}  // namespace api
