#include "http/client/form.h"

#include <fmt/format.h>

#include "base/crypto/crypto.h"

namespace http {
namespace {

// Within the quotes of a header.
std::string Quoted(std::string_view text) {
    std::string quoted;
    for (const char c : text) {
        if (c == '"') quoted += "%22";
        else if (c == '\r') quoted += "%0D";
        else if (c == '\n') quoted += "%0A";
        else quoted += c;
    }
    return quoted;
}

}  // namespace

Form::Form() : boundary_("form" + base::RandomHex(16)) {}

void Form::Add(std::string_view name, std::string_view value) {
    body_ += fmt::format("--{}\r\nContent-Disposition: form-data; name=\"{}\"\r\n\r\n", boundary_, Quoted(name));
    body_.append(value).append("\r\n");
}

void Form::AddFile(std::string_view name, std::string_view filename, std::string_view content) {
    body_ += fmt::format(
        "--{}\r\nContent-Disposition: form-data; name=\"{}\"; filename=\"{}\"\r\n"
        "Content-Type: application/octet-stream\r\n\r\n",
        boundary_, Quoted(name), Quoted(filename));
    body_.append(content).append("\r\n");
}

void Form::FillIn(Outgoing& request) && {
    body_.append("--").append(boundary_).append("--\r\n");
    request.method = "POST";
    request.headers.Add("Content-Type", "multipart/form-data; boundary=" + boundary_);
    request.body = std::move(body_);
}

}  // namespace http
