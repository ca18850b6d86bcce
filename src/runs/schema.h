/*
 * Declares the function that returns the table definitions for runs.
 */
#pragma once

#include <vector>

#include "storage/record.h"

namespace runs {

std::vector<storage::Table> Tables();

}  // namespace runs
