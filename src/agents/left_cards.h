#pragma once

#include "storage/connection.h"

namespace agents {

// The cards of people who aren't in a project any more become its owner's, since workflows go on with them, and with
// the owner's rights. Those that everybody has anyway pass only where a workflow or another card needs them.
void PassOnCards(storage::Connection& connection);

}  // namespace agents
