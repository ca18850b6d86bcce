#pragma once

#include "engine/parameters/parameters.h"

namespace engine {

// Whether a node that repeats itself has reached its stop condition. Throws Error when the condition can't be read.
bool EvaluateStopCondition(const Scope& scope);

}  // namespace engine
