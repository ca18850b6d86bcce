#include "api/workflows/trigger_url.h"

#include "api/frame/links.h"

namespace api {

std::string TriggerUrl(const config::CmdFlag& settings, std::string_view trigger_app, std::string_view trigger_token) {
    // The token of an API is its method and its path.
    if (trigger_app == "sync-api" || trigger_app == "async-api")
        return PublicLink(settings, trigger_token.substr(trigger_token.find(' ') + 1));
    if (trigger_app == "mcp-trigger") return PublicLink(settings, "/v1/workflow/mcp/" + std::string(trigger_token));
    return {};
}

}  // namespace api
