#pragma once

#include <string>

#include "agents/bundle.h"

namespace api {

class Routes;
struct Caller;

// A project's external MCP servers, whose tools its agents may use.
class ExternalMcpApi {
public:
    explicit ExternalMcpApi(agents::Bundle& agents) : agents_(agents) {}

    void Register(Routes& routes);

private:
    void Save(const Caller& caller, const std::string& content);

    agents::Bundle& agents_;
};

}  // namespace api
