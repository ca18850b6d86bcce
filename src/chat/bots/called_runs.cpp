#include "chat/bots/called_runs.h"

#include <mutex>
#include <string>

#include "runs/run_reader.h"

namespace chat {
namespace {

std::vector<std::string> CalledUids(const runs::Run& run) {
    std::vector<std::string> uids;
    const std::lock_guard lock(run.mutex);
    for (const runs::Instance& each : run.Instances()) {
        if (run.NodeOf(each).type->key != kWorkflowCall) continue;
        const json::Object* const output = each.output ? each.output->if_object() : nullptr;
        const json::Value* const uid = output ? output->if_contains("childExecutionUid") : nullptr;
        if (uid && uid->is_string()) uids.emplace_back(uid->get_string());
    }
    return uids;
}

}  // namespace

std::vector<runs::RunPtr> CalledRuns(runs::RunReader& reader, const runs::Run& run) {
    std::vector<runs::RunPtr> called;
    for (const std::string& uid : CalledUids(run))
        if (runs::RunPtr found = reader.Load(run.Record().project, uid)) called.push_back(std::move(found));
    return called;
}

}  // namespace chat
