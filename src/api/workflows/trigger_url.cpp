#include "api/workflows/trigger_url.h"

#include <fmt/format.h>

#include <algorithm>

#include "config/links.h"
#include "http/message.h"
#include "workflows/document/node_types.h"
#include "workspace/forms/forms.h"

namespace api {

std::string ApiUrl(const config::CmdFlag& settings, std::string_view path) {
    std::string encoded;
    for (const char c : path) {
        if (c == '%' || c == '?' || c == '#' || c == ' ') encoded += fmt::format("%{:02X}", int{c});
        else encoded += c;
    }
    return config::PublicLink(settings, encoded);
}

std::string TriggerUrl(const config::CmdFlag& settings, workspace::Forms& forms, const workflows::NodeType& start,
                       std::int64_t workflow_id, std::string_view trigger_token) {
    // The token of an API is its method and its path.
    if (start.api) return ApiUrl(settings, trigger_token.substr(trigger_token.find(' ') + 1));
    if (!start.address.empty()) return config::PublicLink(settings, start.address + std::string(trigger_token));
    if (std::ranges::find(start.settings, "form", &workflows::NodeSetting::kind) == start.settings.end()) return {};
    const auto link = forms.GetWorkflowFormTriggerMap(workflow_id);
    if (!link) return {};
    return config::PublicLink(settings, fmt::format("/#/form?uid={}&workflowId={}&instId={}", link->formUid,
                                                    workflow_id, http::EncodePercent(link->nodeId)));
}

}  // namespace api
