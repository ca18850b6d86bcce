/*
 * Serves embedded files by URL path. The constructor builds a table with the type, the ETag and
 * the gzip twin of each file; Answer looks a path up there through Find, then settles the
 * encoding, the ETag and the byte range in this order, as each step needs the file that the one
 * before has chosen. The script with the settings is made anew for each request and doesn't touch
 * the table. Bodies are views into the embedded bytes, which must outlive the responses.
 */
#include "api/frame/web_front.h"

#include <algorithm>
#include <charconv>
#include <iterator>
#include <limits>
#include <vector>

#include "base/crypto/crypto.h"
#include "base/text/values.h"
#include "config/settings.h"

namespace api {

namespace {

// A missing file with one of these extensions is not found; any other unknown path is a page of the editor.
struct Extension {
    std::string_view name;
    std::string_view type;
};
constexpr Extension kExtensions[] = {
    {".js", "text/javascript; charset=utf-8"},
    {".mjs", "text/javascript; charset=utf-8"},
    {".css", "text/css; charset=utf-8"},
    {".map", "application/json"},
    {".json", "application/json"},
    {".txt", "text/plain; charset=utf-8"},
    {".xml", "text/xml; charset=utf-8"},
    {".ico", "image/x-icon"},
    {".png", "image/png"},
    {".jpg", "image/jpeg"},
    {".jpeg", "image/jpeg"},
    {".gif", "image/gif"},
    {".svg", "image/svg+xml"},
    {".webp", "image/webp"},
    {".bmp", "image/bmp"},
    {".woff", "font/woff"},
    {".woff2", "font/woff2"},
    {".ttf", "font/ttf"},
    {".otf", "font/otf"},
    {".eot", "application/vnd.ms-fontobject"},
    {".wasm", "application/wasm"},
    {".pdf", "application/pdf"},
    {".zip", "application/zip"},
    {".gz", "application/gzip"},
    {".mp3", "audio/mpeg"},
    {".mp4", "video/mp4"},
    {".webm", "video/webm"},
    {".wav", "audio/wav"},
};

// Looks for the last dot or slash, whichever comes later, so a dot in a folder doesn't count:
// "v1.2/readme" has no extension, and "js/app.js.gz" has ".gz". An extension that the table
// doesn't know gives null too, as if there were none.
const Extension* ExtensionOf(std::string_view path) {
    const auto dot = path.find_last_of("./");
    if (dot == std::string_view::npos || path[dot] == '/') return nullptr;
    const std::string name = base::Lower(path.substr(dot));
    const auto found = std::find_if(std::begin(kExtensions), std::end(kExtensions),
                                    [&](const auto& known) { return known.name == name; });
    return found == std::end(kExtensions) ? nullptr : found;
}

// Resolves doubled slashes, "." and "..". Never leaves the root.
std::string CleanName(std::string_view path) {
    std::vector<std::string_view> segments;
    while (!path.empty()) {
        const auto end = std::min(path.find('/'), path.size());
        const std::string_view segment = path.substr(0, end);
        path.remove_prefix(std::min(end + 1, path.size()));
        if (segment == "..") {
            if (!segments.empty()) segments.pop_back();
        } else if (!segment.empty() && segment != ".") {
            segments.push_back(segment);
        }
    }
    std::string name;
    for (const std::string_view segment : segments) name.append(name.empty() ? "" : "/").append(segment);
    return name.empty() ? "index.html" : name;
}

// Escapes a text for a single-quoted JavaScript string, also in a script that is inlined in a page.
std::string Quoted(std::string_view text) {
    std::string quoted = "'";
    for (const char letter : text) {
        if (letter == '\'' || letter == '\\') quoted += '\\';
        // The "<" is written as an escape, so a value with "</script>" can't close the script
        // element around it.
        if (letter == '\n') quoted += "\\n";
        else if (letter == '\r') quoted += "\\r";
        else if (letter == '<') quoted += "\\x3C";
        else quoted += letter;
    }
    return quoted + "'";
}

}  // namespace

WebFront::WebFront(std::span<const base::EmbeddedFile> files, std::string_view version, const config::CmdFlag& settings)
    : settings_(settings) {
    for (const auto& [path, bytes] : files) {
        const Extension* extension = ExtensionOf(path);
        // The ETag hashes the version and the path, not the bytes, so the version has to change
        // whenever a file does. The path gives a file and its gzip twin different tags.
        files_[std::string(path)] = {
            .bytes = bytes,
            .type = extension ? extension->type : "text/html; charset=utf-8",
            .etag = '"' + base::Sha1(std::string(version).append("|").append(path)) + '"',
        };
    }
    // This needs a pass of its own, as a twin may be inserted after the file that it belongs to.
    // The pointers stay valid because a std::map doesn't move its elements.
    for (auto& [path, file] : files_) {
        const auto twin = files_.find(path + ".gz");
        if (twin != files_.end() && (path.ends_with(".js") || path.ends_with(".css"))) file.compressed = &twin->second;
    }
}

http::Response WebFront::Answer(const http::Request& request) const {
    http::Response response;
    if (request.path == "/config/config.js") {
        response.headers.Add("Content-Type", "application/javascript");
        response.body = "window.g = {baseURL:" + Quoted(settings_.publicHost) + ", env:" + Quoted(settings_.runMode) +
                        ", enableGithub:" + (settings_.githubClientId.empty() ? "false" : "true") + "}";
        return response;
    }
    const File* file = Find(request.path);
    if (!file) {
        response.status = 404;
        return response;
    }
    // Taken before the switch to the twin, whose own type is application/gzip, while the browser
    // must hear what the unpacked content is.
    const std::string_view type = file->type;
    if (file->compressed && base::Lower(request.headers.Get("Accept-Encoding")).find("gzip") != std::string::npos) {
        file = file->compressed;
        response.headers.Add("Content-Encoding", "gzip");
        response.headers.Add("Vary", "Accept-Encoding");
    }
    // A foreign page could frame the editor unseen, and have a signed-in person click in it. What the editor's page may
    // load and run stands in that itself.
    response.headers.Add("Content-Security-Policy", "frame-ancestors 'self'");
    // From here on the file is the one really sent, so its tag, size and ranges are those of the
    // packed bytes if the twin was chosen.
    response.headers.Add("ETag", file->etag);
    if (MatchesEtag(request.headers.Get("If-None-Match"), file->etag)) {
        response.status = 304;
        return response;
    }
    response.headers.Add("Content-Type", std::string(type));
    response.headers.Add("Accept-Ranges", "bytes");
    response.constant = file->bytes;

    const std::string_view condition = request.headers.Get("If-Range");
    // A range only fits the copy that the client already holds a part of. If its tag differs, the
    // whole file goes out with status 200.
    if (!condition.empty() && condition != file->etag) return response;
    const auto range = ReadRange(request.headers.Get("Range"), file->bytes.size());
    if (!range) return response;
    const std::string size = std::to_string(file->bytes.size());
    if (range->length == 0) {
        response.status = 416;
        response.headers.Add("Content-Range", "bytes */" + size);
        response.constant.reset();
        return response;
    }
    response.status = 206;
    response.headers.Add("Content-Range", "bytes " + std::to_string(range->first) + "-" +
                                              std::to_string(range->first + range->length - 1) + "/" + size);
    response.constant = file->bytes.substr(range->first, range->length);
    return response;
}

const WebFront::File* WebFront::Find(std::string_view path) const {
    const std::string name = CleanName(path);
    if (const auto found = files_.find(name); found != files_.end()) return &found->second;
    // A path such as "js/missing.js" must fail, or the browser would get a page in place of a
    // script; "workflows/123/edit" gets the editor's page.
    if (ExtensionOf(name)) return nullptr;
    const auto page = files_.find("index.html");
    return page == files_.end() ? nullptr : &page->second;
}

bool MatchesEtag(std::string_view header, std::string_view etag) {
    while (!header.empty()) {
        const auto end = std::min(header.find(','), header.size());
        std::string_view item = base::Trim(header.substr(0, end));
        header.remove_prefix(std::min(end + 1, header.size()));
        if (item == "*") return true;
        if (item.starts_with("W/")) item.remove_prefix(2);
        if (item == etag) return true;
    }
    return false;
}

std::optional<ByteRange> ReadRange(std::string_view header, std::size_t size) {
    constexpr std::string_view unit = "bytes=";
    const auto dash = header.find('-');
    if (!header.starts_with(unit) || dash == std::string_view::npos) return std::nullopt;
    // The whole text has to be a number: in "bytes=0-1,4-5" the end reads "1,4-5", which fails,
    // and so do numbers that overflow.
    const auto number = [](std::string_view text, std::size_t& value) {
        const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), value);
        return error == std::errc() && end == text.data() + text.size();
    };
    // The dash lies behind the unit, which has none itself, so this length can't wrap around.
    const std::string_view from = base::Trim(header.substr(unit.size(), dash - unit.size()));
    const std::string_view to = base::Trim(header.substr(dash + 1));
    std::size_t first = 0;
    std::size_t last = std::numeric_limits<std::size_t>::max();
    if (from.empty()) {
        std::size_t tail = 0;
        if (!number(to, tail)) return std::nullopt;
        tail = std::min(tail, size);
        // The last bytes of the file: with a size of 10, "-4" gives first 6 and length 4, and "-0"
        // gives length 0, which Answer turns into 416.
        return ByteRange{size - tail, tail};
    }
    if (!number(from, first) || (!to.empty() && !number(to, last)) || last < first) return std::nullopt;
    if (first >= size) return ByteRange{};
    // With a size of 10, "5-99" gives min(99, 9) - 5 + 1 = 5 bytes. The check above leaves a size
    // of at least 1, so size - 1 can't wrap.
    return ByteRange{first, std::min(last, size - 1) - first + 1};
}

}  // namespace api
