#pragma once

#include <cstdint>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "runs/live/run.h"
#include "runs/live/snapshot.h"
#include "runs/ownership/owned_runs.h"
#include "runs/records/run_signal.h"
#include "state/bundle.h"
#include "storage/database.h"
#include "workflows/definitions.h"

namespace runs {

// Reads single runs, wherever they are: in this process's memory, in their rows, or in the memory of another process.
// What it tells is durable.
class RunReader {
public:
    RunReader(storage::Databases& databases, workflows::Definitions& definitions, state::Bundle& state,
              OwnedRuns& owned)
        : databases_(databases), definitions_(definitions), state_(state), owned_(owned) {}

    // Nothing when the project has no such run.
    std::optional<Snapshot> GetExecutionById(const std::string& project, const std::string& uid,
                                             Detail detail = Detail::Record);
    // Of a run that has rows.
    std::optional<Beginning> FindBeginning(const std::string& project, const std::string& uid);
    // Some outputs of a node as JSON, one after the other: of its pass `first`, counted from 0, and of those behind it.
    // Throws Error when the project has no such run, or the node no such pass.
    void ReadOutputs(const std::string& project, const std::string& uid, const std::string& node, std::size_t first,
                     std::size_t count, const std::function<void(std::string)>& take);
    // The run if it is in this process's memory, else loaded from its rows, else null.
    RunPtr Load(const std::string& project, const std::string& uid);
    // The run that this instance of a node has started.
    std::optional<SubExecution> GetSubExecution(const InstanceKey& parent);
    // Runs of the workflow that no process of a cluster has room for yet.
    std::int64_t CountUnclaimed(const std::string& project, std::int64_t workflow_id);

    // A "fast" run lives only in the process that accepted it, which its uid names. A question to that process is a
    // signal for the run, or names what to read of it. "" when there is no such process, or no such run.
    std::string AskAcceptor(const RunSignal& question);
    // What such a question asks to read; nothing for a signal.
    std::optional<std::string> Answer(const RunSignal& question);
    std::optional<Snapshot> ReadHere(const std::string& project, const std::string& uid, Detail detail);

private:
    bool MayRead(const RunPtr& run);
    bool ReadOutputsHere(const RunSignal& first, std::size_t count, const std::function<void(std::string)>& take);

    storage::Databases& databases_;
    workflows::Definitions& definitions_;
    state::Bundle& state_;
    OwnedRuns& owned_;
    std::mutex mutex_;
    std::set<std::int64_t> awaited_;  // the members for whose answer a thread waits longer than usual
};

}  // namespace runs
