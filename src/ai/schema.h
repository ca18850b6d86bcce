#pragma once

#include <vector>

#include "storage/record.h"

namespace ai {

std::vector<storage::Table> Tables();

}  // namespace ai
