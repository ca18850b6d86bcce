#include "engine/engine.h"

#include "base/log.h"
#include "engine/failure.h"
#include "engine/successors.h"
#include "runs/document.h"

namespace engine {
namespace {

using namespace std::chrono_literals;
using runs::Ledger;
using runs::Status;

// "fast" runs do short work; longer ones belong to "standard", which survives a restart.
constexpr std::int64_t kMostFastCost = 60'000;
// A run keeps what each step got and gave, so one that goes round without end would take all memory.
constexpr std::size_t kMostSteps = 1'000'000;
// After so many steps a run lets its thread go until what it has done is stored: an endless one must neither fill the
// memory nor hold up the end of the server.
constexpr int kStepsInOneGo = 1000;

[[noreturn]] void Refuse(std::string reason) { throw base::Error(base::codes::kInvalidParams, std::move(reason)); }

bool TouchesOutside(runs::Run& run, std::size_t number) {
    const std::lock_guard lock(run.mutex);
    const auto& node = run.NodeOf(run.At(number));
    return node.type && !node.type->effect.empty() && !node.app->isIgnore;
}

}  // namespace

StandardEngine::StandardEngine(runs::Runs& runs, const Factory& factory, accounts::EnvVars& environment,
                               state::Locks& locks, const config::CmdFlag& flag)
    : runs_(runs),
      factory_(factory),
      environment_(environment),
      locks_(locks),
      longest_fast_run_(flag.fastWorkflowMaxExecTime),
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
    WorkersOf(*run).Post([this, run, instance] { Drive(run, Ready{instance}); });
}

// Flow nodes run one after another in this thread. Those that touch anything outside the run get a worker each.
void StandardEngine::Drive(const runs::RunPtr& run, Ready ready) {
    int steps = 0;
    for (std::size_t next = 0; next < ready.size();) {
        const std::size_t number = ready[next++];
        if (TouchesOutside(*run, number)) {
            PostOutside(run, number);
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

// Some nodes work for one run of their workflow at a time.
void StandardEngine::PostOutside(const runs::RunPtr& run, std::size_t number) {
    const auto begin = [this, run, number](const state::Held& turn) {
        WorkersOf(*run).Post([this, run, number, turn]() mutable { DriveOutside(run, number, std::move(turn)); });
    };
    std::string name;
    {
        const std::lock_guard lock(run->mutex);
        const workflows::AppData& app = *run->NodeOf(run->At(number)).app;
        if (app.enableDistributedLock) name = fmt::format("rdl#{}#{}", run->About().workflowId, app.instId);
    }
    if (name.empty()) begin(nullptr);
    else locks_.Lock(name, ending_.get_token(), begin);
}

// Before such a node begins, it is written down that it does: after a crash nobody could tell otherwise whether it ran.
void StandardEngine::DriveOutside(const runs::RunPtr& run, std::size_t number, state::Held turn) {
    if (!Claim(*run, number) || !runs_.SaveNow(run)) return;
    Ready follows;
    Step(run, number, follows);
    turn.reset();
    Drive(run, std::move(follows));
    // Other branches may wait for days, and until it is stored a crash would make a failure of what it did.
    runs_.Save(run);
}

bool StandardEngine::Claim(runs::Run& run, std::size_t number) {
    const std::lock_guard lock(run.mutex);
    if (!run.ledger.Claim(number)) return false;
    const base::Time now = base::Now();
    if (run.status == Status::Todo) {
        run.status = Status::Doing;
        run.startAt = now;
        run.ChangeSelf();
    }
    runs::Instance& instance = run.At(number);
    instance.status = Status::Doing;
    if (instance.startAt == base::Time{}) instance.startAt = now;
    run.Change(number);
    return true;
}

void StandardEngine::Step(const runs::RunPtr& run, std::size_t number, Ready& ready) {
    bool refused = false;
    Outcome outcome = Execute(*run, number, refused);
    Record(run, number, std::move(outcome), refused, ready);
}

// `refused`: the node can't even be built. That is the author's mistake and goes past the node's failure policy.
Outcome StandardEngine::Execute(runs::Run& run, std::size_t number, bool& refused) {
    Outcome failure{.kind = Outcome::Kind::Failed, .error = "unknown failure"};
    std::unique_ptr<BaseApp> node;
    try {
        node = Build(run, number);
        return node ? node->Run() : Outcome{};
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
        if (run.IsFast() && (run.cost > kMostFastCost || base::Now() - run.startAt > longest_fast_run_))
            Refuse("the run takes too long for the engine \"fast\": use \"standard\"");
        if (run.Instances().size() > kMostSteps) Refuse("the run has taken a million steps: does it ever end?");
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
    standard_.Post([this, run, instance] {
        Ready ready;
        Record(run, instance, {.kind = Outcome::Kind::Failed, .error = "interrupted by a restart of the server"}, false,
               ready);
        Drive(run, std::move(ready));
    });
}

}  // namespace engine
