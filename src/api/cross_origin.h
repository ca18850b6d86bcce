#pragma once

#include <optional>

#include "http/message.h"

namespace api {

// Lets pages of other plain-HTTP origins call the API. The session cookie stays out of it by its SameSite mark.

// The headers that a request's answer carries for its origin.
http::Headers CrossOriginHeaders(const http::Request& request);
// The answer to a browser that only asks whether it may call.
std::optional<http::Response> AnswerPreflight(const http::Request& request);

}  // namespace api
