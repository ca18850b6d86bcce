#pragma once

namespace storage {

// The name of a SQLite VFS that writes the pages of a transaction to the write-ahead log in large pieces. SQLite itself
// calls the system twice for each page, which took a fifth of the writer's time.
const char* VfsWithGatheredLog();

}  // namespace storage
