#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "http/bodies/multipart.h"

namespace api {

struct Caller;

// The file that a form brings in its field "file", with the form's other fields. Valid as long as the request.
struct SentFile {
    std::string name;
    std::string_view content;
    std::vector<http::Part> parts;

    std::string_view Field(std::string_view field) const;
};

// Refuses a form without a file, and files above 20 MB.
SentFile ReadSentFile(const Caller& caller, const http::Request& form);

}  // namespace api
