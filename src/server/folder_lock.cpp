/*
 * Holds a lock on the working folder while a FolderLock lives, and gives other processes a hash by
 * which they can recognise a locked folder.
 */
#include "server/folder_lock.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/network/addresses.h"

namespace server {

FolderLock::FolderLock() : folder_(open(".", O_RDONLY | O_DIRECTORY | O_CLOEXEC)) {
    // Only a lock held elsewhere stops the start. After any other error the server goes on without
    // a lock.
    if (flock(folder_, LOCK_EX | LOCK_NB) == 0 || errno != EWOULDBLOCK) return;
    // Closed by hand, since the destructor doesn't run when the constructor throws.
    close(folder_);
    throw base::Error(base::codes::kInternal,
                      "another server already runs in this folder: stop it first, or copy the program into a folder of "
                      "its own");
}

FolderLock::~FolderLock() { close(folder_); }

std::string NameOfLockedFolder(const std::filesystem::path& folder) {
    const int file = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (file < 0) return "";
    struct stat status {};
    // A newly opened descriptor conflicts even with a lock of the same process, so the holder
    // finds its own folder locked too.
    const bool is_locked = fstat(file, &status) == 0 && flock(file, LOCK_SH | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    close(file);
    std::string boot;
    if (!is_locked || !(std::ifstream("/proc/sys/kernel/random/boot_id") >> boot)) return "";
    // Copies of a running virtual machine share the boot's id, but not the address.
    return base::Sha1(fmt::format("{} {} {} {}", boot, base::GetLocalIpV4(), status.st_dev, status.st_ino));
}

}  // namespace server
