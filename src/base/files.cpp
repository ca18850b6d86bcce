/*
 * Reads whole files, replaces them atomically and makes folders, all by path. Failures are thrown
 * as Error with the system's reason as cause, except that a missing file is an empty optional when
 * reading. Writing goes to a temporary file first, which is synced and then renamed over the
 * target, so readers see either the old or the new content.
 */
#include "base/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <cstring>
#include <system_error>

#include "base/error.h"

namespace base {
namespace {

[[noreturn]] void Fail(std::string_view what, const std::filesystem::path& path, int reason) {
    throw Error(codes::kInternal, std::string(what) + " " + path.string(), std::strerror(reason));
}

// Closes on every way out.
struct File {
    int number;
    ~File() {
        if (number >= 0) ::close(number);
    }
};

// One write may take only part of the content, so what was taken is cut off the front until
// nothing is left. On false, errno holds the reason.
bool WriteAll(int file, std::string_view content) {
    while (!content.empty()) {
        const ssize_t written = ::write(file, content.data(), content.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return false;
        content.remove_prefix(static_cast<std::size_t>(written));
    }
    return true;
}

}  // namespace

std::filesystem::path ProgramFolder() { return std::filesystem::read_symlink("/proc/self/exe").parent_path(); }

std::optional<std::string> ReadFile(const std::filesystem::path& path) {
    const File file{::open(path.c_str(), O_RDONLY | O_CLOEXEC)};
    if (file.number < 0 && (errno == ENOENT || errno == ENOTDIR)) return std::nullopt;
    struct stat status {};
    if (file.number < 0 || ::fstat(file.number, &status) != 0) Fail("can't read", path, errno);
    std::string content;
    // The extra byte matters for files that report size 0, as those in /proc do: a read into no
    // room returns 0 and would look like the end.
    std::size_t room = static_cast<std::size_t>(status.st_size) + 1;
    for (;;) {
        const std::size_t size = content.size();
        content.resize(size + room);
        const ssize_t count = ::read(file.number, content.data() + size, room);
        if (count < 0 && errno != EINTR) Fail("can't read", path, errno);
        // Cuts off the unused room. An interrupted read has a count of -1 and adds nothing, but
        // does not end the loop as 0 does.
        content.resize(size + static_cast<std::size_t>(std::max<ssize_t>(count, 0)));
        if (count == 0) return content;
        room = 4096;
    }
}

void WriteFileSafely(const std::filesystem::path& path, std::string_view content, mode_t mode) {
    // In the same folder, since a rename can't cross file systems. mkostemp puts a unique ending
    // in place of the X's.
    std::string beside = path.string() + ".XXXXXX";
    {
        const File file{::mkostemp(beside.data(), O_CLOEXEC)};
        if (file.number < 0) Fail("can't write", path, errno);
        // The content must be on disk before the rename, or a crash could leave the new name on an
        // incomplete file. fchmod sets the exact mode, untouched by the umask.
        if (!WriteAll(file.number, content) || ::fchmod(file.number, mode) != 0 || ::fsync(file.number) != 0) {
            // Kept because unlink may overwrite errno.
            const int reason = errno;
            ::unlink(beside.c_str());
            Fail("can't write", path, reason);
        }
    }
    if (::rename(beside.c_str(), path.c_str()) != 0) {
        const int reason = errno;
        ::unlink(beside.c_str());
        Fail("can't write", path, reason);
    }
    // The new name is durable only with its folder.
    const auto folder = path.has_parent_path() ? path.parent_path() : std::filesystem::path(".");
    const File opened{::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC)};
    if (opened.number < 0 || ::fsync(opened.number) != 0) Fail("can't save the folder", folder, errno);
}

void MakeFolder(const std::filesystem::path& path, mode_t mode) {
    // "logs/" has an empty last part, and its parent would be "logs".
    const auto folder = path.has_filename() ? path : path.parent_path();
    if (folder.empty() || std::filesystem::is_directory(folder)) return;
    std::error_code failed;
    // Missing parents get the default permissions; `mode` is for the last folder alone.
    if (folder.has_parent_path()) std::filesystem::create_directories(folder.parent_path(), failed);
    if (failed) Fail("can't make the folder", folder, failed.value());
    if (::mkdir(folder.c_str(), mode) == 0) return;
    const int reason = errno;
    // Another process may have made the folder since the check above, which is just as good. The
    // mkdir error was saved, as this check may change errno.
    if (!std::filesystem::is_directory(folder, failed)) Fail("can't make the folder", folder, reason);
}

}  // namespace base
