/*
 * Registers a lifecycle tool whose run does nothing but return a result with isEndSession set;
 * ending the session is left to whoever reads that flag, and no service or argument is needed.
 */
#include "agents/tools/builtin_tools.h"

namespace agents {

void AddEndSession(Tools& tools, const BuiltinServices&) {
    const auto end = [](const ToolContext&, const ToolCall&) {
        ToolResult result;
        result.isEndSession = true;
        return result;
    };
    tools.Register({.name = "end_session",
                    .display = "End Session",
                    .isLifecycle = true,
                    .description = "End the current session. Use this when the user asks to stop or end the "
                                   "conversation.",
                    .run = end});
}

}  // namespace agents
