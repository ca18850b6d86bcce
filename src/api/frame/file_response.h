#pragma once

#include <string>
#include <string_view>

#include "base/files/paths.h"
#include "http/message.h"

namespace api {

// Whether the browser saves a file or shows it in place.
enum class Disposition { Attachment, Inline };

// An answer outside the envelope that sends a file under this name. Browsers take its type from `type` alone.
http::Response FileResponse(base::Folder::PlainFile file, std::string_view name, Disposition disposition,
                            std::string type = "application/octet-stream");

// A refusal in such a place, where people see the bare text.
http::Response PlainText(std::string text);

}  // namespace api
