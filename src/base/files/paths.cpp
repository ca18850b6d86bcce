#include "base/files/paths.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "base/error.h"
#include "base/files/files.h"
#include "base/files/removal.h"

namespace base {
namespace {

namespace fs = std::filesystem;

constexpr int kAsFolder = O_RDONLY | O_DIRECTORY;
// Without O_NONBLOCK, opening a named pipe would block.
constexpr int kAsFile = O_RDONLY | O_NONBLOCK;

[[noreturn]] void RefuseName() { throw Error(codes::kIllegalParams); }

bool IsMissing(const File& file) { return !file.IsOpen() && (errno == ENOENT || errno == ENOTDIR); }

Time TimeOf(const struct stat& status) {
    return Time(std::chrono::milliseconds(status.st_mtim.tv_sec * 1000 + status.st_mtim.tv_nsec / 1'000'000));
}

// Whoever may read files of this mode may enter their folders.
mode_t FolderMode(mode_t mode) { return mode | ((mode & 0444) >> 2); }

// Where a link in the folder leads. Nothing for a name that is no link.
std::optional<fs::path> TargetOf(const File& folder, const fs::path& name) {
    std::string target(PATH_MAX, '\0');
    const ssize_t size = ::readlinkat(folder.Number(), name.c_str(), target.data(), target.size());
    if (size < 0) return std::nullopt;
    target.resize(static_cast<std::size_t>(size));
    return target;
}

}  // namespace

fs::path Segment(std::string_view name) {
    const auto is_forbidden = [](unsigned char c) { return c < ' ' || c == 0x7F || c == '/' || c == '\\'; };
    if (name.empty() || name == "." || name == ".." || std::ranges::any_of(name, is_forbidden)) RefuseName();
    return name;
}

Folder Folder::Inner(std::string_view name) const {
    Folder inner(Segment(name));
    inner.outer_ = std::make_shared<const Folder>(*this);
    return inner;
}

File Folder::Top() const {
    return outer_ ? outer_->OpenBeneath(top_, kAsFolder) : File(::open(top_.c_str(), kAsFolder | O_CLOEXEC));
}

File Folder::OpenBeneath(const fs::path& path, int flags) const {
    // System calls would cut the path off at the zero byte.
    if (path.native().find('\0') != std::string::npos) RefuseName();
    File top = Top();
    if (!top.IsOpen() || path.empty()) return top;
    const open_how how{.flags = static_cast<unsigned>(flags | O_CLOEXEC), .resolve = RESOLVE_BENEATH};
    File file(static_cast<int>(::syscall(SYS_openat2, top.Number(), path.c_str(), &how, sizeof how)));
    if (!file.IsOpen() && errno == EXDEV)
        throw Error(codes::kIllegalParams, path.string() + " leads out of its folder");
    return file;
}

std::optional<Folder::PlainFile> Folder::Open(const fs::path& path) const {
    File file = OpenBeneath(path, kAsFile);
    if (IsMissing(file)) return std::nullopt;
    struct stat status {};
    if (!file.IsOpen() || ::fstat(file.Number(), &status) != 0) FailOnFile("can't read", top_ / path, errno);
    if (!S_ISREG(status.st_mode)) throw Error(codes::kInternal, path.string() + " is no plain file");
    return PlainFile{std::move(file), static_cast<std::uint64_t>(status.st_size), TimeOf(status)};
}

// Scripts write into such folders, and a sparse file of any size costs them nothing.
std::optional<Folder::Content> Folder::Read(const fs::path& path, std::size_t max) const {
    const auto found = Open(path);
    if (!found) return std::nullopt;
    if (found->size > max)
        throw Error(codes::kInternal, path.string() + " is larger than " + std::to_string(max >> 20) + " MB");
    // No more than was checked: the file may be growing.
    auto bytes = found->file.ReadAt(0, found->size);
    if (!bytes) FailOnFile("can't read", top_ / path, errno);
    return Content{std::move(*bytes), found->changedAt};
}

std::optional<std::vector<Folder::Entry>> Folder::List(const fs::path& path) const {
    File folder = OpenBeneath(path, kAsFolder);
    if (IsMissing(folder)) return std::nullopt;
    const auto names = folder.IsOpen() ? NamesIn(folder) : std::nullopt;
    if (!names) FailOnFile("can't read", top_ / path, errno);
    std::vector<Entry> entries;
    for (const std::string& name : *names) {
        struct stat status {};
        // One that has vanished meanwhile is left out.
        if (::fstatat(folder.Number(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) continue;
        if (S_ISLNK(status.st_mode)) {
            try {
                const File target = OpenBeneath(path / name, O_PATH);
                if (target.IsOpen()) ::fstat(target.Number(), &status);
            } catch (const Error&) {
                // It leads out of the folder.
            }
        }
        entries.push_back({name, S_ISDIR(status.st_mode), status.st_size, TimeOf(status)});
    }
    std::ranges::sort(entries, {}, &Entry::name);
    return entries;
}

fs::path Folder::Locate(const fs::path& path) const {
    for (fs::path nearest = path;; nearest = nearest.parent_path()) {
        const File folder = OpenBeneath(nearest, kAsFolder);
        if (folder.IsOpen()) return fs::read_symlink("/proc/self/fd/" + std::to_string(folder.Number()));
        if (nearest.empty() || !IsMissing(folder)) FailOnFile("can't read", top_ / nearest, errno);
    }
}

// The folder, made with its parents where they are missing. Not open when that failed.
File Folder::MakeFolders(const fs::path& path, mode_t mode) const {
    if (outer_) outer_->MakeFolders(top_, mode);
    else MakeFolder(top_, 0700);
    fs::path way;
    File folder = Top();
    for (const fs::path& part : path) {
        // A failure shows when the folder is opened.
        folder.MakeFolder(Segment(part.native()), mode);
        folder = OpenBeneath(way /= part, kAsFolder);
    }
    return folder;
}

void Folder::Write(const fs::path& path, std::string_view content, mode_t mode, File::Durable durable) const {
    const File folder = MakeFolders(path.parent_path(), FolderMode(mode));
    if (!folder.IsOpen() ||
        !folder.Replace(Segment(path.filename().native()), content, mode, File::Access::Set, durable))
        FailOnFile("can't write", top_ / path, errno);
}

void Folder::Sync() const {
    const File top = Top();
    if (!top.IsOpen() || ::syncfs(top.Number()) != 0) FailOnFile("can't write", top_, errno);
}

void Folder::Update(const fs::path& path, std::string_view content, mode_t mode) const {
    constexpr int kMaxLinks = 40;  // as the system has it
    // Also refuses a link that leads out.
    if (!OpenBeneath(path, O_PATH).IsOpen() && errno == ELOOP) FailOnFile("can't write", top_ / path, errno);
    File folder = MakeFolders(path.parent_path(), FolderMode(mode));
    fs::path place = path;
    for (int links = 0; folder.IsOpen() && links < kMaxLinks; ++links) {
        const auto target = TargetOf(folder, Segment(place.filename().native()));
        if (!target) break;
        place = place.parent_path() / *target;
        folder = OpenBeneath(place.parent_path(), kAsFolder);
    }
    if (!folder.IsOpen() || !folder.Replace(Segment(place.filename().native()), content, mode, File::Access::Keep))
        FailOnFile("can't write", top_ / path, errno);
}

bool Folder::Create(const fs::path& path, std::string_view content, mode_t mode) const {
    const File folder = MakeFolders(path.parent_path(), FolderMode(mode));
    if (folder.IsOpen() && folder.Create(Segment(path.filename().native()), content, mode)) return true;
    if (folder.IsOpen() && errno == EEXIST) return false;
    FailOnFile("can't write", top_ / path, errno);
}

void Folder::Append(const fs::path& path, std::string_view content, mode_t mode) const {
    const File folder = MakeFolders(path.parent_path(), FolderMode(mode));
    if (!folder.IsOpen()) FailOnFile("can't write", top_ / path, errno);
    // Creates it; what is there already shows below.
    if (const File made(::openat(folder.Number(), Segment(path.filename().native()).c_str(),
                                 O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
        made.IsOpen() && !made.GiveToOwnerOf(folder))
        FailOnFile("can't write", top_ / path, errno);
    const File file = OpenBeneath(path, O_WRONLY | O_APPEND | O_NONBLOCK);
    struct stat status {};
    if (!file.IsOpen() || ::fstat(file.Number(), &status) != 0) FailOnFile("can't write", top_ / path, errno);
    if (!S_ISREG(status.st_mode)) throw Error(codes::kInternal, path.string() + " is no plain file");
    if (file.WriteAll(content) && ::fsync(file.Number()) == 0) return;
    const int reason = errno;
    // On a full disk, a part of the content may have been written.
    [[maybe_unused]] const int truncated = ::ftruncate(file.Number(), status.st_size);
    FailOnFile("can't write", top_ / path, reason);
}

void Folder::Move(const fs::path& from, const fs::path& to) const {
    const fs::path old_name = Segment(from.filename().native());
    const fs::path new_name = Segment(to.filename().native());
    const File source = OpenBeneath(from.parent_path(), kAsFolder);
    const File target = OpenBeneath(to.parent_path(), kAsFolder);
    if (!source.IsOpen() || !target.IsOpen() ||
        ::renameat(source.Number(), old_name.c_str(), target.Number(), new_name.c_str()) != 0)
        FailOnFile("can't write", top_ / to, errno);
}

void Folder::Make(const fs::path& path, mode_t mode) const {
    if (!MakeFolders(path, mode).IsOpen()) FailOnFile("can't make the folder", top_ / path, errno);
}

void Folder::Remove(const fs::path& path) const {
    const fs::path name = Segment(path.filename().native());
    const File folder = OpenBeneath(path.parent_path(), kAsFolder);
    if (IsMissing(folder)) return;
    if (!folder.IsOpen() || (::unlinkat(folder.Number(), name.c_str(), 0) != 0 && errno != ENOENT))
        FailOnFile("can't remove", top_ / path, errno);
}

void Folder::RemoveAll(const fs::path& path) const {
    const fs::path name = Segment(path.filename().native());
    const File folder = OpenBeneath(path.parent_path(), kAsFolder);
    if (IsMissing(folder)) return;
    if (!folder.IsOpen() || !RemoveTree(folder, name)) FailOnFile("can't remove", top_ / path, errno);
}

}  // namespace base
