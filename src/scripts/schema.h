/*
 * Declares the list of tables in which scripts keep records.
 */
#pragma once

#include <vector>

#include "storage/record.h"

namespace scripts {

std::vector<storage::Table> Tables();

}  // namespace scripts
