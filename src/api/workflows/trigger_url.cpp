#include "api/workflows/trigger_url.h"

#include <fmt/format.h>

#include "api/frame/links.h"
#include "workflows/document/node_types.h"

namespace api {

std::string ApiUrl(const config::CmdFlag& settings, std::string_view path) {
    std::string encoded;
    for (const char c : path) {
        if (c == '%' || c == '?' || c == '#') encoded += fmt::format("%{:02X}", int{c});
        else encoded += c;
    }
    return PublicLink(settings, encoded);
}

std::string TriggerUrl(const config::CmdFlag& settings, const workflows::NodeType& start,
                       std::string_view trigger_token) {
    // The token of an API is its method and its path.
    if (start.api) return ApiUrl(settings, trigger_token.substr(trigger_token.find(' ') + 1));
    if (!start.address.empty()) return PublicLink(settings, start.address + std::string(trigger_token));
    return {};
}

}  // namespace api
