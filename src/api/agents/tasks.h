/*
 * Ties the routes for agents' scheduled tasks to the agents bundle and the catalogues. The class
 * keeps only references to both, so they must outlive it, and the bundle, held without const, can
 * be changed through it.
 */
#pragma once

#include <string>

#include "agents/bundle.h"
#include "base/json/json.h"

namespace agents {
struct AgentScheduledTask;
}
namespace config {
class Catalogues;
}

namespace api {

class Routes;
struct Caller;

// What people let their agents do at certain times.
class ScheduledTaskApi {
public:
    ScheduledTaskApi(agents::Bundle& agents, const config::Catalogues& catalogues)
        : agents_(agents), catalogues_(catalogues) {}

    void Register(Routes& routes);

private:
    json::Object ViewOf(const Caller& caller, const agents::AgentScheduledTask& task,
                        const std::string& agent_name) const;
    json::Object ViewOf(const Caller& caller, const std::string& uid) const;

    agents::Bundle& agents_;
    const config::Catalogues& catalogues_;
};

}  // namespace api
