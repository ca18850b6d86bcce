/*
 * Reads and replaces whole files and makes folders by plain paths, which may lead anywhere.
 * Replacing a file and making a folder both work through an open File of the parent folder, which
 * is given the bare name of the entry. Failures reach the caller through FailOnFile, except in
 * MakeFile, which leaves its reason in errno.
 */
#include "base/files/files.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <system_error>

namespace base {
namespace {

File OpenFolderOf(const std::filesystem::path& path) {
    // A bare name such as "file" has an empty parent, which open would refuse.
    const auto parent = path.has_parent_path() ? path.parent_path() : std::filesystem::path(".");
    return File(::open(parent.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

}  // namespace

std::filesystem::path ProgramFolder() { return std::filesystem::read_symlink("/proc/self/exe").parent_path(); }

std::optional<std::string> ReadFile(const std::filesystem::path& path) {
    const File file(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    // ENOTDIR counts as missing too: "a/b" can't be there while "a" is a plain file.
    if (!file.IsOpen() && (errno == ENOENT || errno == ENOTDIR)) return std::nullopt;
    auto content = file.ReadAll();
    if (!content) FailOnFile("can't read", path, errno);
    return content;
}

void WriteFileSafely(const std::filesystem::path& path, std::string_view content, mode_t mode) {
    const File folder = OpenFolderOf(path);
    if (!folder.IsOpen() || !folder.Replace(path.filename(), content, mode)) FailOnFile("can't write", path, errno);
}

File MakeFile(const std::filesystem::path& path, int flags) {
    File file(::open(path.c_str(), flags | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    // Opening the folder and giving the file away may overwrite errno, where callers look for the
    // reason.
    const int reason = errno;
    // Where root may not give it away, it can still use it.
    if (file.IsOpen()) file.GiveToOwnerOf(OpenFolderOf(path));
    errno = reason;
    return file;
}

void MakeFolder(const std::filesystem::path& path, mode_t mode) {
    constexpr mode_t kParents = 0777;
    // "logs/" has an empty last part, and its parent would be "logs".
    const auto folder = path.has_filename() ? path : path.parent_path();
    if (folder.empty() || std::filesystem::is_directory(folder)) return;
    const auto parent = folder.has_parent_path() ? folder.parent_path() : std::filesystem::path(".");
    // Each call drops one part, so this ends at a folder that is there, at the latest "/" or ".".
    MakeFolder(parent, kParents);
    const File opened = OpenFolderOf(folder);
    if (opened.IsOpen() && opened.MakeFolder(folder.filename(), mode)) return;
    // Somebody else may have made the folder meanwhile, which is as good. The check may overwrite
    // errno.
    const int reason = errno;
    std::error_code failed;
    if (!std::filesystem::is_directory(folder, failed)) FailOnFile("can't make the folder", folder, reason);
}

}  // namespace base
