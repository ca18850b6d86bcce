#pragma once

#include <string>

#include "accounts/env_vars.h"
#include "base/json.h"
#include "runs/run.h"

namespace engine {

// What the expressions of one node instance may read. The run is locked while they do.
struct Scope {
    const runs::Run& run;
    const runs::Instance& instance;
    accounts::EnvVars& environment;
};

// The instance's parameters with every expression resolved, into fresh values: results are never scanned again.
json::Object ParseAppParameters(const Scope& scope);

// One text with every expression resolved.
std::string GetParsedParameters(const workflows::Template& text, const Scope& scope);

// Whether it shows the value of an environment variable, which may be a secret: such a text never goes into the log.
bool ReadsEnvironment(const workflows::Template& text);

}  // namespace engine
