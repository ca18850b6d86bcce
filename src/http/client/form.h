#pragma once

#include <string>
#include <string_view>

#include "http/client/client.h"

namespace http {

// A form with files, as browsers send it.
class Form {
public:
    Form();

    void Add(std::string_view name, std::string_view value);
    void AddFile(std::string_view name, std::string_view filename, std::string_view content);
    // Makes it the body of a request.
    void FillIn(Outgoing& request) &&;

private:
    const std::string boundary_;
    std::string body_;
};

}  // namespace http
