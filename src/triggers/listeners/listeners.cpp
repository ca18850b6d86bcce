#include "triggers/listeners/listeners.h"

#include <optional>

#include "base/log/log.h"
#include "workflows/document/live_start.h"

namespace triggers {
namespace {

using namespace std::chrono_literals;

// How long a change waits for the listeners that it stops, so that nothing starts by the old settings after it.
constexpr auto kStopTimeout = 3s;
constexpr auto kStartTimeout = 1s;

workflows::WorkflowData DocumentOf(const workflows::Workflow& workflow) try {
    return json::To<workflows::WorkflowData>(json::Parse(workflow.apps));
} catch (const base::Error& error) {
    base::log::Error("The stored document of workflow {} can't be read: {}", workflow.id, error.what());
    return {};
}

}  // namespace

Target TargetOf(const workflows::Workflow& workflow, const workflows::WorkflowData& document) {
    Target target{.workflowId = workflow.id, .project = workflow.project, .kind = workflow.triggerApp};
    const workflows::AppData* const node = workflows::LiveStart(document, workflow.triggerApp);
    if (!node) return target;
    target.node = node->name;
    target.settings = node->parameters.empty() && node->runtime ? node->runtime->parameters : node->parameters;
    return target;
}

Transport* Listeners::Find(const std::string& kind) const {
    const auto found = transports_.find(kind);
    return found == transports_.end() ? nullptr : found->second.get();
}

void Listeners::Prepare(workflows::Change& change) {
    Transport* const transport = change.IsLive() ? Find(change.after->triggerApp) : nullptr;
    if (!transport || !change.document) return;
    std::optional<PortAddress> current;
    if (const Transport* const before =
            change.before && change.before->enabled ? Find(change.before->triggerApp) : nullptr)
        current = before->PortOf(TargetOf(*change.before, change.oldDocument.value_or(workflows::WorkflowData())));
    transport->Check(TargetOf(*change.after, *change.document), current);
}

void Listeners::Write(storage::Connection& connection, const workflows::Change& change) {
    for (const auto& [kind, transport] : transports_) transport->Write(connection, change);
}

void Listeners::Follow(const workflows::Change& change) {
    const auto listens = [&](const auto& workflow) { return workflow && Find(workflow->triggerApp); };
    if (!listens(change.before) && !listens(change.after)) return;
    SyncAgain();
    // Whoever has switched it on may send the first message at once.
    const std::lock_guard lock(mutex_);
    if (const auto running = running_.find(change.Id()); running != running_.end())
        running->second.listener->HasBegun(kStartTimeout);
}

void Listeners::SyncAgain() {
    {
        const std::lock_guard lock(mutex_);
        if (!is_active_) return;
    }
    Sync();
}

void Listeners::Sync() {
    std::vector<std::string> kinds;
    for (const auto& [kind, transport] : transports_) kinds.push_back(kind);
    const std::lock_guard lock(mutex_);
    const std::vector<workflows::Workflow> enabled = workflows_.GetEnabled(kinds);
    is_active_ = true;
    std::map<std::int64_t, Wanted> wanted;
    for (const workflows::Workflow& workflow : enabled) wanted.emplace(workflow.id, WantedFor(workflow));
    FollowRows(std::move(wanted));
}

Listeners::Wanted Listeners::WantedFor(const workflows::Workflow& workflow) const {
    const auto known = running_.find(workflow.id);
    const bool is_known = known != running_.end() && known->second.source.md5 == workflow.md5;
    Target target = is_known ? known->second.listener->For() : TargetOf(workflow, DocumentOf(workflow));
    return {.source = {workflow.md5, Find(target.kind)->Credential(target)}, .target = std::move(target)};
}

void Listeners::Stop() {
    const std::lock_guard lock(mutex_);
    is_active_ = false;
    FollowRows(std::map<std::int64_t, Wanted>());
    stopping_.clear();
}

void Listeners::FollowRows(std::map<std::int64_t, Wanted> wanted) {
    for (auto next = running_.begin(); next != running_.end();) {
        const auto known = next++;
        const auto still = wanted.find(known->first);
        if (still != wanted.end() && still->second.source == known->second.source) continue;
        known->second.listener->RequestStop();
        if (!known->second.listener->Problem().empty()) problems_.Clear(known->first);
        stopping_.push_back(std::move(known->second.listener));
        running_.erase(known);
    }
    // A new listener may need the port of an old one.
    const auto end = std::chrono::steady_clock::now() + kStopTimeout;
    std::erase_if(stopping_, [&](const auto& listener) {
        const auto left = end - std::chrono::steady_clock::now();
        return listener->HasEnded(std::chrono::duration_cast<std::chrono::milliseconds>(left));
    });
    for (auto& [id, missing] : wanted) {
        if (running_.contains(id)) continue;
        Transport& transport = *Find(missing.target.kind);
        running_[id] = {.source = std::move(missing.source),
                        .listener = std::make_unique<Listener>(std::move(missing.target), transport, runs_, problems_)};
    }
    for (const auto& [id, running] : running_)
        if (const std::string problem = running.listener->Problem(); !problem.empty()) problems_.Set(id, problem);
}

}  // namespace triggers
