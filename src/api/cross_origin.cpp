/*
 * Decides by the Origin header whether a page of another origin may call, and builds the headers
 * that tell its browser so. One function serves ordinary answers, the other answers a preflight;
 * both rest on the same check of the origin.
 */
#include "api/cross_origin.h"

namespace api {

namespace {

bool IsAllowed(const http::Request& request) { return request.headers.Get("Origin").starts_with("http://"); }

}  // namespace

http::Headers CrossOriginHeaders(const http::Request& request) {
    http::Headers headers;
    if (!IsAllowed(request)) return headers;
    // The origin is echoed because browsers refuse "*" when credentials are allowed.
    headers.Add("Access-Control-Allow-Origin", std::string(request.headers.Get("Origin")));
    headers.Add("Access-Control-Allow-Credentials", "true");
    headers.Add("Access-Control-Expose-Headers",
                "Content-Length,Access-Control-Allow-Origin,Access-Control-Allow-Headers,Content-Type,"
                "Access-Control-Allow-Credentials");
    return headers;
}

std::optional<http::Response> AnswerPreflight(const http::Request& request) {
    const bool asks = !request.headers.Get("Access-Control-Request-Method").empty() ||
                      !request.headers.Get("Access-Control-Request-Headers").empty();
    // An OPTIONS request with neither of the two headers isn't a preflight, so it gets nullopt, as
    // does a preflight from an origin that isn't allowed.
    if (request.method != "OPTIONS" || !asks || !IsAllowed(request)) return std::nullopt;
    http::Response response;
    response.headers.Add("Access-Control-Allow-Origin", std::string(request.headers.Get("Origin")));
    response.headers.Add("Access-Control-Allow-Credentials", "true");
    response.headers.Add("Access-Control-Allow-Methods", "GET,POST,PUT,DELETE,OPTIONS");
    response.headers.Add("Access-Control-Allow-Headers",
                         "Project,project,Lang,lang,Origin,Authorization,Access-Control-Allow-Origin,"
                         "Access-Control-Allow-Credentials,Access-Control-Allow-Headers,Content-Type");
    return response;
}

}  // namespace api
