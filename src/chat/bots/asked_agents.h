#pragma once

#include <string>

#include "base/time.h"

namespace ai {
class ChatHistory;
}
namespace runs {
class Runs;
}
namespace workflows {
class Definitions;
struct Workflow;
}  // namespace workflows

namespace chat {

// Agents that people ask. On each platform, one takes a single question of a conversation at a time: it would answer a
// second one together with the first, and then the first again.
class AskedAgents {
public:
    AskedAgents(workflows::Definitions& definitions, runs::Runs& runs, ai::ChatHistory& history)
        : definitions_(definitions), runs_(runs), history_(history) {}

    bool AreIn(const workflows::Workflow& workflow);
    // Whether an agent in this run has yet to answer what somebody has asked then. Nobody waits for ever.
    bool AreThinking(const std::string& project, const std::string& run, base::Time asked);

private:
    workflows::Definitions& definitions_;
    runs::Runs& runs_;
    ai::ChatHistory& history_;
};

}  // namespace chat
