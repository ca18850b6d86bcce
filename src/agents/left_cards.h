#pragma once

#include "storage/connection.h"

namespace agents {

// The cards of people who are gone become those of the ones to whom the projects belong, since workflows go on with
// them. Those that everybody has anyway pass only where a workflow or another card needs them.
void PassOnCards(storage::Connection& connection);

}  // namespace agents
