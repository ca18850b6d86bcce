#pragma once

#include <zip.h>

#include <cstddef>
#include <memory>
#include <string>
#include <string_view>

namespace workspace {

// A ZIP file in memory whose entries are unpacked piece by piece. Throws Error when it is broken, or a bomb: what its
// entries say about their size is checked first, and what they unpack to is counted.
class ZipArchive {
public:
    ZipArchive(std::string_view content, std::size_t max_unpacked);
    ZipArchive(const ZipArchive&) = delete;

    class Entry {
    public:
        // Returns how many bytes were read, 0 at the end.
        std::size_t Read(char* target, std::size_t size);

    private:
        friend class ZipArchive;
        Entry(ZipArchive& archive, zip_file_t* file) : archive_(archive), file_(file, zip_fclose) {}

        ZipArchive& archive_;
        std::unique_ptr<zip_file_t, int (*)(zip_file_t*)> file_;
    };

    bool Has(const std::string& name) const;
    Entry Open(const std::string& name);

private:
    [[noreturn]] void RefuseSize() const;

    std::unique_ptr<zip_t, void (*)(zip_t*)> archive_{nullptr, zip_discard};
    const std::size_t max_unpacked_;
    std::size_t unpacked_ = 0;
};

}  // namespace workspace
