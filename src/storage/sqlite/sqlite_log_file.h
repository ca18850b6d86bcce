#pragma once

#include <sqlite3.h>

namespace storage {

// The name of the SQLite VFS with which a connection must be opened for GatheredCommit to have an effect.
const char* VfsWithGatheredLog();

class LogFile;

// While a connection commits, its log gets the pages in large pieces. SQLite itself calls the system twice for each
// page, which took a fifth of the writer's time.
class GatheredCommit {
public:
    explicit GatheredCommit(sqlite3* connection);
    ~GatheredCommit();
    GatheredCommit(const GatheredCommit&) = delete;

private:
    LogFile* log_;  // none without such a VFS
};

}  // namespace storage
