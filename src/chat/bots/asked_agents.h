#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>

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
    // Whether an agent in this run, or in one that it has called, has yet to answer what somebody has asked, or its
    // question still waits for its turn. Nobody waits for ever.
    bool AreThinking(const std::string& project, const std::string& run);
    // Whether it had yet to do so when this run was stopped.
    bool WereThinking(const runs::Run& stopped);

private:
    void ForEachIn(const workflows::Workflow& workflow, const Visit& visit, std::set<std::int64_t>& seen);
    // The workflow that this node calls and waits for.
    std::optional<workflows::Workflow> CalledBy(const workflows::AppData& node, const std::string& project);
    // What a run's agents still have to do: nothing, what a step that is open leads to, or their own work.
    enum class Work : std::uint8_t { None, ToCome, Begun };
    Work WorkOf(const runs::Run& run, bool leads_to_agent = false);

    workflows::Workflows& workflows_;
    workflows::Definitions& definitions_;
    runs::Runs& runs_;
};

}  // namespace chat
