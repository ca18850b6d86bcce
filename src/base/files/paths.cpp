/*
 * Carries out file operations on paths from users, held within one top folder. Nearly all of them
 * open a folder or file through OpenBeneath, where the kernel itself refuses a path that leaves
 * the top, and then work on the open descriptor with a bare name checked by Segment. Writers first
 * go through MakeFolders, which adds missing parents. A Folder holds no open file, only its path
 * and perhaps an outer Folder, so each operation opens the top anew. Missing things give an empty
 * result or are passed over where that makes sense; other failures throw.
 */
#include "base/files/paths.h"

#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <limits>

#include "base/crypto/crypto.h"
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

// Reads errno, so it must come right after the opening. ENOTDIR is also what a plain file gives
// when it is opened as a folder.
bool IsMissing(const File& file) { return !file.IsOpen() && (errno == ENOENT || errno == ENOTDIR); }

Time TimeOf(const struct stat& status) {
    // Whole milliseconds, the rest cut off: 5 s and 1'999'999 ns become 5001.
    return Time(std::chrono::milliseconds(status.st_mtim.tv_sec * 1000 + status.st_mtim.tv_nsec / 1'000'000));
}

// Whoever may read files of this mode may enter their folders.
mode_t FolderMode(mode_t mode) { return mode | ((mode & 0444) >> 2); }

// Where a link in the folder leads. Nothing for a name that is no link.
std::optional<fs::path> TargetOf(const File& folder, const fs::path& name) {
    std::string target(PATH_MAX, '\0');
    const ssize_t size = ::readlinkat(folder.Number(), name.c_str(), target.data(), target.size());
    if (size < 0) return std::nullopt;
    // readlinkat adds no closing zero; only its result tells where the target ends.
    target.resize(static_cast<std::size_t>(size));
    return target;
}

// Those of the entries that come first by name, in order. Never holds many more, however many there are.
std::vector<std::string> FirstNames(const File& folder, std::size_t max, std::size_t& total) {
    std::vector<std::string> names;
    // Keeps the `max` smallest names, in no order yet. The early return also ensures that the
    // iterator below stays within the names.
    const auto drop_others = [&] {
        if (names.size() <= max) return;
        std::ranges::nth_element(names, names.begin() + static_cast<std::ptrdiff_t>(max));
        names.resize(max);
    };
    std::error_code failed;
    // Goes by the descriptor, so that the folder listed is the one that was opened, even if its
    // path now leads elsewhere.
    fs::directory_iterator entry("/proc/self/fd/" + std::to_string(folder.Number()), failed);
    for (; !failed && entry != fs::directory_iterator(); entry.increment(failed)) {
        names.push_back(entry->path().filename());
        ++total;
        // Waiting for twice the number keeps the sorting out rare: with a max of 2, it happens at
        // 6 names. Halving the size, rather than doubling `max`, can't overflow when List passes
        // the largest number there is.
        if (names.size() / 2 > max) drop_others();
    }
    // An error ends the loop just as the last entry does, and must not pass for a short list.
    if (failed) FailOnFile("can't read", folder.Path(), failed.value());
    drop_others();
    std::ranges::sort(names);
    return names;
}

}  // namespace

fs::path Segment(std::string_view name) {
    // As a signed char, the bytes of "ö" would be negative and count as control characters.
    const auto is_forbidden = [](unsigned char c) { return c < ' ' || c == 0x7F || c == '/' || c == '\\'; };
    if (name.empty() || name == "." || name == ".." || std::ranges::any_of(name, is_forbidden)) RefuseName();
    return name;
}

std::optional<fs::path> RestWithin(const fs::path& folder, const fs::path& path) {
    // The first part is compared as a whole, so "..c" lies within while "../c" doesn't. An
    // absolute and a relative path have nothing in common, which gives an empty rest.
    const fs::path rest = path.lexically_normal().lexically_relative(folder.lexically_normal());
    if (rest.empty() || *rest.begin() == "..") return std::nullopt;
    return rest == "." ? fs::path() : rest;
}

Folder Folder::Inner(std::string_view name) const {
    Folder inner(Segment(name));
    // A copy of this folder, so the inner one may outlive it.
    inner.outer_ = std::make_shared<const Folder>(*this);
    return inner;
}

File Folder::Top() const {
    // An inner folder is opened beneath its outer one, and so on up; a link in its place that
    // leads out throws there. Only the outermost path is opened without such a limit.
    return outer_ ? outer_->OpenBeneath(top_, kAsFolder) : File(::open(top_.c_str(), kAsFolder | O_CLOEXEC));
}

File Folder::OpenBeneath(const fs::path& path, int flags) const {
    // System calls would cut the path off at the zero byte.
    if (path.native().find('\0') != std::string::npos) RefuseName();
    File top = Top();
    // An empty path means the top itself, whatever the flags. Open("") thus gets a folder, and
    // refuses it as no plain file.
    if (!top.IsOpen() || path.empty()) return top;
    // The kernel checks each step while it walks the path, so no link can be swapped in between a
    // check and the opening. Fields not named here are zero, as openat2 demands of a mode without
    // O_CREAT.
    const open_how how{.flags = static_cast<unsigned>(flags | O_CLOEXEC), .resolve = RESOLVE_BENEATH};
    File file(static_cast<int>(::syscall(SYS_openat2, top.Number(), path.c_str(), &how, sizeof how)));
    // Leaving the folder is an error of the caller and throws at once; for other failures, callers
    // look at errno.
    if (!file.IsOpen() && errno == EXDEV)
        throw Error(codes::kIllegalParams, path.string() + " leads out of its folder");
    return file;
}

std::optional<Folder::PlainFile> Folder::Open(const fs::path& path) const {
    File file = OpenBeneath(path, kAsFile);
    if (IsMissing(file)) return std::nullopt;
    // Type and size are taken from the open file, not from its path, which might lead to another
    // one by now.
    struct stat status {};
    if (!file.IsOpen() || ::fstat(file.Number(), &status) != 0) FailOnFile("can't read", top_ / path, errno);
    if (!S_ISREG(status.st_mode)) throw Error(codes::kInternal, path.string() + " is no plain file");
    return PlainFile{std::move(file), static_cast<std::uint64_t>(status.st_size), TimeOf(status)};
}

// Scripts write into such folders, and a sparse file of any size costs them nothing.
std::optional<Folder::Content> Folder::Read(const fs::path& path, std::size_t max) const {
    const auto found = Open(path);
    if (!found) return std::nullopt;
    // Checked before anything is read, so that a huge file costs no memory.
    if (found->size > max)
        throw Error(codes::kInternal, path.string() + " is larger than " + std::to_string(max >> 20) + " MB");
    return Content{found->Read(), found->changedAt};
}

std::string Folder::PlainFile::Read() const {
    auto bytes = file.ReadAt(0, size);
    if (!bytes) FailOnFile("can't read", file.Path(), errno);
    return *std::move(bytes);
}

std::optional<std::vector<Folder::Entry>> Folder::List(const fs::path& path) const {
    auto listing = ListFirst(path, std::numeric_limits<std::size_t>::max());
    return listing ? std::optional(std::move(listing->first)) : std::nullopt;
}

std::optional<Folder::Listing> Folder::ListFirst(const fs::path& path, std::size_t max) const {
    const File folder = OpenBeneath(path, kAsFolder);
    if (IsMissing(folder)) return std::nullopt;
    if (!folder.IsOpen()) FailOnFile("can't read", top_ / path, errno);
    Listing listing;
    for (const std::string& name : FirstNames(folder, max, listing.total)) {
        // Describes a link itself at first. Where its target can be opened within the folder, the
        // target's status takes its place; a broken link or one that leads out keeps its own,
        // whose size is the length of its target's name.
        struct stat status {};
        // One that has vanished meanwhile is left out.
        if (::fstatat(folder.Number(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) continue;
        // Must be noted before the status is overwritten.
        const bool is_link = S_ISLNK(status.st_mode);
        if (is_link) {
            try {
                // O_PATH needs no right to read the target, and doesn't set off a pipe or a
                // device.
                const File target = OpenBeneath(path / name, O_PATH);
                if (target.IsOpen()) ::fstat(target.Number(), &status);
            } catch (const Error&) {
                // It leads out of the folder.
            }
        }
        listing.first.push_back({name, S_ISDIR(status.st_mode), is_link, status.st_size, TimeOf(status)});
    }
    return listing;
}

std::optional<fs::path> Folder::Find(const fs::path& path) const {
    const File folder = OpenBeneath(path, kAsFolder);
    if (IsMissing(folder)) return std::nullopt;
    if (!folder.IsOpen()) FailOnFile("can't read", top_ / path, errno);
    return folder.Path();
}

fs::path Folder::Locate(const fs::path& path) const {
    // For "a/c/d" where only "a" is there, it tries "a/c/d", "a/c" and "a". The last try is "",
    // the top; when even that is missing, it throws.
    for (fs::path nearest = path;; nearest = nearest.parent_path()) {
        if (auto found = Find(nearest)) return *std::move(found);
        if (nearest.empty()) FailOnFile("can't read", top_, ENOENT);
    }
}

// The folder, made with its parents where they are missing. Not open when that failed.
File Folder::MakeFolders(const fs::path& path, mode_t mode) const {
    // The outer folders come first, since this one is opened beneath them. The outermost is
    // private whatever the mode.
    if (outer_) outer_->MakeFolders(top_, mode);
    else MakeFolder(top_, 0700);
    fs::path way;
    File folder = Top();
    // One part at a time, each opened from the top again: a link on the way is followed, but one
    // that leads out throws before anything is made behind it.
    for (const fs::path& part : path) {
        // A failure shows when the folder is opened.
        folder.MakeFolder(Segment(part.native()), mode);
        folder = OpenBeneath(way /= part, kAsFolder);
    }
    return folder;
}

void Folder::Write(const fs::path& path, std::string_view content, mode_t mode, File::Durable durable) const {
    // A file of 0640 gets new folders of 0750: the read bits 0440, moved by two, are the enter
    // bits 0110.
    const File folder = MakeFolders(path.parent_path(), FolderMode(mode));
    if (!folder.IsOpen() ||
        !folder.Replace(Segment(path.filename().native()), content, mode, File::Access::Set, durable))
        FailOnFile("can't write", top_ / path, errno);
}

void Folder::Sync() const {
    const File top = Top();
    // syncfs writes out the whole file system of the folder, so a single call covers any number of
    // files.
    if (!top.IsOpen() || ::syncfs(top.Number()) != 0) FailOnFile("can't write", top_, errno);
}

void Folder::Update(const fs::path& path, std::string_view content, mode_t mode) const {
    constexpr int kMaxLinks = 40;  // as the system has it
    // Also refuses a link that leads out.
    if (!OpenBeneath(path, O_PATH).IsOpen() && errno == ELOOP) FailOnFile("can't write", top_ / path, errno);
    File folder = MakeFolders(path.parent_path(), FolderMode(mode));
    fs::path place = path;
    // Replacing a name would replace the link, so the links in the last part are followed by hand.
    // From "to_file", a target "a/to_file" and then "../inner/file" lead to "a/../inner/file",
    // whose folder is opened beneath the top like any other. Folders that only a link names aren't
    // made; the update then fails.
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
    // Only a taken name gives false; whatever else went wrong throws.
    if (folder.IsOpen() && errno == EEXIST) return false;
    FailOnFile("can't write", top_ / path, errno);
}

fs::path Folder::Add(const fs::path& path, mode_t mode, const std::function<void(const Sink& add)>& fill) const {
    constexpr std::size_t kPiece = 1 << 20;
    const fs::path name = Segment(path.filename().native());
    // In the same folder as the finished file, so that moving it is a mere renaming.
    const fs::path part = path.parent_path() / ("." + UUID() + ".part");
    Create(part, "", mode);
    std::string waiting;
    // Append waits for the disk each time. Collecting small pieces up to 1 MB keeps those waits
    // few.
    const auto write = [&] {
        Append(part, waiting, mode);
        waiting.clear();
    };
    try {
        fill([&](std::string_view piece) {
            waiting += piece;
            if (waiting.size() >= kPiece) write();
        });
        write();
        fs::path place = path;
        // Creating an empty file claims the name, so that two calls at once can't choose the same.
        // The number is added to the first name each time: "report (2).pdf" is followed by "report
        // (3).pdf".
        for (int number = 2; !Create(place, "", mode); ++number)
            place.replace_filename(name.stem().native() + " (" + std::to_string(number) + ")" +
                                   name.extension().native());
        // Replaces the empty file that holds the name.
        Move(part, place);
        return place;
    } catch (...) {
        // A failure to clean up must not hide the first one, which is thrown on below.
        try {
            Remove(part);
        } catch (const Error&) {
            // It lies beside the others, where people see it.
        }
        throw;
    }
}

void Folder::Append(const fs::path& path, std::string_view content, mode_t mode) const {
    const File folder = MakeFolders(path.parent_path(), FolderMode(mode));
    if (!folder.IsOpen()) FailOnFile("can't write", top_ / path, errno);
    // Creates it; what is there already shows below.
    if (const File made(::openat(folder.Number(), Segment(path.filename().native()).c_str(),
                                 O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode));
        made.IsOpen() && !made.GiveToOwnerOf(folder))
        FailOnFile("can't write", top_ / path, errno);
    // Opened by path once more, as O_EXCL above doesn't follow a link; here one is followed, but
    // only within the folder. O_NONBLOCK makes a pipe without a reader fail instead of block.
    const File file = OpenBeneath(path, O_WRONLY | O_APPEND | O_NONBLOCK);
    struct stat status {};
    if (!file.IsOpen() || ::fstat(file.Number(), &status) != 0) FailOnFile("can't write", top_ / path, errno);
    if (!S_ISREG(status.st_mode)) throw Error(codes::kInternal, path.string() + " is no plain file");
    if (file.WriteAll(content) && ::fsync(file.Number()) == 0) return;
    // Cutting the file back to the size it had before the writing may overwrite errno.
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
    // Works on names in two open folders. A link in either place is moved or replaced itself, not
    // followed.
    if (!source.IsOpen() || !target.IsOpen() ||
        ::renameat(source.Number(), old_name.c_str(), target.Number(), new_name.c_str()) != 0)
        FailOnFile("can't write", top_ / to, errno);
}

fs::path Folder::Make(const fs::path& path, mode_t mode) const {
    const File folder = MakeFolders(path, mode);
    if (!folder.IsOpen()) FailOnFile("can't make the folder", top_ / path, errno);
    return folder.Path();
}

void Folder::Touch(const fs::path& path) const {
    const File folder = OpenBeneath(path, kAsFolder);
    if (IsMissing(folder)) return;
    // Without times given, futimens sets both of the folder's times to now.
    if (!folder.IsOpen() || ::futimens(folder.Number(), nullptr) != 0) FailOnFile("can't write", top_ / path, errno);
}

void Folder::Remove(const fs::path& path) const {
    const fs::path name = Segment(path.filename().native());
    const File folder = OpenBeneath(path.parent_path(), kAsFolder);
    if (IsMissing(folder)) return;
    // Without flags, unlinkat removes files and links but refuses folders; those need RemoveAll.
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
