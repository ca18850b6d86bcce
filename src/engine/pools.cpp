#include "engine/pools.h"

namespace engine {
namespace {

// Flow steps wait for nothing but the server's own database.
constexpr int kMaxFlowThreads = 32;

}  // namespace

Pools::Pools(std::string engine, int max_parallel)
    : engine_(std::move(engine)), max_parallel_(max_parallel), flow_(engine_, kMaxFlowThreads) {}

void Pools::Post(const workflows::NodeType& type, std::function<void()> job) {
    if (!TakesSlot(type)) return Of(type).Post(std::move(job));
    ++taken_slots_;
    const std::shared_ptr<void> slot(nullptr, [this](void*) { --taken_slots_; });
    Of(type).Post([slot, job = std::move(job)] { job(); });
}

base::Workers& Pools::Of(const workflows::NodeType& type) {
    if (type.pool.empty() && type.effect != "outside") return flow_;
    const std::string& name = type.pool.empty() ? type.effect : type.pool;
    const std::lock_guard lock(mutex_);
    if (const auto known = named_.find(name); known != named_.end()) return known->second;
    if (stopped_) return flow_;
    return named_.try_emplace(name, engine_.substr(0, 1) + "-" + name, max_parallel_).first->second;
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
