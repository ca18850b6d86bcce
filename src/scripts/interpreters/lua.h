#pragma once

#include "scripts/interpreters/job.h"

namespace scripts {

// Whether the code may touch more than its own values. Otherwise it gets only libraries that can't.
bool ReachesOutside(const Job& job);

// Lua 5.1 with a fresh state for each job. Use it only in a separate process.
Returned RunLua(const Job& job);

}  // namespace scripts
