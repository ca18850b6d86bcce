#pragma once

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

}  // namespace server
