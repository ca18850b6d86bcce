/*
 * Appends log lines to one file and, before a block would push it past its byte limit, renames
 * that file after the current time and opens a new one. Append drives this: it reopens a file that
 * vanished, rotates, starts a clean-up when one is due, and then writes. The clean-up prunes and
 * compresses old files on a thread with its own copies of the path and the limits, so it shares
 * just the folder with the writer.
 */
#include "base/log/log_file.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zlib.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <cstring>
#include <exception>
#include <fstream>
#include <string>
#include <system_error>
#include <vector>

#include "base/error.h"
#include "base/files/files.h"
#include "base/log/log.h"
#include "base/time.h"

namespace base::log {
namespace {

namespace fs = std::filesystem;

// "prod.log" becomes "prod-20260302T090507.123Z.log": names that sort by age.
fs::path RotatedName(const fs::path& path) {
    const Time now = Now();
    const std::time_t whole = std::chrono::system_clock::to_time_t(now);
    std::tm parts{};
    gmtime_r(&whole, &parts);
    char text[32];
    std::strftime(text, sizeof text, "%Y%m%dT%H%M%S", &parts);
    return path.parent_path() / fmt::format("{}-{}.{:03}Z{}", path.stem().string(), text,
                                            now.time_since_epoch().count() % 1000, path.extension().string());
}

// Newest first: the compressed ones and those that still wait for it.
std::vector<fs::path> OldFiles(const fs::path& path) {
    // The "2" is the first digit of the year. This keeps the live "prod.log" out of the list.
    const std::string begin = path.stem().string() + "-2";
    const std::string end = "Z" + path.extension().string();
    std::vector<fs::path> found;
    std::error_code ignored;
    for (const auto& entry : fs::directory_iterator(path.parent_path(), ignored)) {
        const std::string name = entry.path().filename().string();
        if (name.starts_with(begin) && (name.ends_with(end) || name.ends_with(end + ".gz")))
            found.push_back(entry.path());
    }
    std::sort(found.rbegin(), found.rend());
    return found;
}

// The plain file is deleted only when the compressed one is complete; after a stop, the next clean-up starts again.
void Compress(const fs::path& plain, const std::stop_token& stop) {
    const std::string target = plain.string() + ".gz";
    const int file = ::open(target.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    // gzdopen takes the descriptor over, and gzclose closes it later; it must be closed by hand
    // just when gzdopen fails.
    const gzFile packed = file < 0 ? nullptr : gzdopen(file, "wb1");
    if (!packed) {
        if (file >= 0) ::close(file);
        return;
    }
    std::ifstream source(plain, std::ios::binary);
    std::vector<char> piece(256 << 10);
    bool whole = source.is_open();
    while (whole && source) {
        source.read(piece.data(), static_cast<std::streamsize>(piece.size()));
        const auto size = static_cast<unsigned>(source.gcount());
        whole = !source.bad() && !stop.stop_requested() &&
                (size == 0 || gzwrite(packed, piece.data(), size) == static_cast<int>(size));
    }
    // gzclose stands first because it must run after a failure, too. It also writes the last of
    // the data, so its result counts.
    whole = gzclose(packed) == Z_OK && whole;
    std::error_code ignored;
    // The compressed file takes over the time of the plain one, so that its age counts from the
    // last line written, not from the compression.
    if (whole) fs::last_write_time(target, fs::last_write_time(plain, ignored), ignored);
    fs::remove(whole ? plain : fs::path(target), ignored);
}

void Tidy(const fs::path& path, const FileLimits& limits, const std::stop_token& stop) {
    const auto oldest = fs::file_time_type::clock::now() - limits.age;
    std::size_t kept = 0;
    std::error_code ignored;
    for (const fs::path& old : OldFiles(path)) {
        if (kept == limits.oldFiles || fs::last_write_time(old, ignored) < oldest) {
            fs::remove(old, ignored);
            continue;
        }
        ++kept;
        if (old.extension() != ".gz") Compress(old, stop);
    }
}

}  // namespace

RotatingFile::RotatingFile(fs::path path, FileLimits limits) : path_(fs::absolute(path)), limits_(limits) {
    MakeFolder(path_.parent_path(), 0700);
    Open();
    if (!file_.IsOpen())
        throw base::Error(codes::kInternal, "can't write the log file " + path_.string(), std::strerror(errno));
}

void RotatingFile::Open() {
    constexpr int kFlags = O_WRONLY | O_APPEND;
    file_ = MakeFile(path_, kFlags);
    if (!file_.IsOpen()) file_ = File(::open(path_.c_str(), kFlags | O_CREAT | O_CLOEXEC, 0600));
    struct stat status {};
    // What an earlier run left in the file counts towards the limit.
    size_ = file_.IsOpen() && ::fstat(file_.Number(), &status) == 0 ? static_cast<std::uint64_t>(status.st_size) : 0;
    inode_ = status.st_ino;
}

// Somebody may have deleted the file or its folder, to make room on the disk.
void RotatingFile::OpenAgainIfGone() {
    struct stat status {};
    // Writes to a deleted file would succeed and be lost, so the path must still lead to the inode
    // that is open.
    if (!file_.IsOpen() || (::stat(path_.c_str(), &status) == 0 && status.st_ino == inode_)) return;
    ::mkdir(path_.parent_path().c_str(), 0700);
    Open();
}

void RotatingFile::Append(std::string_view lines) {
    OpenAgainIfGone();
    // With a limit of 100, 61 bytes in the file and 61 new ones make 122, so the file moves first.
    // An empty file takes a block of any size, as moving it aside would gain nothing.
    if (size_ > 0 && size_ + lines.size() > limits_.bytes) MoveAside();
    if (std::chrono::steady_clock::now() >= next_tidying_) TidyOldFiles();
    if (!file_.IsOpen()) Open();
    while (!lines.empty()) {
        const ssize_t written = ::write(file_.Number(), lines.data(), lines.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) {
            // The log can't report its own failure, so that goes to standard error.
            if (!failing_) std::fprintf(stderr, "can't write %s: %s\n", path_.c_str(), std::strerror(errno));
            // Reported once, until a whole block gets through again. The rest of this block is
            // dropped.
            failing_ = true;
            return;
        }
        size_ += static_cast<std::uint64_t>(written);
        lines.remove_prefix(static_cast<std::size_t>(written));
    }
    failing_ = false;
}

void RotatingFile::MoveAside() {
    // ENOENT means that the file is gone already, which leaves nothing to move. After other
    // errors, lines go on into the same file, and a later Append tries again.
    if (std::rename(path_.c_str(), RotatedName(path_).c_str()) != 0 && errno != ENOENT) return;
    Open();
    // A zero time makes the clean-up due at once: Append checks it right after this, and the moved
    // file gets compressed.
    next_tidying_ = {};
}

void RotatingFile::TidyOldFiles() {
    next_tidying_ = std::chrono::steady_clock::now() + std::chrono::hours(1);
    // Assigning to a jthread asks its old thread to stop and joins it, so Append waits here until
    // that one has ended.
    tidying_ = {};  // two clean-ups at once would corrupt each other's files
    tidying_ = std::jthread([path = path_, limits = limits_](const std::stop_token& stop) {
        try {
            Tidy(path, limits, stop);
        } catch (const std::exception& error) {
            Warning("old log files stay as they are: {}", error.what());
        }
    });
}

}  // namespace base::log
