/*
 * Declares the list of tables with which a database is prepared.
 */
#pragma once

#include <vector>

#include "storage/record.h"

namespace accounts {

std::vector<storage::Table> Tables();

}  // namespace accounts
