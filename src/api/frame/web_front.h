#pragma once

#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>

#include "base/embedded.h"
#include "http/message.h"

namespace config {
struct CmdFlag;
}

namespace api {

// The editor's files, as they were built into the program. They are sent from the program's memory without a copy.
class WebFront {
public:
    // A new `version` makes browsers fetch every file anew.
    WebFront(std::span<const base::EmbeddedFile> files, std::string_view version, const config::CmdFlag& settings);

    // Paths that hold "/v1" belong to the API.
    static bool Owns(std::string_view path) { return path.find("/v1") == std::string_view::npos; }
    http::Response Answer(const http::Request& request) const;

private:
    struct File {
        std::string_view bytes;
        std::string_view type;
        std::string etag;
        const File* compressed = nullptr;
    };

    const File* Find(std::string_view path) const;

    const config::CmdFlag& settings_;
    std::map<std::string, File, std::less<>> files_;
};

// Whether an If-None-Match or If-Range header accepts the ETag.
bool MatchesEtag(std::string_view header, std::string_view etag);

struct ByteRange {
    std::size_t first = 0;
    std::size_t length = 0;  // 0: nothing of the file lies in the range
};
// Nothing for a header that isn't one plain range: the whole file is sent then.
std::optional<ByteRange> ReadRange(std::string_view header, std::size_t size);

}  // namespace api
