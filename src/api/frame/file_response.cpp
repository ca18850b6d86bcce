/*
 * Builds responses that bypass the JSON envelope: an open file under a download name, or bare
 * text.
 */
#include "api/frame/file_response.h"

#include <algorithm>

namespace api {

namespace {

// Old browsers read the first form, which can't say which encoding it has.
std::string FileNameParameters(std::string_view name) {
    std::string quoted;
    for (const char c : name) {
        const auto byte = static_cast<unsigned char>(c);
        // Control bytes are dropped, since a line feed in the name would end the header. Quotes
        // and backslashes get a backslash, so a"b becomes "a\"b".
        if (byte < ' ' || byte == 0x7F) continue;
        if (c == '"' || c == '\\') quoted += '\\';
        quoted += c;
    }
    // Only a name with bytes from 0x80 up gets the second form, which encodes the original name
    // and not the quoted one.
    const bool ascii = std::ranges::all_of(quoted, [](unsigned char byte) { return byte < 0x80; });
    std::string parameters = "filename=\"" + quoted + "\"";
    return ascii ? parameters : parameters + "; filename*=UTF-8''" + http::EncodePercent(name);
}

}  // namespace

http::Response FileResponse(base::Folder::PlainFile file, std::string_view name, Disposition disposition,
                            std::string type) {
    http::Response response;
    response.headers.Add("Content-Type", std::move(type));
    response.headers.Add("Content-Disposition",
                         (disposition == Disposition::Inline ? "inline; " : "attachment; ") + FileNameParameters(name));
    response.headers.Add("Cache-Control", "private, no-cache");
    // The response takes over the open file, so the caller's PlainFile is used up.
    response.file = std::make_shared<http::FileBody>(http::FileBody{std::move(file.file), file.size});
    return response;
}

http::Response PlainText(std::string text) {
    http::Response response;
    response.headers.Add("Content-Type", "text/plain; charset=utf-8");
    response.body = std::move(text);
    return response;
}

}  // namespace api
