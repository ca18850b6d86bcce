#include "engine/engine.h"

#include <unistd.h>

#include <algorithm>

#include "base/not_begun.h"
#include "base/text/utf8.h"
#include "engine/failure.h"
#include "engine/joins.h"
#include "engine/parameters/parameters.h"
#include "engine/parameters/path.h"
#include "engine/successors.h"
#include "runs/live/document.h"
#include "runs/live/run_log.h"

namespace engine {
namespace {

using namespace std::chrono_literals;
using runs::Ledger;
using runs::Status;

// "fast" runs do short work; longer ones belong to "standard", which survives a restart.
constexpr std::int64_t kMaxFastCost = 60'000;
// A run keeps the input and output of each step, so an endless loop would exhaust the memory.
constexpr std::size_t kMaxSteps = 1'000'000;
// After this many steps a run releases its thread until its progress is saved: an endless run must neither fill the
// memory nor delay shutdown.
constexpr int kMaxStepsPerTurn = 1000;

constexpr auto kOutagePause = 500ms;
constexpr auto kMaxDrain = 2s;
constexpr auto kDrainLook = 10ms;
constexpr std::string_view kTooLongForFast = "the run takes too long for the engine \"fast\": use \"standard\"";

std::size_t HalfOfMemory() {
    return static_cast<std::size_t>(::sysconf(_SC_PHYS_PAGES)) * static_cast<std::size_t>(::sysconf(_SC_PAGESIZE)) / 2;
}

const workflows::Definition::Node& NodeOf(runs::Run& run, std::size_t number) {
    const std::lock_guard lock(run.mutex);
    return run.NodeOf(run.At(number));
}

bool IsLogged(runs::Run& run, std::size_t number) {
    const std::lock_guard lock(run.mutex);
    return run.At(number).IsLogged();
}

// Whether it does more than wait: the end of one that has ended is being saved.
bool IsFastAtWork(const runs::RunPtr& run) {
    if (!run->IsFast()) return false;
    const std::lock_guard lock(run->mutex);
    if (run->ledger.Open() == 0) return true;
    for (std::size_t number = 0; number < run->ledger.Size(); ++number) {
        const Ledger::State state = run->ledger.At(number);
        if (state == Ledger::State::Queued || state == Ledger::State::Running) return true;
    }
    return false;
}

// A message may have to wait until an agent has answered those before it: that isn't its own run's time.
bool OnlyWaits(const workflows::NodeType& start) { return start.starts && start.effect.empty(); }

bool NeedsWorker(const workflows::Definition::Node& node) {
    return (!node.type->effect.empty() || !node.type->pool.empty()) && !node.app->isIgnore;
}

// When an instance whose step has ended runs again by itself, if it waits at all. The caller has locked the run.
std::optional<runs::DueTime> NextStep(runs::Instance& instance, const workflows::ErrorHandler& handler,
                                      const Outcome& outcome, bool refused) {
    if (outcome.kind == Outcome::Kind::Waits) {
        if (outcome.until != base::Time{} || instance.timedOut) instance.deadline = runs::DueTime::At(outcome.until);
        const runs::DueTime again = runs::DueTime::At(outcome.again);
        const bool is_sooner = again.IsSet() && (!instance.deadline.IsSet() || again.steady < instance.deadline.steady);
        return is_sooner ? again : instance.deadline;
    }
    if (outcome.kind != Outcome::Kind::Failed || !outcome.isRepeatable || refused || handler.operation != "retry" ||
        instance.tries >= handler.retryCount)
        return std::nullopt;
    ++instance.tries;
    const std::chrono::seconds pause(std::clamp<std::int64_t>(handler.retryInterval, 0, 1'000'000'000));
    return runs::DueTime::At(base::Now() + pause);
}

// A failure without a reason of its own is reported with the node's message, without the engine's additions.
base::Reason ReasonOf(const Outcome& failure) {
    if (!failure.reason.empty()) return failure.reason;
    return base::Because("other").At(failure.reason.setting).Quoting(failure.error);
}

std::string Beginning(std::string_view text) {
    constexpr std::size_t kKept = 30;
    const std::string_view kept = base::FirstCharacters(text, kKept);
    return kept.size() == text.size() ? std::string(text) : std::string(kept) + "......";
}

void ShortenTexts(json::Value& value, std::size_t max) {
    if (value.is_string() && value.get_string().size() > max) value = Beginning(value.get_string());
    if (json::Array* list = value.if_array())
        for (json::Value& element : *list) ShortenTexts(element, max);
    if (json::Object* object = value.if_object())
        for (auto& member : *object) ShortenTexts(member.value(), max);
}

// What a node did with a whole file shows in the file. And a loop would store a whole list with each of its things. The
// caller has locked the run.
void ShortenLargeSettings(const workflows::Definition::Node& node, runs::Instance& instance) {
    constexpr std::size_t kMaxInLoop = 10'000;
    for (const workflows::NodeSetting& setting : node.type->settings) {
        if (!setting.large) continue;
        const json::Object& parameters = instance.parameters ? *instance.parameters : node.parameters;
        const json::Value* value = parameters.if_contains(setting.key);
        const std::string text = value ? TextOf(*value) : "";
        const std::string beginning = Beginning(text);
        if (beginning == text) continue;
        if (!instance.parameters) instance.parameters = node.parameters;
        (*instance.parameters)[setting.key] = beginning;
    }
    const bool repeats = node.isInLoop || node.app->loopHandler.loopType == "for";
    if (!repeats || node.isInputRead || instance.status != Status::Done || !instance.parameters) return;
    for (auto& parameter : *instance.parameters) ShortenTexts(parameter.value(), kMaxInLoop);
}

}  // namespace

StandardEngine::StandardEngine(runs::Bundle& runs, const Factory& factory, accounts::EnvVars& environment,
                               state::Locks& locks, std::stop_token services_end, const config::CmdFlag& flag)
    : maxLoopBytes(HalfOfMemory()),
      runs_(runs.live),
      owned_(runs.owned),
      variables_(runs.localVariables),
      factory_(factory),
      environment_(environment),
      locks_(locks),
      max_fast_run_time_(flag.fastWorkflowMaxExecTime),
      services_end_(std::move(services_end)),
      standard_("standard", static_cast<int>(flag.maxAppInstParallel)),
      fast_("fast", static_cast<int>(flag.maxAppInstParallel) * 10) {
    owned_.Observe(*this);
}

// Long steps end early; the remaining work resumes after the next start.
StandardEngine::~StandardEngine() {
    ending_.request_stop();
    runs_.Interrupt();
    standard_.Stop();
    fast_.Stop();
    runs_.End();
}

void StandardEngine::Drive(const runs::RunPtr& run, std::size_t instance) { Drive(run, Ready{instance}); }

void StandardEngine::Post(const runs::RunPtr& run, std::size_t instance) {
    PoolsOf(*run).PostFlow([this, run, instance] { Drive(run, Ready{instance}); });
}

bool StandardEngine::NeedsSlot(const workflows::Definition& definition) const {
    return std::ranges::any_of(definition.Nodes(), [](const auto& node) { return Pools::TakesSlot(*node.type); });
}

void StandardEngine::Cancelled(storage::Connection& connection, const runs::Cancellation& cancellation) {
    factory_.Cancelled(cancellation.nodeType, connection, cancellation.instance, cancellation.reason);
}

// Flow nodes run one after another in this thread. Those that may take time then get a worker each: what a node beside
// them gives at once, such as the address at which it waits, is there when they begin.
void StandardEngine::Drive(const runs::RunPtr& run, Ready ready) {
    int steps = 0;
    Ready slow;
    for (std::size_t next = 0; next < ready.size();) {
        const std::size_t number = ready[next++];
        if (NeedsWorker(NodeOf(*run, number))) {
            slow.push_back(number);
            continue;
        }
        if (!Claim(*run, number)) continue;
        Step(run, number, {}, ready);
        if (++steps < kMaxStepsPerTurn) continue;
        LimitTime(run);
        ready.erase(ready.begin(), ready.begin() + static_cast<std::ptrdiff_t>(next));
        ready.insert(ready.end(), slow.begin(), slow.end());
        return owned_.Save(run, [this, run, rest = std::move(ready)] {
            for (const std::size_t waiting : rest) Post(run, waiting);
        });
    }
    for (const std::size_t number : slow) PostToPool(run, number, NodeOf(*run, number));
}

void StandardEngine::PostToPool(const runs::RunPtr& run, std::size_t number, const workflows::Definition::Node& node) {
    const auto begin = [this, run, number, &type = *node.type](const state::LockHandle& turn) {
        PoolsOf(*run).Post(type, run->Record().agentDepth, run->Record().project,
                           [this, run, number, &type, turn = turn]() mutable {
                               DriveInPool(run, number, !type.effect.empty(), std::move(turn));
                           });
    };
    LimitTime(run);
    if (!node.app->enableDistributedLock) return begin(nullptr);
    // Such a node works for one run of its workflow at a time.
    locks_.Lock(fmt::format("rdl#{}#{}", run->Record().workflowId, node.app->instId), ending_.get_token(), begin);
}

// Before a node with an effect begins, its start is saved: otherwise nobody could tell after a crash whether it ran.
void StandardEngine::DriveInPool(const runs::RunPtr& run, std::size_t number, bool has_effect, state::LockHandle turn) {
    if (ending_.stop_requested() || !Claim(*run, number)) return;
    // Also asked before the save: the next owner takes a step that is stored as begun for interrupted, and fails it.
    const bool may_begin =
        !has_effect || (owned_.IsSafelyOwned(*run) && owned_.SaveNow(run) && owned_.IsSafelyOwned(*run));
    if (!may_begin || ending_.stop_requested() || (has_effect && !BeginEffect(*run))) return Postpone(run, number);
    const std::shared_ptr<void> at_work(nullptr, [this, has_effect](void*) {
        if (has_effect) EndEffect();
    });
    Ready follows;
    if (turn) StepHolding(*turn, run, number, follows);
    else Step(run, number, {}, follows);
    turn.reset();
    Drive(run, std::move(follows));
    // Save the result now: other branches may wait for days, and until it is saved a crash would turn this step into a
    // failure.
    if (has_effect) owned_.Save(run);
}

bool StandardEngine::BeginEffect(const runs::Run& run) {
    const std::lock_guard lock(drain_);
    const bool may_begin = run.IsFast() ? !is_drained_ : !is_draining_;
    if (may_begin) ++effects_at_work_;
    return may_begin;
}

void StandardEngine::EndEffect() {
    const std::lock_guard lock(drain_);
    if (--effects_at_work_ == 0) drained_.notify_all();
}

void StandardEngine::Drain() {
    runs_.RefuseFast();
    const base::SteadyTime end = base::SteadyNow() + kMaxDrain;
    std::unique_lock lock(drain_);
    is_draining_ = true;
    const auto is_over = [this] { return effects_at_work_ == 0 && std::ranges::none_of(owned_.All(), IsFastAtWork); };
    // The first look comes late enough for a run that was accepted at the last moment.
    do drained_.wait_for(lock, kDrainLook);
    while (!is_over() && base::SteadyNow() < end);
    is_drained_ = true;
}

// A "fast" run gets its timer only when it leaves the thread that began it: most never do.
void StandardEngine::LimitTime(const runs::RunPtr& run) {
    if (!run->IsFast() || max_fast_run_time_ <= 0s) return;
    std::unique_lock lock(run->mutex);
    const runs::Instance& start = run->At(0);
    const bool only_waits = OnlyWaits(*run->NodeOf(start).type);
    if (only_waits && !runs::IsFinal(start.status)) return;
    if (std::exchange(run->hasTimeLimit, true)) return;
    const base::Time now = base::Now();
    const base::Time begun = only_waits ? start.endAt : run->startAt;
    const auto used = begun == base::Time{} ? 0ms : std::max(now - begun, 0ms);
    lock.unlock();
    owned_.AbortAt(
        run, base::SteadyNow() - used + std::min<std::chrono::seconds>(max_fast_run_time_, std::chrono::years(100)),
        kTooLongForFast);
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
    instance.timedOut = instance.deadline.HasCome();
    if (instance.timedOut) run.NoteCancelled(number, runs::CancelReason::TimedOut);
    run.Change(number);
    return true;
}

void StandardEngine::Step(const runs::RunPtr& run, std::size_t number, const std::stop_token& stop, Ready& ready) {
    bool refused = false;
    std::optional<Outcome> outcome = Execute(*run, number, stop, refused);
    if (!outcome) return Postpone(run, number);
    if (IsLeftToNextProcess(*outcome)) return;
    // Its run was stopped, and then the result is discarded, or its named lock was lost.
    if (outcome->kind == Outcome::Kind::Interrupted) outcome->kind = Outcome::Kind::Failed;
    Record(run, number, *std::move(outcome), refused, ready);
}

// What the end of the server has cut off, the next process treats as after a crash.
bool StandardEngine::IsLeftToNextProcess(const Outcome& outcome) const {
    if (outcome.kind == Outcome::Kind::Interrupted) return services_end_.stop_requested();
    // Shutdown has most likely caused the failure.
    return outcome.kind == Outcome::Kind::Failed && ending_.stop_requested();
}

// A step under a named lock also ends when the lock is lost.
void StandardEngine::StepHolding(const state::IDistributedLock& turn, const runs::RunPtr& run, std::size_t number,
                                 Ready& ready) {
    std::unique_lock lock(run->mutex);
    const std::stop_token run_stop = run->StopToken();
    lock.unlock();
    std::stop_source stop;
    const auto request_stop = [&] { stop.request_stop(); };
    const std::stop_callback on_run_stop(run_stop, request_stop);
    const std::stop_callback on_lost_lock(turn.StopToken(), request_stop);
    Step(run, number, stop.get_token(), ready);
}

// Requeues a claimed instance that has done nothing, to retry it after a short delay.
void StandardEngine::Postpone(const runs::RunPtr& run, std::size_t number) {
    std::unique_lock lock(run->mutex);
    if (run->ledger.IsCancelled(number)) {
        const bool closes = run->ledger.Finish(number);
        run->Change(number);
        lock.unlock();
        if (closes) owned_.Close(run);
        return;
    }
    run->ledger.Requeue(number);
    run->Change(number);
    lock.unlock();
    owned_.Save(run);
    owned_.PostAt(run, number, base::SteadyNow() + kOutagePause);
}

// Nothing when the server's own database is unreachable, or the disk full, and the step can safely be repeated later.
// `refused`: the node can't even be built. That is the author's mistake and bypasses the node's failure policy, unless
// an expression has left a setting empty, which can happen to any data.
std::optional<Outcome> StandardEngine::Execute(runs::Run& run, std::size_t number, const std::stop_token& stop,
                                               bool& refused) {
    Outcome failure{.kind = Outcome::Kind::Failed, .error = "unknown failure"};
    std::unique_ptr<BaseApp> node;
    bool has_begun = false;
    try {
        node = Build(run, number, stop);
        if (!node) return Outcome{};
        node->BeforeRun();
        has_begun = true;
        return node->Run();
    } catch (const storage::Unavailable& outage) {
        const bool may_have_acted = has_begun && NodeOf(run, number).type->effect == "outside";
        if (!run.IsFast() && !may_have_acted) return std::nullopt;
        runs::WorkflowError(run.Uid(), "{}: {}", outage.what(), outage.Cause());
        failure.error = outage.what();
        return failure;
    } catch (const base::NotBegun& lack) {
        if (!run.IsFast()) return std::nullopt;
        failure.error = lack.what();
    } catch (const base::Error& error) {
        if (!error.Cause().empty() && IsLogged(run, number))
            runs::WorkflowError(run.Uid(), "{}: {}", error.what(), error.Cause());
        failure.error = error.what();
        failure.reason = base::ReasonOf(error);
    } catch (const std::exception& error) {
        failure.error = error.what();
    } catch (...) {
    }
    const auto fills = [&](const auto& parameter) { return parameter.key == failure.reason.setting; };
    const bool came_out_empty =
        failure.reason.code == "empty" && std::ranges::any_of(NodeOf(run, number).expressions, fills);
    refused = node == nullptr && !came_out_empty;
    return failure;
}

// Null for one that is skipped or cancelled.
std::unique_ptr<BaseApp> StandardEngine::Build(runs::Run& run, std::size_t number, const std::stop_token& stop) {
    runs::Instance* instance = nullptr;
    std::function<json::Object()> fill;
    if (ReadsVariables(NodeOf(run, number))) variables_.ReadInitialValues(run);
    {
        const std::lock_guard lock(run.mutex);
        if (run.IsFast() && run.cost > kMaxFastCost)
            base::ThrowInvalid(std::string(kTooLongForFast), base::Because("too_long_for_fast"));
        if (run.Instances().size() > kMaxSteps)
            base::ThrowInvalid("the run has taken a million steps: does it ever end?", base::Because("endless"));
        instance = &run.At(number);
        const auto& node = run.NodeOf(*instance);
        if (node.isInLoop && run.loopBytes > maxLoopBytes)
            base::ThrowInvalid("the results of the run's loops take half of the server's memory: does it ever end?",
                               base::Because("endless"));
        if (node.app->isIgnore || run.ledger.IsCancelled(number)) return nullptr;
        const Scope scope{.run = run, .instance = *instance, .environment = environment_};
        if (!node.expressions.empty()) fill = ParseAppParameters(scope);
        // The stop condition is read after the step, when it is too late to wait for the database: fill the cache now.
        for (const workflows::Template* value : {&node.stopValue1, &node.stopValue2})
            if (ReadsEnvironment(*value)) ValuesOf(*value, scope);
    }
    if (fill) {
        json::Object parameters = fill();
        const std::lock_guard lock(run.mutex);
        if (run.ledger.IsCancelled(number)) return nullptr;
        instance->parameters = std::move(parameters);
    }
    return factory_.NewApp(
        {.run = run,
         .instance = *instance,
         .parameters = instance->parameters ? *instance->parameters : run.NodeOf(*instance).parameters,
         .environment = environment_,
         .stop = stop,
         .keep = [this, &run, number](json::Value output, base::Time until) {
             return Keep(run, number, std::move(output), until);
         }});
}

bool StandardEngine::Keep(runs::Run& run, std::size_t number, json::Value output, base::Time until) {
    {
        const std::lock_guard lock(run.mutex);
        if (run.ledger.IsCancelled(number)) return true;  // its results don't count
        runs::Instance& instance = run.At(number);
        instance.output = std::move(output);
        if (until != base::Time{}) instance.deadline = runs::DueTime::At(until);
        run.Change(number);
    }
    return owned_.SaveNow(run.shared_from_this());
}

void StandardEngine::Record(const runs::RunPtr& run, std::size_t number, Outcome outcome, bool refused, Ready& ready) {
    std::unique_lock lock(run->mutex);
    runs::Instance& instance = run->At(number);
    const base::Time now = base::Now();
    run->Change(number);

    // The run was stopped, or a race was lost, while the node was running: its result is discarded.
    if (!run->ledger.IsCancelled(number)) {
        instance.output = std::move(outcome.output);
        instance.isOnlyPrinted = outcome.isOnlyPrinted;
        if (outcome.write) run->AddNodeWrite(std::move(outcome.write));
        if (const auto until = NextStep(instance, run->NodeOf(instance).app->errorHandler, outcome, refused)) {
            instance.until = *until;
            const bool is_parked = run->ledger.Park(number);
            lock.unlock();
            if (!is_parked) ready.push_back(number);
            // Save the wait first: whoever will wake the instance may learn of it only once it is stored.
            owned_.Save(run);
            LimitTime(run);
            if (is_parked && until->IsSet()) owned_.WakeAt(run, number, *until);
            return;
        }
        instance.endAt = now;
        if (!OnlyWaits(*run->NodeOf(instance).type)) run->cost += instance.Cost();
        Finish(*run, number, outcome, refused, ready);
    }
    ShortenLargeSettings(run->NodeOf(instance), instance);
    if (run->NodeOf(instance).isInLoop) run->loopBytes += runs::SizeOf(instance);
    const bool closes = run->ledger.Finish(number);
    const bool is_dropped = run->IsDropped();
    lock.unlock();
    if (!is_dropped) owned_.NodeRan(*run, instance);
    if (closes) owned_.Close(run);
}

// Sets the final status of an instance and queues what follows on it. The caller has locked the run.
void StandardEngine::Finish(runs::Run& run, std::size_t number, const Outcome& outcome, bool refused, Ready& ready) {
    CountBranches(run, factory_);
    runs::Instance& instance = run.At(number);
    const workflows::Definition::Node& node = run.NodeOf(instance);
    const bool failed = outcome.kind == Outcome::Kind::Failed;
    instance.status = node.app->isIgnore && !failed ? Status::Ignore : failed ? Status::Error : Status::Done;
    if (failed) {
        instance.reason = std::make_shared<const base::Reason>(ReasonOf(outcome));
        run.NoteCancelled(number, runs::CancelReason::Failed);
        if (instance.IsLogged())
            runs::WorkflowError(run.Uid(), "{} ({}) has failed: {:.1000}", node.app->name, node.app->instId,
                                ForLog(node, outcome.error));
    }
    if (refused) {
        instance.error = fmt::format("NewApp {} error:{}", ToStringDesc(*node.app, instance.index, instance.loopIndex),
                                     outcome.error);
        instance.next = runs::Instance::kNowhere;
        FailRun(run, instance.error);
    } else if (failed && node.app->errorHandler.operation != "ignore") {
        RouteFailure(run, number, outcome.error, factory_, ready);
    } else {
        instance.error = outcome.error;
        if (outcome.winsRace) CancelOtherBranches(run, number);
        if (outcome.kind == Outcome::Kind::BranchEnds) instance.next = runs::Instance::kBranchEnded;
        else QueueSuccessors(run, number, outcome, factory_, environment_, ready);
    }
    StartJoins(run, number, factory_, ready);
}

void StandardEngine::CutOff(const runs::RunPtr& run, std::size_t instance) {
    standard_.PostFlow([this, run, instance] {
        Ready ready;
        Record(run, instance,
               {.kind = Outcome::Kind::Failed,
                .error = "interrupted: the server was restarted or stopped responding",
                .reason = base::Because("restart")},
               false, ready);
        Drive(run, std::move(ready));
    });
}

}  // namespace engine
