#pragma once

#include <string>

#include "storage/database.h"

namespace agents {

// With all its steps.
void DeleteTrace(storage::Connection& connection, const std::string& uid);

// Only these.
void DeleteTraceSteps(storage::Connection& connection, const std::string& uid);

void DeleteTracesOfSession(storage::Databases& databases, const std::string& session);

}  // namespace agents
