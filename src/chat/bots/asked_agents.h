#pragma once

#include <cstdint>
#include <functional>
#include <set>
#include <string>

#include "base/time.h"

namespace runs {
class Run;
class Runs;
}  // namespace runs
namespace workflows {
class Definitions;
class Workflows;
struct AppData;
struct Workflow;
}  // namespace workflows

namespace chat {

// Agents that people ask. On each platform, one takes a single question of a conversation at a time: it would answer a
// second one together with the first, and then the first again.
class AskedAgents {
public:
    AskedAgents(workflows::Workflows& workflows, workflows::Definitions& definitions, runs::Runs& runs)
        : workflows_(workflows), definitions_(definitions), runs_(runs) {}

    // Also in those that the workflow calls and waits for.
    bool AreIn(const workflows::Workflow& workflow);
    using Visit = std::function<void(const workflows::AppData& agent)>;
    void ForEachIn(const workflows::Workflow& workflow, const Visit& visit);
    // Whether an agent in this run, or in one that it has called, has yet to answer what somebody has asked then.
    // Nobody waits for ever.
    bool AreThinking(const std::string& project, const std::string& run, base::Time asked);

private:
    void ForEachIn(const workflows::Workflow& workflow, const Visit& visit, std::set<std::int64_t>& seen);
    // How far the agents of a run are: one of several that is at work counts before those that are done.
    enum class Progress : std::uint8_t { NotBegun, Done, AtWork };
    Progress ProgressOf(const runs::Run& run);

    workflows::Workflows& workflows_;
    workflows::Definitions& definitions_;
    runs::Runs& runs_;
};

}  // namespace chat
