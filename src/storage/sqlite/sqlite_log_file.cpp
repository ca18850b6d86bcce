#include "storage/sqlite/sqlite_log_file.h"

#include <algorithm>
#include <cstddef>
#include <memory>
#include <new>
#include <span>
#include <utility>

namespace storage {
namespace {

// Before each page in the log. It says which page that is and, for the last one of a transaction, how many pages the
// database has then: else that is zero.
constexpr std::size_t kPageHeader = 24;
constexpr std::size_t kPagesAt = 4;
// SQLite's own files take less than 128 KB in one call.
constexpr std::size_t kMaxGathered = 31 * (kPageHeader + 4096);

}  // namespace

class LogFile : public sqlite3_file {
public:
    // SQLite's own object for the file lies behind this one.
    sqlite3_file* Own() { return reinterpret_cast<sqlite3_file*>(this + 1); }

    void Gather() {
        if (!gathered_) gathered_ = std::make_unique<std::byte[]>(kMaxGathered);
        gathers_ = true;
    }

    // What a failed commit has left would overwrite what others write next.
    void Forget() {
        gathers_ = false;
        size_ = 0;
    }

    int Write(std::span<const std::byte> data, sqlite3_int64 offset) {
        const bool continues = size_ == 0 || offset == begin_ + static_cast<sqlite3_int64>(size_);
        if (!continues || size_ + data.size() > kMaxGathered)
            if (const int result = WriteGathered(); result != SQLITE_OK) return result;
        if (!gathers_ || data.size() > kMaxGathered) return WriteThrough(data, offset);

        if (size_ == 0) begin_ = offset;
        std::ranges::copy(data, gathered_.get() + size_);
        size_ += data.size();
        if (data.size() == kPageHeader) {
            const auto is_set = [](std::byte one) { return one != std::byte{0}; };
            is_last_ = std::ranges::any_of(data.subspan(kPagesAt, 4), is_set);
            return SQLITE_OK;
        }
        if (!std::exchange(is_last_, false)) return SQLITE_OK;
        // SQLite tells other connections of the transaction next, so all of it must be in the file.
        gathers_ = false;
        return WriteGathered();
    }

    int WriteGathered() {
        const std::size_t size = std::exchange(size_, 0);
        return size == 0 ? SQLITE_OK : WriteThrough({gathered_.get(), size}, begin_);
    }

private:
    int WriteThrough(std::span<const std::byte> data, sqlite3_int64 offset) {
        return Own()->pMethods->xWrite(Own(), data.data(), static_cast<int>(data.size()), offset);
    }

    bool gathers_ = false;
    std::unique_ptr<std::byte[]> gathered_;
    std::size_t size_ = 0;
    sqlite3_int64 begin_ = 0;
    bool is_last_ = false;  // the page that comes next ends the transaction
};

namespace {

LogFile& Of(sqlite3_file* file) { return *static_cast<LogFile*>(file); }

// These two call SQLite's own method for the file. For the second one the file has all that was written.
template <auto Method, class... Arguments>
int Pass(sqlite3_file* file, Arguments... arguments) {
    sqlite3_file* own = Of(file).Own();
    return (own->pMethods->*Method)(own, arguments...);
}

template <auto Method, class... Arguments>
int PassWhole(sqlite3_file* file, Arguments... arguments) {
    const int result = Of(file).WriteGathered();
    return result == SQLITE_OK ? Pass<Method>(file, arguments...) : result;
}

int Close(sqlite3_file* file) {
    LogFile& log = Of(file);
    const int result = log.Own()->pMethods->xClose(log.Own());
    log.~LogFile();
    return result;
}

int Write(sqlite3_file* file, const void* data, int size, sqlite3_int64 offset) {
    return Of(file).Write({static_cast<const std::byte*>(data), static_cast<std::size_t>(size)}, offset);
}

constexpr sqlite3_io_methods kMethods{
    .iVersion = 1,
    .xClose = Close,
    .xRead = PassWhole<&sqlite3_io_methods::xRead>,
    .xWrite = Write,
    .xTruncate = PassWhole<&sqlite3_io_methods::xTruncate>,
    .xSync = PassWhole<&sqlite3_io_methods::xSync>,
    .xFileSize = PassWhole<&sqlite3_io_methods::xFileSize>,
    .xLock = Pass<&sqlite3_io_methods::xLock>,
    .xUnlock = Pass<&sqlite3_io_methods::xUnlock>,
    .xCheckReservedLock = Pass<&sqlite3_io_methods::xCheckReservedLock>,
    .xFileControl = Pass<&sqlite3_io_methods::xFileControl>,
    .xSectorSize = Pass<&sqlite3_io_methods::xSectorSize>,
    .xDeviceCharacteristics = Pass<&sqlite3_io_methods::xDeviceCharacteristics>,
};

sqlite3_vfs* Usual() {
    static sqlite3_vfs* const usual = sqlite3_vfs_find(nullptr);
    return usual;
}

int Open(sqlite3_vfs* /*vfs*/, const char* name, sqlite3_file* file, int flags, int* opened) {
    if ((flags & SQLITE_OPEN_WAL) == 0) return Usual()->xOpen(Usual(), name, file, flags, opened);
    LogFile& log = *new (file) LogFile();
    const int result = Usual()->xOpen(Usual(), name, log.Own(), flags, opened);
    if (result == SQLITE_OK) log.pMethods = &kMethods;
    else log.~LogFile();
    return result;
}

}  // namespace

const char* VfsWithGatheredLog() {
    static sqlite3_vfs gathered = [] {
        sqlite3_vfs vfs = *Usual();
        vfs.pNext = nullptr;
        vfs.zName = "gathered-log";
        vfs.szOsFile += static_cast<int>(sizeof(LogFile));
        vfs.xOpen = Open;
        return vfs;
    }();
    static const int registered = sqlite3_vfs_register(&gathered, 0);
    return registered == SQLITE_OK ? gathered.zName : nullptr;
}

GatheredCommit::GatheredCommit(sqlite3* connection) : log_(nullptr) {
    sqlite3_file* file = nullptr;
    const int result =
        sqlite3_file_control(connection, nullptr, SQLITE_FCNTL_JOURNAL_POINTER, static_cast<void*>(&file));
    if (result != SQLITE_OK || !file || file->pMethods != &kMethods) return;
    log_ = &Of(file);
    log_->Gather();
}

GatheredCommit::~GatheredCommit() {
    if (log_) log_->Forget();
}

}  // namespace storage
