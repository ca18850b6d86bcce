#include "base/files/file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/crypto.h"
#include "base/error.h"

namespace base {

std::optional<std::string> File::ReadAll() const {
    struct stat status {};
    if (!IsOpen() || ::fstat(number_, &status) != 0) return std::nullopt;
    std::string content;
    std::size_t room = status.st_size > 0 ? static_cast<std::size_t>(status.st_size) + 1 : 4096;
    for (;;) {
        const std::size_t size = content.size();
        content.resize(size + room);
        const ssize_t count = ::read(number_, content.data() + size, room);
        if (count < 0 && errno != EINTR) return std::nullopt;
        content.resize(size + static_cast<std::size_t>(std::max<ssize_t>(count, 0)));
        if (count == 0) return content;
        room = 4096;
    }
}

bool File::WriteAll(std::string_view content) const {
    while (!content.empty()) {
        const ssize_t written = ::write(number_, content.data(), content.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return false;
        content.remove_prefix(static_cast<std::size_t>(written));
    }
    return true;
}

bool File::Replace(const std::string& name, std::string_view content, mode_t mode) const {
    const std::string beside = name + "." + GetRandomString(6);
    const File file(::openat(number_, beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!file.IsOpen()) return false;
    if (!file.WriteAll(content) || ::fchmod(file.Number(), mode) != 0 || ::fsync(file.Number()) != 0 ||
        ::renameat(number_, beside.c_str(), number_, name.c_str()) != 0) {
        const int reason = errno;
        ::unlinkat(number_, beside.c_str(), 0);
        errno = reason;
        return false;
    }
    // The rename is durable only after an fsync of the folder.
    return ::fsync(number_) == 0;
}

void FailOnFile(std::string_view what, const std::filesystem::path& path, int reason) {
    throw Error(codes::kInternal, std::string(what) + " " + path.string(), std::strerror(reason));
}

}  // namespace base
