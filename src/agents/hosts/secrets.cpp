#include "agents/hosts/secrets.h"

namespace agents {
namespace {

bool HasSecrets(const ToolCall& call) { return call.name == "create_credential" || call.name == "modify_credential"; }

}  // namespace

ToolCall WithoutSecrets(ToolCall call) {
    if (HasSecrets(call) && call.args.contains("parameters")) call.args["parameters"] = kRedacted;
    return call;
}

std::string SummaryWithoutSecrets(const ToolCall& call, const ToolResult& result) {
    return HasSecrets(call) ? WithoutSecrets(call).ArgsJson() : result.argsSummary;
}

}  // namespace agents
