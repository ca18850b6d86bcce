/*
 * Implements File on top of a descriptor, which may be a plain file or a folder whose entries are
 * changed relative to it. Replace and Create share WriteBeside: it fills a temporary file in the
 * folder, and their callbacks set the access, sync, and move it to its final name. Working
 * relative to the descriptor keeps all steps in one folder even if its path is renamed meanwhile.
 * Failures come back as false or an empty optional with errno set; only FailOnFile throws.
 */
#include "base/files/file.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/crypto/crypto.h"
#include "base/error.h"

namespace base {
namespace {

constexpr std::size_t kMaxNameBytes = 255;

// False when there is no such plain file. What may not be handed on, such as a foreign owner, is left out.
bool CopyAccess(int folder, const char* name, const File& to) {
    constexpr const char* kAccessList = "system.posix_acl_access";
    struct stat status {};
    if (::fstatat(folder, name, &status, AT_SYMLINK_NOFOLLOW) != 0 || !S_ISREG(status.st_mode)) return false;
    // First, since it clears some bits of the mode.
    [[maybe_unused]] const int owned = ::fchown(to.Number(), status.st_uid, status.st_gid);
    if (::fchmod(to.Number(), status.st_mode & 07777) != 0) return false;
    // The name may have changed hands since the check above: O_NOFOLLOW refuses a link, and
    // O_NONBLOCK keeps a pipe from blocking the open.
    const File from(::openat(folder, name, O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
    std::string list(4096, '\0');
    const ssize_t size = from.IsOpen() ? ::fgetxattr(from.Number(), kAccessList, list.data(), list.size()) : 0;
    // No readable list counts as success, since the mode is already copied. Only a list that was
    // read but can't be set makes the copy fail.
    return size <= 0 || ::fsetxattr(to.Number(), kAccessList, list.data(), static_cast<std::size_t>(size), 0) == 0;
}

}  // namespace

std::filesystem::path File::Path() const {
    std::error_code failed;
    // With the error code the call doesn't throw; a closed File or a failed lookup gives an empty
    // path.
    return std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(number_), failed);
}

std::optional<std::string> File::ReadAll() const {
    struct stat status {};
    if (!IsOpen() || ::fstat(number_, &status) != 0) return std::nullopt;
    std::string content;
    // Sizes the first read to hold the whole file. Some files, such as those in /proc, report 0
    // and start with 4096 bytes. Reading begins at the descriptor's current position.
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

std::optional<std::string> File::ReadAt(std::uint64_t offset, std::size_t size) const {
    struct stat status {};
    if (::fstat(number_, &status) != 0) return std::nullopt;
    // Whoever asks for as much as may be there gets no memory for what isn't.
    const auto end = static_cast<std::uint64_t>(status.st_size);
    // Of a file of 100 bytes, 50 bytes at offset 90 become 10. At offset 120 the inner minimum is
    // 100, so the result is 0 and the subtraction can't wrap around.
    std::string content(std::min<std::uint64_t>(size, end - std::min(offset, end)), '\0');
    std::size_t done = 0;
    while (done < content.size()) {
        const ssize_t count =
            ::pread(number_, content.data() + done, content.size() - done, static_cast<off_t>(offset + done));
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return std::nullopt;
        // The file has shrunk since fstat; the text is cut to what was read.
        if (count == 0) break;
        done += static_cast<std::size_t>(count);
    }
    content.resize(done);
    return content;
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

template <class Place>
bool File::WriteBeside(const std::string& name, std::string_view content, const Place& place) const {
    // 248 bytes of the name, a dot and 6 random characters make 255, so a name of full length
    // still gets a valid temporary one.
    const std::string beside = name.substr(0, kMaxNameBytes - 7) + "." + GetRandomString(6);
    // O_EXCL refuses a name that exists, even as a link. Mode 0600 keeps others out until `place`
    // sets the final access.
    const File file(::openat(number_, beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!file.IsOpen()) return false;
    // The owner is set before `place` runs, so an owner that CopyAccess copies from the old file
    // wins. On success `place` must have left nothing under the temporary name.
    if (!file.GiveToOwnerOf(*this) || !file.WriteAll(content) || !place(file, beside.c_str())) {
        // Callers read errno after a false, as for EEXIST from Create, so the cleanup must not
        // change it.
        const int reason = errno;
        ::unlinkat(number_, beside.c_str(), 0);
        errno = reason;
        return false;
    }
    return true;
}

// New names are durable only after an fsync of their folder.
bool File::SyncNames() const { return ::fsync(number_) == 0; }

bool File::Replace(const std::string& name, std::string_view content, mode_t mode, Access access,
                   Durable durable) const {
    const bool syncs = durable == Durable::Now;
    const bool is_written = WriteBeside(name, content, [&](const File& file, const char* beside) {
        const bool has_access =
            (access == Access::Keep && CopyAccess(number_, name.c_str(), file)) || ::fchmod(file.Number(), mode) == 0;
        // The data is synced before the rename, so the name can't outlive a crash without its
        // content. Without syncing, the swap is still atomic for running readers.
        return has_access && (!syncs || ::fsync(file.Number()) == 0) &&
               ::renameat(number_, beside, number_, name.c_str()) == 0;
    });
    return is_written && (!syncs || SyncNames());
}

bool File::Create(const std::string& name, std::string_view content, mode_t mode) const {
    const bool is_written = WriteBeside(name, content, [&](const File& file, const char* beside) {
        // A link never replaces what is there, unlike a rename.
        return ::fchmod(file.Number(), mode) == 0 && ::fsync(file.Number()) == 0 &&
               ::linkat(number_, beside, number_, name.c_str(), 0) == 0 && ::unlinkat(number_, beside, 0) == 0;
    });
    return is_written && SyncNames();
}

bool File::MakeFolder(const std::string& name, mode_t mode) const {
    if (::mkdirat(number_, name.c_str(), mode) != 0) return false;
    // Only root needs to hand the folder over; for others it already has the right owner.
    if (::geteuid() != 0) return true;
    // Its owner may already have put something else in its place.
    const File made(::openat(number_, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    return made.IsOpen() && made.GiveToOwnerOf(*this);
}

bool File::GiveToOwnerOf(const File& folder) const {
    if (::geteuid() != 0) return true;
    struct stat owner {};
    struct stat own {};
    if (::fstat(folder.Number(), &owner) != 0 || ::fstat(number_, &own) != 0) return false;
    // Skips the change when both ids already match, so file systems that refuse chown cause no
    // failure then.
    return (owner.st_uid == own.st_uid && owner.st_gid == own.st_gid) ||
           ::fchown(number_, owner.st_uid, owner.st_gid) == 0;
}

void FailOnFile(std::string_view what, const std::filesystem::path& path, int reason) {
    throw Error(codes::kInternal, std::string(what) + " " + path.string(), std::strerror(reason));
}

}  // namespace base
