#include "storage/sqlite/sqlite_log_file.h"

#include <sqlite3.h>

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
constexpr std::size_t kPage = 4096;
// SQLite's own files take less than 128 KB in one call.
constexpr std::size_t kMaxGathered = 31 * (kPageHeader + kPage);

// Holds back what is appended until the last page of the transaction has come. SQLite tells other connections of a
// transaction only after that, so nobody misses a page in the file, and a failure still undoes all of it.
class LogFile : public sqlite3_file {
public:
    // SQLite's own object for the file lies behind this one.
    sqlite3_file* Own() { return reinterpret_cast<sqlite3_file*>(this + 1); }

    int Write(std::span<const std::byte> data, sqlite3_int64 offset) {
        if (offset == 0) end_ = 0;  // the log begins anew
        const bool is_appended = end_ == kUnknown || offset == end_;
        end_ = std::max(end_, offset + std::ssize(data));
        const bool fits = size_ + data.size() <= kMaxGathered;
        if (!is_appended || !fits)
            if (const int result = WriteGathered(); result != SQLITE_OK) return result;
        if (!is_appended || data.size() > kPage) return WriteThrough(data, offset);

        if (!gathered_) gathered_ = std::make_unique<std::byte[]>(kMaxGathered);
        if (size_ == 0) begin_ = offset;
        std::ranges::copy(data, gathered_.get() + size_);
        size_ += data.size();
        if (data.size() != kPageHeader) return std::exchange(is_last_, false) ? WriteGathered() : SQLITE_OK;
        is_last_ = std::ranges::any_of(data.subspan(kPagesAt, 4), [](std::byte one) { return one != std::byte{0}; });
        return SQLITE_OK;
    }

    int WriteGathered() {
        const std::size_t size = std::exchange(size_, 0);
        return size == 0 ? SQLITE_OK : WriteThrough({gathered_.get(), size}, begin_);
    }

private:
    static constexpr sqlite3_int64 kUnknown = -1;

    int WriteThrough(std::span<const std::byte> data, sqlite3_int64 offset) {
        return Own()->pMethods->xWrite(Own(), data.data(), static_cast<int>(data.size()), offset);
    }

    std::unique_ptr<std::byte[]> gathered_;
    std::size_t size_ = 0;
    sqlite3_int64 begin_ = 0;
    sqlite3_int64 end_ = kUnknown;  // of all that was written since the log began
    bool is_last_ = false;          // the page after the header that came last ends a transaction
};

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

}  // namespace storage
