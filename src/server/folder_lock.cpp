#include "server/folder_lock.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>

#include "base/error.h"

namespace server {

FolderLock::FolderLock() : folder_(open(".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
    if (flock(folder_, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) return;
    close(folder_);
    throw base::Error(base::codes::kInternal,
                      "another server already runs in this folder: stop it first, or copy the program into a folder of "
                      "its own");
}

FolderLock::~FolderLock() { close(folder_); }

}  // namespace server
