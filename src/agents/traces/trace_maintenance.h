#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <optional>
#include <stop_token>

#include "accounts/data_owners.h"
#include "agents/traces/agent_traces.h"
#include "base/files/paths.h"
#include "config/settings.h"
#include "runs/records/retention.h"
#include "state/duty.h"
#include "state/locks.h"

namespace agents {

// Ends the traces of runs that were cut off, and deletes old ones. One process of the installation does it.
class TraceMaintenance final : public accounts::DataOwner {
public:
    TraceMaintenance(const config::CmdFlag& settings, storage::Databases& databases, state::Locks& locks,
                     AgentTraces& traces, const std::filesystem::path& server_folder)
        : settings_(settings),
          databases_(databases),
          locks_(locks),
          traces_(traces),
          spaces_(server_folder / "space") {}

    // Only the scheduling role begins.
    void Start();
    void Stop() { duty_.reset(); }

    // A trace that is "running" while nobody holds its lock was cut off: its process was killed.
    void EndInterrupted();
    // What began over 30 days ago, and what belongs to deleted conversations. Conversations themselves don't expire.
    // What was said in runs without a row goes earlier where their project keeps its runs for less.
    void DeleteOld(const std::stop_token& stop);
    // What was said in a run goes with it; figures stay until they are old.
    void ForgetElsewhere(const std::string& project, std::span<const accounts::OldRun> runs) override;

private:
    void RunAgentTraceMaintenance(const std::stop_token& stop);
    void ForgetWords(const std::string& project, const std::string& trace);
    void ForgetExpired(const std::stop_token& stop);
    void PruneExports() const;
    void InSpace(const std::string& project, const std::function<void(const base::Folder&)>& work) const;

    const config::CmdFlag& settings_;
    storage::Databases& databases_;
    state::Locks& locks_;
    AgentTraces& traces_;
    const base::Folder spaces_;
    runs::Retention retention_{databases_};
    std::chrono::steady_clock::time_point next_;  // when to delete
    std::optional<state::Duty> duty_;
};

}  // namespace agents
