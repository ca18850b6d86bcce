#include "agents/tools/platform/secrets.h"

#include <algorithm>
#include <optional>
#include <span>
#include <string_view>

namespace agents {
namespace {

// The arguments of a tool that may be shown; nothing for a tool that takes no secrets. A model may also misspell the
// argument that holds the secret, so all others count as one.
std::optional<std::span<const std::string_view>> ShownArguments(std::string_view tool) {
    static constexpr std::string_view kOfCredential[] = {"id", "name", "desc", "template", "default"};
    static constexpr std::string_view kOfVariable[] = {"key", "type"};
    if (tool == "create_credential" || tool == "modify_credential") return kOfCredential;
    if (tool == "create_env_variable" || tool == "modify_env_variable") return kOfVariable;
    return std::nullopt;
}

}  // namespace

ToolCall WithoutSecrets(ToolCall call) {
    const auto shown = ShownArguments(call.name);
    if (!shown) return call;
    call.written.clear();
    for (auto& [name, value] : call.args)
        if (std::ranges::find(*shown, std::string_view(name)) == shown->end()) value = kRedacted;
    return call;
}

std::string SummaryWithoutSecrets(const ToolCall& call, const ToolResult& result) {
    return ShownArguments(call.name) ? WithoutSecrets(call).ArgsJson() : result.argsSummary;
}

}  // namespace agents
