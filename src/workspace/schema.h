/*
 * Offers the workspace's table layouts as one list for preparing a database.
 */
#pragma once

#include <vector>

#include "storage/record.h"

namespace workspace {

std::vector<storage::Table> Tables();

}  // namespace workspace
