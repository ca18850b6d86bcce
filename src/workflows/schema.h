/*
 * Gives the tables that a database must prepare before it stores workflows.
 */
#pragma once

#include <vector>

#include "storage/record.h"

namespace workflows {

std::vector<storage::Table> Tables();

}  // namespace workflows
