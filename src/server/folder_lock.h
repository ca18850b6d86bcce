#pragma once

#include <filesystem>
#include <string>

namespace server {

// Two servers on one SQLite file would each start the same schedules. The lock ends with the process, however it ends.
class FolderLock {
public:
    FolderLock();  // throws base::Error when another server runs in the working folder
    ~FolderLock();
    FolderLock(const FolderLock&) = delete;

private:
    int folder_;
};

// The same for every process that holds the lock of this folder, until the machine restarts, and for no other one.
// Empty when the folder isn't locked, as on a file system without locks.
std::string NameOfLockedFolder(const std::filesystem::path& folder);

}  // namespace server
