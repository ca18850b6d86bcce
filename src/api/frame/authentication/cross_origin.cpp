#include "api/frame/authentication/cross_origin.h"

#include <boost/beast/core/string.hpp>

namespace api {

namespace {

constexpr std::string_view kAllowOrigin = "Access-Control-Allow-Origin";
constexpr std::string_view kAllowCredentials = "Access-Control-Allow-Credentials";

// What tells the browser that a page of this origin may call; empty when it may not.
http::Headers Permission(const http::Request& request, bool for_pages) {
    http::Headers headers;
    const std::string origin(request.headers.Get("Origin"));
    const bool is_plain = origin.starts_with("http://");
    if (!is_plain && !(for_pages && origin.starts_with("https://"))) return headers;
    headers.Add(std::string(kAllowOrigin), origin);
    if (is_plain) headers.Add(std::string(kAllowCredentials), "true");
    return headers;
}

// As browsers write it: without a path, and without the port that the scheme implies. "" when there is no scheme.
std::string_view OriginOf(std::string_view address) {
    const std::size_t host = address.find("://");
    if (host == std::string_view::npos) return {};
    address = address.substr(0, address.find('/', host + 3));
    const std::string_view implied = address.starts_with("https:") ? ":443" : ":80";
    if (address.ends_with(implied)) address.remove_suffix(implied.size());
    return address;
}

bool IsOriginOf(std::string_view origin, std::string_view address) {
    return !origin.empty() && boost::beast::iequals(origin, OriginOf(address));
}

}  // namespace

http::Headers CrossOriginHeaders(const http::Request& request, bool for_pages) {
    http::Headers headers = Permission(request, for_pages);
    if (headers.Fields().empty()) return headers;
    headers.Add("Access-Control-Expose-Headers",
                "Content-Length,Access-Control-Allow-Origin,Access-Control-Allow-Headers,Content-Type,"
                "Access-Control-Allow-Credentials");
    return headers;
}

bool IsPreflight(const http::Request& request) {
    return request.method == "OPTIONS" && (!request.headers.Get("Access-Control-Request-Method").empty() ||
                                           !request.headers.Get("Access-Control-Request-Headers").empty());
}

std::optional<http::Response> AnswerPreflight(const http::Request& request, bool for_pages) {
    if (!IsPreflight(request)) return std::nullopt;
    http::Response response{.headers = Permission(request, for_pages)};
    if (response.headers.Fields().empty()) return std::nullopt;
    response.headers.Add("Access-Control-Allow-Methods", "GET,POST,PUT,DELETE,OPTIONS");
    std::string allowed =
        "Project,project,Lang,lang,Origin,Authorization,Access-Control-Allow-Origin,"
        "Access-Control-Allow-Credentials,Access-Control-Allow-Headers,Content-Type";
    // By these, callers of published workflows say who they are.
    if (for_pages) allowed += ",Token,User,Password,Mcp-Protocol-Version,Mcp-Session-Id";
    response.headers.Add("Access-Control-Allow-Headers", std::move(allowed));
    return response;
}

bool IsFromForeignPage(const http::Request& request, std::string_view public_address) {
    const std::string_view origin = request.headers.Get("Origin");
    if (IsOriginOf(origin, public_address)) return false;

    // Sec-Fetch-Site is reliable even where a proxy rewrites Host. It is sent only over HTTPS and to localhost.
    if (const std::string_view site = request.headers.Get("Sec-Fetch-Site"); !site.empty()) {
        const bool follows_link = origin.empty() && request.headers.Get("Sec-Fetch-Dest") == "document";
        return site != "same-origin" && site != "none" && !follows_link;
    }
    if (origin.empty()) return false;
    // A proxy in front may have terminated the TLS connection, so a plain request can come from an HTTPS page.
    const std::string host(request.headers.Get("Host"));
    return !IsOriginOf(origin, "https://" + host) && (request.tls || !IsOriginOf(origin, "http://" + host));
}

bool IsByHttps(const http::Request& request, std::string_view public_address) {
    if (request.tls) return true;
    if (!public_address.starts_with("https://")) return false;
    if (const std::string_view origin = request.headers.Get("Origin"); !origin.empty())
        return origin.starts_with("https://");
    // Without an origin, it is a browser's GET, or a program. Only the Host tells whether that came through the proxy.
    return !request.headers.Get("Sec-Fetch-Site").empty() ||
           IsOriginOf(OriginOf(public_address), "https://" + std::string(request.headers.Get("Host")));
}

std::string ReachedAt(const http::Request& request, bool by_https) {
    if (std::string_view page = request.headers.Get("Referer"); !OriginOf(page).empty()) {
        page = page.substr(0, page.find_first_of("?#"));
        const std::size_t folder = page.rfind('/');
        return std::string(folder > page.find("://") + 2 ? page.substr(0, folder) : page);
    }
    if (const std::string_view origin = request.headers.Get("Origin"); !OriginOf(origin).empty())
        return std::string(origin);
    const std::string_view host = request.headers.Get("Host");
    return host.empty() ? "" : (by_https ? "https://" : "http://") + std::string(host);
}

}  // namespace api
