#include "base/files/paths.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <algorithm>
#include <cerrno>

#include "base/error.h"
#include "base/files/files.h"

namespace base {
namespace {

namespace fs = std::filesystem;

constexpr int kAsFolder = O_RDONLY | O_DIRECTORY;

[[noreturn]] void RefuseName() { throw Error(codes::kIllegalParams); }

// Scripts write into such folders, and a sparse file of any size costs them nothing.
constexpr off_t kMaxFileSize = 32 << 20;

bool IsMissing(const File& file) { return !file.IsOpen() && (errno == ENOENT || errno == ENOTDIR); }

}  // namespace

fs::path Segment(std::string_view name) {
    const auto is_forbidden = [](unsigned char c) { return c < ' ' || c == 0x7F || c == '/' || c == '\\'; };
    if (name.empty() || name == "." || name == ".." || std::ranges::any_of(name, is_forbidden)) RefuseName();
    return name;
}

File Folder::Open(const fs::path& path, int flags) const {
    // System calls would cut the path off at the zero byte.
    if (path.native().find('\0') != std::string::npos) RefuseName();
    File top(::open(top_.c_str(), kAsFolder | O_CLOEXEC));
    if (!top.IsOpen() || path.empty()) return top;
    const open_how how{.flags = static_cast<unsigned>(flags | O_CLOEXEC), .resolve = RESOLVE_BENEATH};
    File file(static_cast<int>(::syscall(SYS_openat2, top.Number(), path.c_str(), &how, sizeof how)));
    if (!file.IsOpen() && errno == EXDEV)
        throw Error(codes::kIllegalParams, path.string() + " leads out of its folder");
    return file;
}

std::optional<Folder::Content> Folder::Read(const fs::path& path) const {
    // Without O_NONBLOCK, opening a named pipe would block.
    const File file = Open(path, O_RDONLY | O_NONBLOCK);
    if (IsMissing(file)) return std::nullopt;
    struct stat status {};
    if (!file.IsOpen() || ::fstat(file.Number(), &status) != 0) FailOnFile("can't read", top_ / path, errno);
    if (!S_ISREG(status.st_mode)) throw Error(codes::kInternal, path.string() + " is no plain file");
    if (status.st_size > kMaxFileSize) throw Error(codes::kInternal, path.string() + " is larger than 32 MB");
    // No more than was checked: the file may be growing.
    std::string bytes(static_cast<std::size_t>(status.st_size), '\0');
    const ssize_t count = ::read(file.Number(), bytes.data(), bytes.size());
    if (count < 0) FailOnFile("can't read", top_ / path, errno);
    bytes.resize(static_cast<std::size_t>(count));
    const std::chrono::milliseconds changed_at(status.st_mtim.tv_sec * 1000 + status.st_mtim.tv_nsec / 1'000'000);
    return Content{std::move(bytes), Time(changed_at)};
}

void Folder::Write(const fs::path& path, std::string_view content, mode_t mode) const {
    MakeFolder(top_, 0700);
    fs::path way;
    File folder = Open(way, kAsFolder);
    for (const fs::path& part : path.parent_path()) {
        // A failure shows when the folder is opened.
        ::mkdirat(folder.Number(), Segment(part.native()).c_str(), 0700);
        folder = Open(way /= part, kAsFolder);
    }
    if (!folder.IsOpen() || !folder.Replace(Segment(path.filename().native()), content, mode))
        FailOnFile("can't write", top_ / path, errno);
}

void Folder::Remove(const fs::path& path) const {
    const fs::path name = Segment(path.filename().native());
    const File folder = Open(path.parent_path(), kAsFolder);
    if (IsMissing(folder)) return;
    if (!folder.IsOpen() || (::unlinkat(folder.Number(), name.c_str(), 0) != 0 && errno != ENOENT))
        FailOnFile("can't remove", top_ / path, errno);
}

}  // namespace base
