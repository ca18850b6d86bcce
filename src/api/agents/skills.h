#pragma once

#include "agents/bundle.h"

namespace config {
struct CmdFlag;
}

namespace api {

class Routes;

// The skills that a project's agents can have: the built-in ones, the project's, and those of single agents.
class SkillApi {
public:
    SkillApi(const config::CmdFlag& settings, agents::Bundle& agents) : settings_(settings), agents_(agents) {}

    void Register(Routes& routes);

private:
    void RegisterChanges(Routes& routes);

    const config::CmdFlag& settings_;
    agents::Bundle& agents_;
};

}  // namespace api
