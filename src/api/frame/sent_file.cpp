/*
 * Splits a multipart form into its parts and picks out the one named "file", refusing forms where
 * it is absent or too large.
 */
#include "api/frame/sent_file.h"

#include <algorithm>

#include "api/frame/caller.h"
#include "workspace/files/uploads.h"

namespace api {

using base::codes::kInvalidParams;

std::string_view SentFile::Field(std::string_view field) const {
    // A field that is absent and one that is empty look the same to the caller.
    const http::Part* part = http::FindPart(parts, field);
    return part ? part->content : std::string_view();
}

SentFile ReadSentFile(const Caller& caller, const http::Request& form) {
    constexpr const char* kNoFile = "FILE_NULL_ERROR";
    SentFile sent;
    try {
        sent.parts = http::ReadMultipart(form);
    } catch (const base::Error& error) {
        // A form that can't be read gets the same text as one without a file, with the parser's
        // message added.
        throw base::Error(kInvalidParams, kNoFile, error.what());
    }
    const http::Part* file = http::FindPart(sent.parts, "file");
    if (!file) throw base::Error(kInvalidParams, kNoFile);
    // Looks at every part named "file", not just the one that is used.
    const auto is_too_large = [](const http::Part& part) {
        return part.name == "file" && part.content.size() > workspace::Uploads::kMaxBytes;
    };
    if (std::ranges::any_of(sent.parts, is_too_large))
        throw caller.Refusal(kInvalidParams, "notice_file_size_20mb_warn");
    sent.name = workspace::SentName(file->filename);
    sent.content = file->content;
    return sent;
}

}  // namespace api
