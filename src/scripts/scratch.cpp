/*
 * Creates the files and folders that a script run needs under unguessable names, hands them to the
 * run's system user, and deletes them when the Scratch object ends. Each name also carries the
 * machine and the server that made it. After a crash, when no destructor ran, RemoveLeftovers
 * reads these marks back from the names to tell whose maker is gone. NewPath and the pattern there
 * must therefore change together.
 */
#include "scripts/scratch.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <re2/re2.h>
#include <sys/stat.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <fstream>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/files/file.h"
#include "base/files/paths.h"
#include "base/files/removal.h"
#include "base/not_begun.h"
#include "scripts/processes/orphans.h"

namespace scripts {
namespace {

namespace fs = std::filesystem;

// Names come from documents, and interpreters are particular about those of their files.
std::string SafeFileName(std::string name) {
    // A dot or slash becomes "_", so "a/b.c" gives "a_b_c". The cut leaves room for the marks that
    // NewPath appends.
    std::ranges::replace_if(
        name, [](unsigned char c) { return !std::isalnum(c) && c != '-' && c != '_' && c != '#'; }, '_');
    return name.substr(0, 150);
}

// Equal for servers that can see each other's process ids, also after a reboot; containers differ.
const std::string& MachineName() {
    // Worked out once per process. The user id is part of it, so servers of different system users
    // count as different machines.
    static const std::string name = [] {
        std::string id;
        std::ifstream("/etc/machine-id") >> id;
        utsname system{};
        ::uname(&system);
        std::error_code unknown;
        const fs::path pid_namespace = fs::read_symlink("/proc/self/ns/pid", unknown);
        return base::MD5(fmt::format("{} {} {} {}", id, system.nodename, pid_namespace.native(), ::getuid()))
            .substr(0, 8);
    }();
    return name;
}

// A file whose time can't be read counts as new and stays.
bool IsWeekOld(const fs::directory_entry& entry) {
    std::error_code gone;
    const auto written = entry.last_write_time(gone);
    return !gone && written < fs::file_time_type::clock::now() - std::chrono::weeks(1);
}

base::File OpenFolder(const fs::path& folder) {
    return base::File(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
}

// Call it right after the failed call: errno is saved first, since formatting could change it. An
// exhausted quota counts as a full disk.
[[noreturn]] void FailToWrite(const fs::path& path) {
    const int reason = errno;
    std::string message = fmt::format("can't write the script file {}: {}", path.native(), std::strerror(reason));
    if (reason == ENOSPC || reason == EDQUOT) throw base::NotBegun(std::move(message));
    base::ThrowInternal(std::move(message));
}

}  // namespace

Scratch::Scratch(fs::path folder, std::string name, std::optional<std::uint32_t> owner)
    : folder_(std::move(folder)), name_(SafeFileName(std::move(name))), owner_(owner) {}

Scratch::~Scratch() {
    if (made_.empty()) return;
    const base::File folder = OpenFolder(folder_);
    for (const fs::path& path : made_) base::RemoveTree(folder, path.filename());
}

// For "job" and ".py" the name looks like "job#m0a1b2c3d-12-34-", 16 hex digits and ".py". An
// extension needs a dot and lowercase letters, or none at all, else RemoveLeftovers passes the
// file by.
fs::path Scratch::NewPath(std::string_view extension) const {
    return folder_ / base::Segment(fmt::format("{}#m{}-{}-{}{}", name_, MachineName(), ServerName(), base::RandomHex(8),
                                               extension));
}

std::string Scratch::AddFile(std::string_view extension, std::string_view content) {
    return AddOpenFile(extension, content).path;
}

Scratch::OpenFile Scratch::AddOpenFile(std::string_view extension, std::string_view content) {
    const fs::path path = NewPath(extension);
    base::File file(::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    if (!file.IsOpen()) FailToWrite(path);
    // Noted before the steps that may still fail, so that the destructor deletes a half-written
    // file, too.
    made_.push_back(path);
    // The descriptor was opened before the change of owner, so the server can go on using it.
    if ((owner_ && ::fchown(file.Number(), *owner_, *owner_) != 0) || !file.WriteAll(content)) FailToWrite(path);
    return {path, std::move(file)};
}

std::string Scratch::AddFolder() {
    const fs::path path = NewPath("");
    if (::mkdir(path.c_str(), 0700) != 0) FailToWrite(path);
    made_.push_back(path);
    if (!owner_) return path;
    // The owner's other scripts could put a link in its place.
    const base::File folder(::open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    if (!folder.IsOpen() || ::fchown(folder.Number(), *owner_, *owner_) != 0) FailToWrite(path);
    return path;
}

void Scratch::RemoveLeftovers(const fs::path& folder, Folder kind) {
    static const RE2 name(R"(.*#(?:m([0-9a-f]{8})-)?(\d+-\d+)-[0-9a-f]{16}(?:\.[a-z]+)?)");
    const base::File opened = OpenFolder(folder);
    std::error_code gone;
    // Stepping with an error code ends the loop where a plain increment would throw.
    for (fs::directory_iterator entry(folder, gone), end; entry != end; entry.increment(gone)) {
        std::string machine;  // older files name none
        std::string server;
        if (!RE2::FullMatch(entry->path().filename().native(), name, &machine, &server)) continue;
        // In a shared folder, a file marked by another machine is judged by age alone, because its
        // process numbers mean nothing here.
        const bool is_local = kind == Folder::Own || machine.empty() || machine == MachineName();
        if (is_local ? HasGone(server) : IsWeekOld(*entry)) base::RemoveTree(opened, entry->path().filename());
    }
}

}  // namespace scripts
