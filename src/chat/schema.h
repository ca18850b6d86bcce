/*
 * Declares the function that lists the chat's database tables.
 */
#pragma once

#include <vector>

#include "storage/record.h"

namespace chat {

std::vector<storage::Table> Tables();

}  // namespace chat
