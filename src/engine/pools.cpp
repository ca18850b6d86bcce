#include "engine/pools.h"

namespace engine {
namespace {

// Flow steps wait for nothing but the server's own database.
constexpr int kMaxFlowThreads = 32;

}  // namespace

Pools::Pools(std::string engine, int max_parallel)
    : engine_(std::move(engine)), max_parallel_(max_parallel), flow_(engine_, kMaxFlowThreads) {}

void Pools::Post(const workflows::NodeType& type, std::int64_t agent_depth, std::function<void()> job) {
    if (!TakesSlot(type)) return Of(type, agent_depth).Post(std::move(job));
    ++taken_slots_;
    const std::shared_ptr<void> slot(nullptr, [this](void*) { --taken_slots_; });
    Of(type, agent_depth).Post([slot, job = std::move(job)] { job(); });
}

base::Workers& Pools::Of(const workflows::NodeType& type, std::int64_t agent_depth) {
    if (type.pool.empty() && type.effect != "outside") return flow_;
    std::string name = type.pool.empty() ? type.effect : type.pool;
    if (agent_depth > 0 && !type.pool.empty()) name += std::to_string(agent_depth);
    const int size = type.poolSize > 0 ? type.poolSize : max_parallel_;
    const std::lock_guard lock(mutex_);
    if (const auto known = named_.find(name); known != named_.end()) return known->second;
    if (stopped_) return flow_;
    return named_.try_emplace(name, engine_.substr(0, 1) + "-" + name, size).first->second;
}

void Pools::Stop() {
    flow_.Stop();
    {
        const std::lock_guard lock(mutex_);
        stopped_ = true;
    }
    for (auto& [name, workers] : named_) workers.Stop();
}

}  // namespace engine
