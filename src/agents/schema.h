/*
 * Hands out the list of all tables that the agents' records need.
 */
#pragma once

#include <vector>

#include "storage/record.h"

namespace agents {

std::vector<storage::Table> Tables();

}  // namespace agents
