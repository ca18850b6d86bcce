/*
 * Follows a run to those it has called, by the uid that a calling step leaves in its output. The
 * uids are gathered under the run's lock, which is released before the reader loads the runs.
 */
#include "chat/bots/called_runs.h"

#include <mutex>
#include <string>

#include "runs/run_reader.h"

namespace chat {
namespace {

std::vector<std::string> CalledUids(const runs::Run& run) {
    std::vector<std::string> uids;
    const std::lock_guard lock(run.mutex);
    for (const runs::Instance& each : run.Instances())
        if (std::string uid = CalledRunOf(run, each); !uid.empty()) uids.push_back(std::move(uid));
    return uids;
}

}  // namespace

std::string CalledRunOf(const runs::Run& run, const runs::Instance& step) {
    // Other kinds of node may have an output with the same key, which would not mean a call.
    if (run.NodeOf(step).type->key != kWorkflowCall) return "";
    const json::Object* const output = step.output ? step.output->if_object() : nullptr;
    const json::Value* const uid = output ? output->if_contains("childExecutionUid") : nullptr;
    return uid && uid->is_string() ? std::string(uid->get_string()) : "";
}

// A uid for which the reader finds no run is left out, so the result can be shorter than the
// number of calls.
std::vector<runs::RunPtr> CalledRuns(runs::RunReader& reader, const runs::Run& run) {
    std::vector<runs::RunPtr> called;
    for (const std::string& uid : CalledUids(run))
        if (runs::RunPtr found = reader.Load(run.Record().project, uid)) called.push_back(std::move(found));
    return called;
}

}  // namespace chat
