#include "storage/sqlite/sqlite_left_log.h"

#include <fcntl.h>
#include <unistd.h>

#include <cerrno>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <optional>
#include <system_error>

#include "base/files/file.h"
#include "base/log/log.h"
#include "storage/database.h"
#include "storage/sqlite/sqlite_connection.h"

namespace storage {
namespace {

constexpr std::size_t kPiece = 1 << 20;

// Only pages that were written since the last flush reach the disk with the next one.
void WriteAgain(const std::string& path) {
    const auto require = [&](bool succeeded) {
        if (!succeeded) throw Unavailable(path + ": " + std::strerror(errno));
    };
    const base::File file(::open(path.c_str(), O_RDWR | O_CLOEXEC));
    require(file.IsOpen());
    for (off_t at = 0;;) {
        const std::optional<std::string> piece = file.ReadAt(static_cast<std::uint64_t>(at), kPiece);
        require(piece.has_value());
        if (piece->empty()) break;
        const ssize_t written = ::pwrite(file.Number(), piece->data(), piece->size(), at);
        require(written > 0);
        at += written;
    }
    require(::fdatasync(file.Number()) == 0);
}

std::uintmax_t SizeOf(const std::string& path) {
    std::error_code missing;
    const std::uintmax_t size = std::filesystem::file_size(path, missing);
    return missing ? 0 : size;
}

}  // namespace

void StoreLeftLog(const std::string& file) {
    const std::string log = file + "-wal";
    const std::uintmax_t size = SizeOf(log);
    if (size == 0 || SizeOf(file) == 0) return;  // without its file, a log means nothing to SQLite
    base::log::Info("Storing anew what the last process has left in {}: {} MB", log, (size >> 20) + 1);
    SqliteConnection connection(file, SqliteConnection::Use::Write);
    connection.Begin(SqliteConnection::Undo::All);  // so that nobody else writes
    // First the log itself. From then on it has all that the file may lack, whether the power fails while its pages
    // move, or somebody reads for so long that some can't move yet.
    WriteAgain(log);
    connection.ForgetWhatWasMoved();
    connection.Control("rollback");
    connection.EmptyLog();
}

}  // namespace storage
