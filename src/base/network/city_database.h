#pragma once

#include <atomic>
#include <filesystem>
#include <memory>
#include <shared_mutex>
#include <string>

namespace base {

// Tells from where an address comes, by a database file of the kind "GeoLite2 City". Without the file, or with a broken
// one, nothing is known of any address. Thread-safe.
class CityDatabase {
public:
    explicit CityDatabase(std::filesystem::path file);
    ~CityDatabase();

    struct Place {
        std::string country;  // its ISO code
        std::string city;     // its English name
    };
    Place Find(const std::string& address) const;

    // Reads the file anew. Throws Error, and keeps the old database, when it can't be read.
    void Open();
    bool IsOpen() const { return is_open_; }

private:
    struct Reader;

    const std::filesystem::path file_;
    std::atomic<bool> is_open_ = false;  // so that nobody waits for the lock when there is no database
    mutable std::shared_mutex mutex_;    // guards `reader_`
    std::unique_ptr<Reader> reader_;
};

}  // namespace base
