#include "engine/engine.h"

#include "base/log.h"
#include "engine/failure.h"
#include "engine/successors.h"
#include "runs/live/document.h"

namespace engine {
namespace {

using namespace std::chrono_literals;
using runs::Ledger;
using runs::Status;

// "fast" runs do short work; longer ones belong to "standard", which survives a restart.
constexpr std::int64_t kMaxFastCost = 60'000;
// A run keeps what each step got and gave, so one that goes round without end would take all memory.
constexpr std::size_t kMaxSteps = 1'000'000;
// After so many steps a run lets its thread go until what it has done is stored: an endless one must neither fill the
// memory nor hold up the end of the server.
constexpr int kStepsInOneGo = 1000;

constexpr auto kOutagePause = 500ms;

const workflows::Definition::Node& NodeOf(runs::Run& run, std::size_t number) {
    const std::lock_guard lock(run.mutex);
    return run.NodeOf(run.At(number));
}

bool NeedsWorker(const workflows::Definition::Node& node) {
    return node.type && (!node.type->effect.empty() || !node.type->pool.empty()) && !node.app->isIgnore;
}

}  // namespace

StandardEngine::StandardEngine(runs::Runs& runs, const Factory& factory, accounts::EnvVars& environment,
                               state::Locks& locks, const config::CmdFlag& flag)
    : runs_(runs),
      factory_(factory),
      environment_(environment),
      locks_(locks),
      max_fast_run_time_(flag.fastWorkflowMaxExecTime),
      standard_("standard", static_cast<int>(flag.maxAppInstParallel)),
      fast_("fast", static_cast<int>(flag.maxAppInstParallel) * 10) {}

// Steps that run may end; what is left goes on after the next start.
StandardEngine::~StandardEngine() {
    ending_.request_stop();
    standard_.Stop();
    fast_.Stop();
    runs_.End();
}

void StandardEngine::Drive(const runs::RunPtr& run, std::size_t instance) { Drive(run, Ready{instance}); }

void StandardEngine::Post(const runs::RunPtr& run, std::size_t instance) {
    PoolsOf(*run).Flow().Post([this, run, instance] { Drive(run, Ready{instance}); });
}

// Flow nodes run one after another in this thread. Those that may take time get a worker each.
void StandardEngine::Drive(const runs::RunPtr& run, Ready ready) {
    int steps = 0;
    for (std::size_t next = 0; next < ready.size();) {
        const std::size_t number = ready[next++];
        if (const auto& node = NodeOf(*run, number); NeedsWorker(node)) {
            PostToPool(run, number, node);
            continue;
        }
        if (!Claim(*run, number)) continue;
        Step(run, number, ready);
        if (++steps < kStepsInOneGo) continue;
        ready.erase(ready.begin(), ready.begin() + static_cast<std::ptrdiff_t>(next));
        return runs_.Save(run, [this, run, rest = std::move(ready)] {
            for (const std::size_t waiting : rest) Post(run, waiting);
        });
    }
}

void StandardEngine::PostToPool(const runs::RunPtr& run, std::size_t number, const workflows::Definition::Node& node) {
    const auto begin = [this, run, number, &type = *node.type](const state::LockHandle& turn) {
        PoolsOf(*run).Of(type).Post([this, run, number, &type, turn]() mutable {
            DriveInPool(run, number, !type.effect.empty(), std::move(turn));
        });
    };
    if (!node.app->enableDistributedLock) return begin(nullptr);
    // Such a node works for one run of its workflow at a time.
    locks_.Lock(fmt::format("rdl#{}#{}", run->Record().workflowId, node.app->instId), ending_.get_token(), begin);
}

// Before a node with an effect begins, it is written down that it does: after a crash nobody could tell otherwise
// whether it ran.
void StandardEngine::DriveInPool(const runs::RunPtr& run, std::size_t number, bool has_effect, state::LockHandle turn) {
    if (!Claim(*run, number) || (has_effect && !runs_.SaveNow(run))) return;
    Ready follows;
    Step(run, number, follows);
    turn.reset();
    Drive(run, std::move(follows));
    // Other branches may wait for days, and until it is stored a crash would make a failure of what it did.
    if (has_effect) runs_.Save(run);
}

bool StandardEngine::Claim(runs::Run& run, std::size_t number) {
    const std::lock_guard lock(run.mutex);
    if (!run.ledger.Claim(number)) return false;
    const base::Time now = base::Now();
    if (run.status == Status::Todo) {
        run.status = Status::Doing;
        run.startAt = now;
        run.MarkDirty();
    }
    runs::Instance& instance = run.At(number);
    instance.status = Status::Doing;
    if (instance.startAt == base::Time{}) instance.startAt = now;
    run.Change(number);
    return true;
}

void StandardEngine::Step(const runs::RunPtr& run, std::size_t number, Ready& ready) {
    bool refused = false;
    std::optional<Outcome> outcome = Execute(*run, number, refused);
    if (!outcome && Postpone(run, number)) return;
    Record(run, number, std::move(outcome).value_or(Outcome{}), refused, ready);
}

// False when the instance was cancelled meanwhile.
bool StandardEngine::Postpone(const runs::RunPtr& run, std::size_t number) {
    {
        const std::lock_guard lock(run->mutex);
        if (run->ledger.IsCancelled(number)) return false;
        run->ledger.Requeue(number);
        run->Change(number);
    }
    runs_.PostAt(run, number, base::Now() + kOutagePause);
    return true;
}

// Nothing when the server's own database is away and the step can safely be repeated later.
// `refused`: the node can't even be built. That is the author's mistake and goes past the node's failure policy.
std::optional<Outcome> StandardEngine::Execute(runs::Run& run, std::size_t number, bool& refused) {
    Outcome failure{.kind = Outcome::Kind::Failed, .error = "unknown failure"};
    std::unique_ptr<BaseApp> node;
    try {
        node = Build(run, number);
        return node ? node->Run() : Outcome{};
    } catch (const storage::Unavailable& outage) {
        const bool may_have_acted = node && NodeOf(run, number).type->effect == "outside";
        if (!run.IsFast() && !may_have_acted) return std::nullopt;
        base::log::Error("[{}] {}: {}", run.Uid(), outage.what(), outage.Cause());
        failure.error = outage.what();
        return failure;
    } catch (const base::Error& error) {
        if (!error.Cause().empty()) base::log::Error("[{}] {}: {}", run.Uid(), error.what(), error.Cause());
        failure.error = error.what();
    } catch (const std::exception& error) {
        failure.error = error.what();
    } catch (...) {
    }
    refused = node == nullptr;
    return failure;
}

// Null for one that is skipped.
std::unique_ptr<BaseApp> StandardEngine::Build(runs::Run& run, std::size_t number) {
    runs::Instance* instance = nullptr;
    const json::Object* parameters = nullptr;
    {
        const std::lock_guard lock(run.mutex);
        if (run.IsFast() && (run.cost > kMaxFastCost || base::Now() - run.startAt > max_fast_run_time_))
            base::ThrowInvalid("the run takes too long for the engine \"fast\": use \"standard\"");
        if (run.Instances().size() > kMaxSteps)
            base::ThrowInvalid("the run has taken a million steps: does it ever end?");
        instance = &run.At(number);
        const auto& node = run.NodeOf(*instance);
        if (node.app->isIgnore) return nullptr;
        if (!node.expressions.empty())
            instance->parameters = ParseAppParameters({.run = run, .instance = *instance, .environment = environment_});
        parameters = instance->parameters ? &*instance->parameters : &node.parameters;
    }
    return factory_.NewApp({.run = run, .instance = *instance, .parameters = *parameters});
}

void StandardEngine::Record(const runs::RunPtr& run, std::size_t number, Outcome outcome, bool refused, Ready& ready) {
    bool closes = false;
    base::Time until;
    const runs::Instance* ended = nullptr;
    {
        const std::lock_guard lock(run->mutex);
        runs::Instance& instance = run->At(number);
        const workflows::AppData& app = *run->NodeOf(instance).app;
        const workflows::ErrorHandler& handler = app.errorHandler;
        const base::Time now = base::Now();
        run->Change(number);

        const bool failed = outcome.kind == Outcome::Kind::Failed;
        bool waits = outcome.kind == Outcome::Kind::Waits;
        if (failed && !refused && handler.operation == "retry" && instance.tries < handler.retryCount) {
            ++instance.tries;
            waits = true;
            outcome.until =
                now + std::chrono::seconds(std::clamp<std::int64_t>(handler.retryInterval, 0, 1'000'000'000));
        }
        // A run that was stopped, or a race that was lost, while the node was at work: its word comes too late.
        const bool cancelled = run->ledger.IsCancelled(number);
        if (!cancelled) instance.output = std::move(outcome.output);
        if (waits && !cancelled) {
            instance.until = outcome.until;
            if (run->ledger.Park(number)) until = instance.until;
            else ready.push_back(number);
        } else {
            if (!cancelled) {
                instance.endAt = now;
                run->cost += instance.Cost();
                if (refused) {
                    instance.status = Status::Error;
                    instance.error = fmt::format("NewApp {} error:{}", ToStringDesc(runs::WithRuntime(*run, instance)),
                                                 outcome.error);
                    FailRun(*run, instance.error);
                } else if (failed && handler.operation != "ignore") {
                    instance.status = Status::Error;
                    RouteFailure(*run, instance, outcome.error, ready);
                } else {
                    instance.status = app.isIgnore ? Status::Ignore : failed ? Status::Error : Status::Done;
                    instance.error = failed ? outcome.error : std::string();
                    CancelRivals(*run, number);
                    if (outcome.kind != Outcome::Kind::BranchEnds)
                        QueueSuccessors(*run, number, outcome, factory_, environment_, ready);
                }
            }
            closes = run->ledger.Finish(number);
            ended = &instance;
        }
    }
    if (ended) runs_.NodeRan(*run, *ended);
    if (closes) return runs_.Close(run);
    if (ended) return;
    // It waits, and whoever shall wake it may know of it only when it is stored.
    runs_.Save(run);
    if (until != base::Time{}) runs_.WakeAt(run, number, until);
}

void StandardEngine::CutOff(const runs::RunPtr& run, std::size_t instance) {
    standard_.Flow().Post([this, run, instance] {
        Ready ready;
        Record(run, instance, {.kind = Outcome::Kind::Failed, .error = "interrupted by a restart of the server"}, false,
               ready);
        Drive(run, std::move(ready));
    });
}

}  // namespace engine
