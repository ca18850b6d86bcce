/*
 * Finds the country and city of an address in a MaxMind database that is mapped into memory. Open
 * builds a whole Reader before it takes the lock and then only swaps it in, so lookups in Find,
 * which share the lock, wait for no file.
 */
#include "base/network/city_database.h"

#include <maxminddb.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <mutex>

#include "base/error.h"
#include "base/files/file.h"

namespace base {
namespace {

template <class... Keys>
std::string TextAt(MMDB_entry_s& entry, Keys... keys) {
    // Each key leads one map deeper, and the null pointer ends the list.
    MMDB_entry_data_s found{};
    if (MMDB_get_value(&entry, &found, keys..., nullptr) != MMDB_SUCCESS || !found.has_data ||
        found.type != MMDB_DATA_TYPE_UTF8_STRING)
        return {};
    // The bytes lie in the mapped file with no zero behind them, so the size must go along.
    return {found.utf8_string, found.data_size};
}

}  // namespace

struct CityDatabase::Reader {
    // Maps a copy of its own: reading a mapped file that somebody cuts or writes over ends the process. Other processes
    // may do the same in this folder.
    explicit Reader(const std::filesystem::path& file) {
        std::string copy = file.native() + ".XXXXXX";
        const File made(::mkstemp(copy.data()));
        std::error_code failed(made.IsOpen() ? 0 : errno, std::generic_category());
        if (!failed) std::filesystem::copy_file(file, copy, std::filesystem::copy_options::overwrite_existing, failed);
        const int failure = failed ? MMDB_FILE_OPEN_ERROR : MMDB_open(copy.c_str(), MMDB_MODE_MMAP, &database);
        // The mapping keeps the data without the name, so no copy stays in the folder, also when
        // the opening failed.
        if (made.IsOpen()) ::unlink(copy.c_str());
        if (failure != MMDB_SUCCESS)
            throw Error(codes::kInternal, "the city database can't be read",
                        failed ? failed.message() : MMDB_strerror(failure));
    }
    ~Reader() { MMDB_close(&database); }
    Reader(const Reader&) = delete;

    MMDB_s database{};
};

CityDatabase::CityDatabase(std::filesystem::path file) : file_(std::move(file)) {}
CityDatabase::~CityDatabase() = default;

void CityDatabase::Open() {
    auto reader = std::make_unique<Reader>(file_);
    // `reader` is declared before the lock and so destroyed after it: the old database is unmapped
    // when lookups can already go on.
    const std::unique_lock lock(mutex_);
    reader_.swap(reader);
    is_open_ = true;
}

CityDatabase::Place CityDatabase::Find(const std::string& address) const {
    // Set after the swap and never reset, so `reader_` isn't null below.
    if (!is_open_) return {};
    const std::shared_lock lock(mutex_);
    int no_address = 0;
    int failure = MMDB_SUCCESS;
    MMDB_lookup_result_s found = MMDB_lookup_string(&reader_->database, address.c_str(), &no_address, &failure);
    if (no_address != 0 || failure != MMDB_SUCCESS || !found.found_entry) return {};
    return {.country = TextAt(found.entry, "country", "iso_code"), .city = TextAt(found.entry, "city", "names", "en")};
}

}  // namespace base
