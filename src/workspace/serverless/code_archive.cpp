/*
 * Builds ZIP files in memory with libarchive. The constructor opens a writer whose output callback
 * appends to a string; entries are then added from text or copied out of a gzipped tar, and Finish
 * closes the writer and hands over the string. Nothing can be added after that. Failures of the
 * library become exceptions with its own error text.
 */
#include "workspace/serverless/code_archive.h"

#include <archive.h>
#include <archive_entry.h>
#include <fmt/format.h>

#include <array>

#include "base/error.h"

namespace workspace {
namespace {

// libarchive takes the returned count as the bytes written, so it has to be the full size.
la_ssize_t Append(archive*, void* bytes, const void* piece, std::size_t size) {
    static_cast<std::string*>(bytes)->append(static_cast<const char*>(piece), size);
    return static_cast<la_ssize_t>(size);
}

}  // namespace

CodeArchive::CodeArchive() : zip_(archive_write_new(), archive_write_free) {
    if (!zip_) throw std::bad_alloc();
    Check(archive_write_set_format_zip(zip_.get()));
    Check(archive_write_set_options(zip_.get(), "zip:compression=deflate"));
    Check(archive_write_set_bytes_in_last_block(zip_.get(), 1));  // no padding
    // The writer keeps the address of bytes_, so this object has to stay where it is while the
    // archive is open.
    Check(archive_write_open2(zip_.get(), &bytes_, nullptr, Append, nullptr, nullptr));
}

// Members go in reverse order, zip_ before bytes_. That order matters: freeing a writer that is
// still open closes it, which may append to bytes_ once more.
CodeArchive::~CodeArchive() = default;

void CodeArchive::Check(int result) const {
    // libarchive's codes fall as things get worse, so warnings pass and only failed or fatal
    // results throw.
    if (result < ARCHIVE_WARN)
        base::ThrowInternal(fmt::format("the code can't be packed: {}", archive_error_string(zip_.get())));
}

void CodeArchive::Add(const std::string& name, std::string_view content) {
    const std::unique_ptr<archive_entry, void (*)(archive_entry*)> entry(archive_entry_new(), archive_entry_free);
    archive_entry_set_pathname_utf8(entry.get(), name.c_str());
    archive_entry_set_filetype(entry.get(), AE_IFREG);
    archive_entry_set_perm(entry.get(), 0644);
    // The size belongs in the header and has to be set before it is written.
    archive_entry_set_size(entry.get(), static_cast<la_int64_t>(content.size()));
    Check(archive_write_header(zip_.get(), entry.get()));
    // Returns a byte count or a negative code. Any negative one is treated as fatal, so that even
    // a warning here throws.
    if (archive_write_data(zip_.get(), content.data(), content.size()) < 0) Check(ARCHIVE_FATAL);
}

void CodeArchive::AddAll(const std::filesystem::path& tgz) {
    const std::unique_ptr<archive, int (*)(archive*)> source(archive_read_new(), archive_read_free);
    const auto check = [&](la_ssize_t result, int worst) {
        if (result < worst)
            base::ThrowInternal(fmt::format("can't read {}: {}", tgz.string(), archive_error_string(source.get())));
        return result;
    };
    archive_read_support_format_tar(source.get());
    archive_read_support_filter_gzip(source.get());
    std::array<char, 1 << 16> piece;
    check(archive_read_open_filename(source.get(), tgz.c_str(), piece.size()), ARCHIVE_OK);
    archive_entry* entry = nullptr;
    while (check(archive_read_next_header(source.get(), &entry), ARCHIVE_WARN) != ARCHIVE_EOF) {
        // Folders and links are left out; the next header skips whatever data they have.
        if (archive_entry_filetype(entry) != AE_IFREG) continue;
        Check(archive_write_header(zip_.get(), entry));
        // Copies in pieces of up to 64 KiB. 0 ends the entry, and a negative result throws.
        while (const la_ssize_t size = check(archive_read_data(source.get(), piece.data(), piece.size()), 0))
            if (archive_write_data(zip_.get(), piece.data(), static_cast<std::size_t>(size)) < 0) Check(ARCHIVE_FATAL);
    }
}

std::string CodeArchive::Finish() {
    // Closing writes the ZIP's directory of entries, so the bytes are complete only after it.
    Check(archive_write_close(zip_.get()));
    return std::move(bytes_);
}

std::string CreateCodeZipFile(std::string_view code, std::string_view extension) {
    CodeArchive archive;
    archive.Add(fmt::format("index.{}", extension), code);
    return archive.Finish();
}

}  // namespace workspace
