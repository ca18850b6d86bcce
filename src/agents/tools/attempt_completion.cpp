/*
 * Registers the tool by which an agent hands over its reply: the trimmed `result` argument becomes
 * the observation, and the result is marked as a completion.
 */
#include "agents/tools/builtin_tools.h"
#include "base/text/values.h"

namespace agents {

void AddAttemptCompletion(Tools& tools, const BuiltinServices&) {
    // It captures nothing and uses no service, so the outcome depends on the call alone.
    const auto complete = [](const ToolContext&, const ToolCall& call) {
        ToolResult result{.observation = std::string(base::Trim(call.Str("result")))};
        result.isCompletion = true;
        return result;
    };
    tools.Register({.name = "attempt_completion",
                    .display = "Attempt Completion",
                    .isLifecycle = true,
                    .description = "Send your reply to the user. Put that reply in result. Use this for a direct "
                                   "answer as well as the outcome of a task.",
                    .params = {{"result", true, "", "The reply the user will see"}},
                    .run = complete});
}

}  // namespace agents
