#pragma once

#include "storage/database.h"

namespace runs {

// Gives the runs that were left open before there was `open_run` their rows in it, and wakes those among them whose
// children have ended or are lost. Does nothing once that table is in use.
void AdoptOldRuns(storage::Database& database);

}  // namespace runs
