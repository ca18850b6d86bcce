#pragma once

#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <mutex>
#include <stop_token>
#include <vector>

#include "accounts/projects/env_vars.h"
#include "config/settings.h"
#include "engine/factory.h"
#include "engine/pools.h"
#include "runs/bundle.h"
#include "runs/kept/local_variables.h"
#include "runs/runs.h"
#include "state/locks.h"

namespace engine {

// Runs the nodes of all runs: takes a queued instance, builds its node, runs it, records the outcome and queues its
// successors. "fast" and "standard" runs take the same steps.
class StandardEngine final : public runs::Driver, private runs::Observer {
public:
    // `services_end` is requested when the server begins to end, ahead of all that nodes work with.
    StandardEngine(runs::Bundle& runs, const Factory& factory, accounts::EnvVars& environment, state::Locks& locks,
                   std::stop_token services_end, const config::CmdFlag& flag);
    ~StandardEngine() override;

    void Drive(const runs::RunPtr& run, std::size_t instance) override;
    void Post(const runs::RunPtr& run, std::size_t instance) override;
    void CutOff(const runs::RunPtr& run, std::size_t instance) override;
    bool NeedsSlot(const workflows::Definition& definition) const override;
    int FreeSlots() const override { return standard_.FreeSlots(); }
    bool HasFewSlots(const std::string& project) override { return standard_.HasFew(project); }

    // Call before the server ends: no step with an effect begins any more, and those at work get a moment to end. Cut
    // off, a web request would fail its run, since nobody can tell what it has done. Runs on "fast" would be lost, so
    // those at work go on for that moment, and no other begins.
    void Drain();

    // About how many bytes the results of one run's loops may take of the memory that all runs share. Tests lower it.
    std::atomic<std::size_t> maxLoopBytes;

private:
    using Ready = std::vector<std::size_t>;

    void Cancelled(storage::Connection& connection, const runs::Cancellation& cancellation) override;

    void Drive(const runs::RunPtr& run, Ready ready);
    void PostToPool(const runs::RunPtr& run, std::size_t number, const workflows::Definition::Node& node);
    void DriveInPool(const runs::RunPtr& run, std::size_t number, bool has_effect, state::LockHandle turn);
    bool BeginEffect(const runs::Run& run);
    void EndEffect();
    void LimitTime(const runs::RunPtr& run);
    bool Claim(runs::Run& run, std::size_t number);
    void Step(const runs::RunPtr& run, std::size_t number, const std::stop_token& stop, Ready& ready);
    void StepHolding(const state::IDistributedLock& turn, const runs::RunPtr& run, std::size_t number, Ready& ready);
    std::optional<Outcome> Execute(runs::Run& run, std::size_t number, const std::stop_token& stop, bool& refused);
    std::unique_ptr<BaseApp> Build(runs::Run& run, std::size_t number, const std::stop_token& stop);
    bool Keep(runs::Run& run, std::size_t number, json::Value output, base::Time until);
    bool IsLeftToNextProcess(const Outcome& outcome) const;
    void Postpone(const runs::RunPtr& run, std::size_t number);
    void Record(const runs::RunPtr& run, std::size_t number, Outcome outcome, bool refused, Ready& ready);
    void Finish(runs::Run& run, std::size_t number, const Outcome& outcome, bool refused, Ready& ready);
    Pools& PoolsOf(const runs::Run& run) { return run.IsFast() ? fast_ : standard_; }

    runs::Runs& runs_;
    runs::OwnedRuns& owned_;
    runs::LocalVariables& variables_;
    const Factory& factory_;
    accounts::EnvVars& environment_;
    state::Locks& locks_;
    const std::chrono::seconds max_fast_run_time_;
    const std::stop_token services_end_;
    std::stop_source ending_;
    std::mutex drain_;
    std::condition_variable drained_;
    bool is_draining_ = false;
    bool is_drained_ = false;
    int effects_at_work_ = 0;
    Pools standard_;
    Pools fast_;
};

}  // namespace engine
