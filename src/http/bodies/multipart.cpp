/*
 * Splits a multipart form into its parts. ReadMultipart takes the boundary from the Content-Type
 * and walks the body from one separator to the next; ReadHead reads the header lines of each part,
 * and ParameterOf the parameters within them. Names and types are copied, but the content stays a
 * view into the request's body. A body that breaks off early throws instead of giving the parts
 * read so far.
 */
#include "http/bodies/multipart.h"

#include <algorithm>

#include "base/error.h"
#include "base/text/values.h"

namespace http {
namespace {

constexpr std::size_t kMaxParts = 1000;

// The parameter of a header such as: form-data; name="file"; filename="a \"b\".txt"
std::string ParameterOf(std::string_view header, std::string_view name) {
    std::size_t at = header.find(';');
    while (at < header.size()) {
        // Steps over the semicolon. At the end of the header `at` becomes npos, which ends the
        // loop.
        const std::size_t equals = header.find('=', ++at);
        if (equals == std::string_view::npos) break;
        const std::string_view key = base::Trim(header.substr(at, equals - at));
        std::string value;
        at = equals + 1;
        if (at < header.size() && header[at] == '"') {
            for (++at; at < header.size() && header[at] != '"'; ++at) {
                // Only the quote is escaped: as %22 by browsers, with a backslash by other programs. The backslashes of
                // a path come as they are.
                const bool as_code = header.substr(at, 3) == "%22";
                if (header[at] == '\\' && at + 1 < header.size() && header[at + 1] == '"') ++at;
                value += as_code ? '"' : header[at];
                // Together with the loop's own step this passes the three characters of "%22".
                if (as_code) at += 2;
            }
            // Only now is a semicolon searched, so one within the quotes belongs to the value.
            at = header.find(';', at);
        } else {
            const std::size_t end = header.find(';', at);
            value = base::Trim(header.substr(at, end - at));
            at = end;
        }
        if (base::SameIgnoringCase(key, name)) return value;
    }
    return {};
}

Part ReadHead(std::string_view head) {
    Part part;
    while (!head.empty()) {
        const std::size_t end = std::min(head.find("\r\n"), head.size());
        const std::string_view line = head.substr(0, end);
        head.remove_prefix(std::min(end + 2, head.size()));
        // A line without a colon is all name with an empty value. The min calls keep npos from
        // overflowing in the sums below.
        const std::size_t colon = std::min(line.find(':'), line.size());
        const std::string_view name = line.substr(0, colon);
        const std::string_view value = base::Trim(line.substr(std::min(colon + 1, line.size())));
        if (base::SameIgnoringCase(name, "Content-Disposition")) {
            part.name = ParameterOf(value, "name");
            part.filename = ParameterOf(value, "filename");
        } else if (base::SameIgnoringCase(name, "Content-Type")) {
            part.contentType = value;
        }
    }
    return part;
}

}  // namespace

std::vector<Part> ReadMultipart(const Request& request) {
    const std::string_view type = request.headers.Get("Content-Type");
    const std::string boundary = ParameterOf(type, "boundary");
    if (!base::Lower(type).starts_with("multipart/form-data") || boundary.empty())
        base::ThrowInvalid("request Content-Type isn't multipart/form-data");

    // Each part follows a line with the boundary; the last such line ends in two more dashes.
    const std::string separator = "\r\n--" + boundary;
    // The first boundary has no line end before it, so it is compared and removed without the
    // separator's first two characters.
    std::string_view rest = request.body;
    if (!rest.starts_with(std::string_view(separator).substr(2))) base::ThrowInvalid("the form has no boundary");
    rest.remove_prefix(separator.size() - 2);
    std::vector<Part> parts;
    while (!rest.starts_with("--")) {
        const std::size_t line = rest.find("\r\n");
        // A part without any header has its empty line right here.
        const std::size_t head = line == std::string_view::npos ? line : rest.find("\r\n\r\n", line);
        // The search begins at the second line end of the empty line, which may already belong to
        // the next separator. Then `end` is head + 2, and the content is empty.
        const std::size_t end = head == std::string_view::npos ? head : rest.find(separator, head + 2);
        if (end == std::string_view::npos || parts.size() == kMaxParts) base::ThrowInvalid("the form is incomplete");
        // Without headers `head` equals `line`, which gives an empty head.
        Part part = ReadHead(rest.substr(line + 2, head > line ? head - line - 2 : 0));
        part.content = rest.substr(head + 4, end > head + 4 ? end - head - 4 : 0);
        parts.push_back(std::move(part));
        // Leaves `rest` right behind a boundary, where the loop looks for the two closing dashes.
        // What follows those is ignored.
        rest.remove_prefix(end + separator.size());
    }
    return parts;
}

const Part* FindPart(const std::vector<Part>& parts, std::string_view name) {
    const auto found = std::ranges::find(parts, name, &Part::name);
    return found == parts.end() ? nullptr : &*found;
}

}  // namespace http
