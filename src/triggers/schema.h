/*
 * Declares the function that lists the database tables of the triggers.
 */
#pragma once

#include <vector>

#include "storage/record.h"

namespace triggers {

std::vector<storage::Table> Tables();

}  // namespace triggers
