/*
 * Packs and unpacks gzip data with zlib, in memory or from file to file. Gzip gives all its input
 * to one deflate call, while Gunzip and GunzipFile go piece by piece, since the unpacked size
 * isn't known beforehand, and check it against the limit after each piece. So they take at most
 * one piece beyond the limit before they fail.
 */
#include "base/gzip.h"

#include <fmt/format.h>
#include <zlib.h>

#include <algorithm>
#include <fstream>
#include <memory>

#include "base/error.h"

namespace base {
namespace {

constexpr int kGzip = MAX_WBITS + 16;  // with its header instead of zlib's
constexpr std::size_t kPiece = 64 << 10;

Bytef* In(std::string_view bytes) { return reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data())); }

}  // namespace

std::string Gzip(std::string_view bytes) {
    z_stream stream{};
    if (::deflateInit2(&stream, Z_BEST_SPEED, Z_DEFLATED, kGzip, 8, Z_DEFAULT_STRATEGY) != Z_OK)
        ThrowInternal("no memory to compress");
    // deflateBound gives the most that this stream can need, so that one call with Z_FINISH is
    // enough; the string is then cut to total_out.
    std::string packed(::deflateBound(&stream, bytes.size()), '\0');
    stream.next_in = In(bytes);
    stream.avail_in = static_cast<uInt>(bytes.size());
    stream.next_out = In(packed);
    stream.avail_out = static_cast<uInt>(packed.size());
    ::deflate(&stream, Z_FINISH);
    packed.resize(stream.total_out);
    ::deflateEnd(&stream);
    return packed;
}

std::string Gunzip(std::string_view bytes, std::size_t max) {
    z_stream stream{};
    if (::inflateInit2(&stream, kGzip) != Z_OK) ThrowInternal("no memory to unpack");
    stream.next_in = In(bytes);
    stream.avail_in = static_cast<uInt>(bytes.size());
    std::string unpacked;
    int result = Z_OK;
    // Not `<`: data of exactly `max` bytes may need one more call before inflate reports the end.
    // Input that is cut off ends the loop too, with Z_BUF_ERROR.
    while (result == Z_OK && unpacked.size() <= max) {
        const std::size_t before = unpacked.size();
        unpacked.resize(before + kPiece);
        stream.next_out = In(unpacked) + before;
        stream.avail_out = kPiece;
        result = ::inflate(&stream, Z_NO_FLUSH);
        unpacked.resize(unpacked.size() - stream.avail_out);
    }
    ::inflateEnd(&stream);
    if (result != Z_STREAM_END || unpacked.size() > max) ThrowInternal("the compressed data is damaged or too large");
    return unpacked;
}

void GunzipFile(const std::filesystem::path& packed, const std::filesystem::path& unpacked, std::uint64_t max) {
    const std::unique_ptr<gzFile_s, decltype(&::gzclose)> from(::gzopen(packed.c_str(), "rb"), ::gzclose);
    std::ofstream to(unpacked, std::ios::binary | std::ios::trunc);
    if (!from || !to) ThrowInternal("can't open the file to unpack");
    // zlib would otherwise hand on a file without a gzip header as it is.
    if (::gzdirect(from.get()) != 0) ThrowInternal("the file isn't packed with gzip");
    std::string piece(kPiece, '\0');
    std::uint64_t size = 0;
    for (;;) {
        const int count = ::gzread(from.get(), piece.data(), static_cast<unsigned>(piece.size()));
        if (count < 0) ThrowInternal("the packed file is damaged");
        if (count == 0) break;
        size += static_cast<std::uint64_t>(count);
        if (size > max) ThrowInternal(fmt::format("the unpacked file is larger than {} bytes", max));
        to.write(piece.data(), count);
    }
    // For a file that ends too early gzread gives fewer bytes but no negative count; the error
    // shows only here, as Z_BUF_ERROR.
    int failure = Z_OK;
    ::gzerror(from.get(), &failure);
    to.flush();
    if (failure != Z_OK && failure != Z_STREAM_END) ThrowInternal("the packed file is cut off");
    if (!to) ThrowInternal("the unpacked file can't be written");
}

}  // namespace base
