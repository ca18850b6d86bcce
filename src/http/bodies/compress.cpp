/*
 * Picks an encoding from what the client accepts and packs response bodies with zlib.
 * ChooseEncoding reads the header; Compress later applies its result, or leaves the body alone
 * where packing would be wrong or not worth it. A failed Deflate also leaves the body as it was.
 */
#include "http/bodies/compress.h"

#include <zlib.h>

#include <boost/beast/core/string.hpp>
#include <boost/beast/http/rfc7230.hpp>

#include <algorithm>

namespace http {

namespace {

constexpr std::size_t kMinCompressedBytes = 1024;

bool IsText(std::string_view type) {
    // Drops parameters, so "application/json; charset=utf-8" is judged by "application/json".
    type = type.substr(0, type.find(';'));
    const auto has = [&](std::string_view part) { return type.find(part) != std::string_view::npos; };
    return type.starts_with("text/") || has("json") || has("javascript") || has("xml");
}

bool Deflate(std::string_view body, Encoding encoding, std::string& packed) {
    z_stream stream{};
    // Adding 16 to the window bits, 15 + 16 = 31, makes zlib write a gzip wrapper instead of its
    // own.
    const int gzip_header = encoding == Encoding::Gzip ? 16 : 0;
    if (deflateInit2(&stream, Z_BEST_SPEED, Z_DEFLATED, MAX_WBITS + gzip_header, 8, Z_DEFAULT_STRATEGY) != Z_OK)
        return false;
    // With room for the worst case, a single deflate call can finish.
    packed.resize(deflateBound(&stream, body.size()));
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(body.data()));
    stream.avail_in = static_cast<uInt>(body.size());
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = static_cast<uInt>(packed.size());
    const bool done = deflate(&stream, Z_FINISH) == Z_STREAM_END;
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    return done;
}

}  // namespace

Encoding ChooseEncoding(std::string_view accepted) {
    bool gzip = false;
    bool deflate = false;
    for (const auto& [name, parameters] : boost::beast::http::ext_list(accepted)) {
        bool refused = false;
        // A weight of zero means refusal: "0" and "0.000" hold nothing but zeros and dots, while
        // "0.5" doesn't.
        for (const auto& [key, value] : parameters)
            if (boost::beast::iequals(key, "q")) refused = value.find_first_not_of("0.") == value.npos;
        if (refused) continue;
        gzip = gzip || boost::beast::iequals(name, "gzip") || name == "*";
        deflate = deflate || boost::beast::iequals(name, "deflate");
    }
    return gzip ? Encoding::Gzip : deflate ? Encoding::Deflate : Encoding::None;
}

void Compress(Response& response, Encoding encoding) {
    if (response.constant || response.body.size() < kMinCompressedBytes || response.status == 206) return;
    if (!IsText(response.headers.Get("Content-Type")) || !response.headers.Get("Content-Encoding").empty()) return;
    // An ETag identifies the exact bytes, so such a body must stay as it is.
    if (!response.headers.Get("ETag").empty()) return;
    // Added even if this body stays unpacked, since a cache must not give one client's variant to
    // another.
    response.headers.Add("Vary", "Accept-Encoding");
    std::string packed;
    if (encoding == Encoding::None || !Deflate(response.body, encoding, packed)) return;
    response.body = std::move(packed);
    response.headers.Add("Content-Encoding", encoding == Encoding::Gzip ? "gzip" : "deflate");
}

}  // namespace http
