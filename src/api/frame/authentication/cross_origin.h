#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "http/message.h"

namespace api {

// Lets pages of other plain-HTTP origins call the API. Their requests never count as signed in. What is published
// `for_pages` can also be called by those on HTTPS, which send no cookies at all.

// The headers that a request's answer carries for its origin.
http::Headers CrossOriginHeaders(const http::Request& request, bool for_pages);
// The response to a CORS preflight request.
std::optional<http::Response> AnswerPreflight(const http::Request& request, bool for_pages);
bool IsPreflight(const http::Request& request);

// Whether a page of another origin made the browser send the request. It must not sign anybody in, and its cookie is
// ignored: SameSite keeps the cookie from other sites, but not from another port or a sibling subdomain. Following a
// link is not foreign, since people send each other links to files; so no link may change anything.
bool IsFromForeignPage(const http::Request& request, std::string_view public_address);

// Whether the caller has reached the server by HTTPS, be it through a proxy that ended it. Behind such a proxy people
// may still open the server's own port by plain HTTP, where browsers refuse a cookie that is meant for HTTPS only.
bool IsByHttps(const http::Request& request, std::string_view public_address);

// The address at which the sender has opened this server, without a slash at its end. Pages name it, with the folder in
// which a proxy may show them. "" when the request doesn't tell.
std::string ReachedAt(const http::Request& request, bool by_https);

}  // namespace api
