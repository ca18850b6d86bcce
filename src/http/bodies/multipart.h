#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "http/message.h"

namespace http {

// One field of a form that was sent as "multipart/form-data".
struct Part {
    std::string name;
    std::string filename;  // as sent; "" for a plain value
    std::string contentType;
    std::string_view content;  // within the request's body, never copied
};

// The fields in their order, valid as long as the request is. Throws Error (invalidParams) for a body that is no such
// form.
std::vector<Part> ReadMultipart(const Request& request);

// The first one of that name, or null.
const Part* FindPart(const std::vector<Part>& parts, std::string_view name);

}  // namespace http
