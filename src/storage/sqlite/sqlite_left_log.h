#pragma once

#include <string>

namespace storage {

// Stores on the disk what earlier processes have left in the write-ahead log of the SQLite file, and empties the log.
// To be called at the start, before anything of the file is read. Without it, what the server stores next could be
// lost: Linux keeps pages that a disk has refused in memory, where they look as if they were stored. Throws Unavailable
// when the disk refuses them again.
void StoreLeftLog(const std::string& file);

}  // namespace storage
