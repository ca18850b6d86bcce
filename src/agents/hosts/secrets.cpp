/*
 * Blacks out the arguments of calls that create or change a credential, in a copy of the call and
 * in its summary; other calls pass unchanged.
 */
#include "agents/hosts/secrets.h"

#include <algorithm>
#include <iterator>

namespace agents {
namespace {

bool HasSecrets(const ToolCall& call) { return call.name == "create_credential" || call.name == "modify_credential"; }

// A model may also misspell the argument that holds the secret.
bool MayBeShown(std::string_view argument) {
    static constexpr std::string_view kShown[] = {"id", "name", "desc", "template", "default"};
    return std::ranges::find(kShown, argument) != std::end(kShown);
}

}  // namespace

ToolCall WithoutSecrets(ToolCall call) {
    if (!HasSecrets(call)) return call;
    for (auto& [name, value] : call.args)
        if (!MayBeShown(name)) value = kRedacted;
    return call;
}

// The tool's own summary could repeat the secret, so it is rebuilt from the redacted arguments.
std::string SummaryWithoutSecrets(const ToolCall& call, const ToolResult& result) {
    return HasSecrets(call) ? WithoutSecrets(call).ArgsJson() : result.argsSummary;
}

}  // namespace agents
