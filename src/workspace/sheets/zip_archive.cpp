/*
 * Opens a ZIP held in memory and unpacks its entries in pieces, with one count of unpacked bytes
 * for the whole archive. An entry refers back to its archive, which must therefore outlive it. The
 * caller's bytes aren't copied, so they must stay as long as the archive.
 */
#include "workspace/sheets/zip_archive.h"

#include <fmt/format.h>

#include "base/error.h"
#include "workspace/sheets/workbook_failure.h"

namespace workspace {
namespace {

[[noreturn]] void RefuseBroken() { RefuseWorkbook("the file is damaged"); }

}  // namespace

ZipArchive::ZipArchive(std::string_view content, std::size_t max_unpacked) : max_unpacked_(max_unpacked) {
    zip_error_t error;
    zip_error_init(&error);
    zip_source_t* source = zip_source_buffer_create(content.data(), content.size(), 0, &error);
    if (!source) throw std::bad_alloc();
    archive_.reset(zip_open_from_source(source, ZIP_RDONLY, &error));
    zip_error_fini(&error);
    if (archive_) return;
    // The archive takes over the source only when opening succeeds; after a failure it must be
    // freed here.
    zip_source_free(source);
    RefuseWorkbook("it is no .xlsx file, or it has a password");
}

bool ZipArchive::Has(const std::string& name) const { return zip_name_locate(archive_.get(), name.c_str(), 0) >= 0; }

void ZipArchive::RefuseSize() const {
    RefuseWorkbook(fmt::format("it unpacks to more than {} MB", max_unpacked_ >> 20));
}

ZipArchive::Entry ZipArchive::Open(const std::string& name) {
    zip_stat_t stat;
    if (zip_stat(archive_.get(), name.c_str(), 0, &stat) != 0) RefuseBroken();
    // Subtracting avoids an overflow of the sum. With a limit of 100 and 70 already unpacked, an
    // entry that states 40 is refused, since 40 > 30.
    if ((stat.valid & ZIP_STAT_SIZE) != 0 && stat.size > max_unpacked_ - unpacked_) RefuseSize();
    zip_file_t* file = zip_fopen(archive_.get(), name.c_str(), 0);
    if (!file) RefuseBroken();
    return {*this, file};
}

std::size_t ZipArchive::Entry::Read(char* target, std::size_t size) {
    const zip_int64_t read = zip_fread(file_.get(), target, size);
    if (read < 0) RefuseBroken();
    archive_.unpacked_ += static_cast<std::size_t>(read);
    if (archive_.unpacked_ > archive_.max_unpacked_) archive_.RefuseSize();
    return static_cast<std::size_t>(read);
}

}  // namespace workspace
