/*
 * Sends each job to a pool of threads and counts the slots that jobs take. Post gets the pool from
 * Of, which makes it on first use, and a slot counts from posting until the job is gone, so queued
 * jobs count as well.
 */
#include "engine/pools.h"

namespace engine {
namespace {

// Flow steps wait for nothing but the server's own database.
constexpr int kMaxFlowThreads = 32;

}  // namespace

Pools::Pools(std::string engine, int max_parallel)
    : engine_(std::move(engine)), max_parallel_(max_parallel), flow_(engine_, kMaxFlowThreads) {}

void Pools::Post(const workflows::NodeType& type, std::int64_t agent_depth, const std::string& project,
                 std::function<void()> job) {
    FairWorkers* const workers = Of(type, agent_depth);
    if (!workers) return flow_.Post(std::move(job));
    if (!TakesSlot(type)) return workers->Post(project, std::move(job));
    CountSlot(project, 1);
    // The deleter runs even for a null pointer, once the last copy of the job is destroyed, so the
    // slot comes back whether the job ran or was dropped.
    const std::shared_ptr<void> slot(nullptr, [this, project](void*) { CountSlot(project, -1); });
    workers->Post(project, [slot, job = std::move(job)] { job(); });
}

void Pools::CountSlot(const std::string& project, int change) {
    taken_slots_ += change;
    const std::lock_guard lock(mutex_);
    if ((slots_by_project_[project] += change) == 0) slots_by_project_.erase(project);
}

bool Pools::HasFew(const std::string& project) {
    const std::lock_guard lock(mutex_);
    const auto slots = slots_by_project_.find(project);
    // Whole division: with 12 parallel nodes the share is 2, so a project with one slot still
    // passes.
    return slots == slots_by_project_.end() || slots->second < max_parallel_ / 5;
}

FairWorkers* Pools::Of(const workflows::NodeType& type, std::int64_t agent_depth) {
    if (type.pool.empty() && type.effect != "outside") return nullptr;
    std::string name = type.pool.empty() ? type.effect : type.pool;
    if (agent_depth > 0 && !type.pool.empty()) name += std::to_string(agent_depth);
    const int size = type.poolSize > 0 ? type.poolSize : max_parallel_;
    const std::lock_guard lock(mutex_);
    if (const auto known = named_.find(name); known != named_.end()) return &known->second;
    if (stopped_) return nullptr;
    return &named_.try_emplace(name, engine_.substr(0, 1) + "-" + name, size).first->second;
}

void Pools::Stop() {
    flow_.Stop();
    {
        const std::lock_guard lock(mutex_);
        stopped_ = true;
    }
    // The mutex is free here because jobs that end take it in CountSlot; stopped_ already keeps
    // named_ from growing.
    for (auto& [name, workers] : named_) workers.Stop();
}

}  // namespace engine
