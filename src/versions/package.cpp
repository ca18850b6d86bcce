/*
 * Extracts a single program file from a gzipped tar archive by way of libarchive. UnpackProgram
 * walks the entries in order, refuses the archive at the first path that leads outside, and hands
 * the matching entry to Write, which streams it to disk. A failure may leave a partial file at the
 * target, which the caller has to remove.
 */
#include "versions/package.h"

#include <archive.h>
#include <archive_entry.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <memory>

#include "base/error.h"
#include "base/files/file.h"

namespace versions {
namespace {

constexpr std::uint64_t kMaxProgram = std::uint64_t(1) << 30;
constexpr mode_t kMode = 0755;

struct Free {
    void operator()(archive* opened) const { archive_read_free(opened); }
};

void Write(archive* from, const std::filesystem::path& to) {
    const base::File file(::open(to.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, kMode));
    if (!file.IsOpen()) base::FailOnFile("can't write", to, errno);
    std::array<char, 64 << 10> piece;
    std::uint64_t size = 0;
    for (;;) {
        const la_ssize_t count = archive_read_data(from, piece.data(), piece.size());
        if (count < 0) base::ThrowInternal(fmt::format("the package is damaged: {}", archive_error_string(from)));
        if (count == 0) break;
        // Counted while unpacking, since a small gzip file can expand to far more than its own
        // size.
        size += static_cast<std::uint64_t>(count);
        if (size > kMaxProgram) base::ThrowInternal("the program in the package is too large");
        if (!file.WriteAll({piece.data(), static_cast<std::size_t>(count)})) base::FailOnFile("can't write", to, errno);
    }
    // The mode that it was created with is subject to the process's mask.
    if (::fchmod(file.Number(), kMode) != 0 || ::fsync(file.Number()) != 0) base::FailOnFile("can't write", to, errno);
}

}  // namespace

void UnpackProgram(const std::filesystem::path& package, const std::filesystem::path& program) {
    const std::unique_ptr<archive, Free> opened(archive_read_new());
    archive_read_support_filter_gzip(opened.get());
    archive_read_support_format_tar(opened.get());
    const auto fail = [&] {
        const char* why = archive_error_string(opened.get());
        base::ThrowInternal(fmt::format("the package can't be read: {}", why ? why : "it is no archive"));
    };
    if (archive_read_open_filename(opened.get(), package.c_str(), 64 << 10) != ARCHIVE_OK) fail();
    bool has_program = false;
    archive_entry* entry = nullptr;
    for (;;) {
        const int result = archive_read_next_header(opened.get(), &entry);
        if (result == ARCHIVE_EOF) break;
        // A mere warning from libarchive ends the unpacking too.
        if (result != ARCHIVE_OK) fail();
        const char* const name = archive_entry_pathname(entry);
        const std::filesystem::path path = name ? name : "";
        // Looks at each component before the entry is matched: "a/../quenrift" is refused although
        // it would normalise to "quenrift".
        if (path.is_absolute() || std::ranges::find(path, "..") != path.end())
            base::ThrowInternal(fmt::format("the package reaches outside: {}", path.native()));
        // "./quenrift" matches as well, while a folder or link of that name is passed over. Were
        // the name to occur twice, the later file would overwrite the earlier.
        if (path.lexically_normal() != "quenrift" || archive_entry_filetype(entry) != AE_IFREG) continue;
        Write(opened.get(), program);
        has_program = true;
    }
    if (!has_program) base::ThrowInternal("the package holds no program");
}

}  // namespace versions
