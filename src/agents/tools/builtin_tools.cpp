#include "agents/tools/builtin_tools.h"

// Declares the function of a tool's file and calls it.
#define ADD(tool)                                         \
    void Add##tool(Tools& tools, const BuiltinServices&); \
    Add##tool(tools, services)

namespace agents {

void AddBuiltinTools(Tools& tools, const BuiltinServices& services) {
    ADD(Read);
    ADD(Edit);
    ADD(Write);
    ADD(Bash);
    ADD(AttemptCompletion);
    ADD(EndSession);
    ADD(AskFollowupQuestion);
    ADD(SendLocalFile);
    ADD(SearchKnowledge);
    ADD(WebSearch);
}

}  // namespace agents
