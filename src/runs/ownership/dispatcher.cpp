// How a run that has no owner comes into the memory of one process.

#include "runs/ownership/dispatcher.h"

#include <algorithm>
#include <charconv>

#include "runs/live/run_log.h"
#include "runs/ownership/old_runs.h"
#include "runs/records/open_run_rows.h"
#include "runs/saving/run_rows.h"
#include "state/membership.h"
#include "state/queues.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

const std::string kQueue = state::Queues::FullName("execution#queue", kStandard);
const std::string kSignalChannel = "run_signal";  // "owner#project#uid"
const std::string kFreedChannel = "runs_freed";

// A run whose owners keep vanishing before it makes progress may be what kills them.
constexpr std::int64_t kMaxFrees = 5;
constexpr auto kSlotPoll = 2ms;
constexpr auto kQueueRetryPause = 250ms;

// "project#uid"
std::pair<std::string, std::string> SplitEntry(std::string_view entry) {
    const std::size_t mark = std::min(entry.rfind('#'), entry.size());
    return {std::string(entry.substr(0, mark)), std::string(entry.substr(std::min(mark + 1, entry.size())))};
}

}  // namespace

Dispatcher::Dispatcher(storage::Databases& databases, workflows::Definitions& definitions, state::Bundle& state,
                       const config::CmdFlag& flag, OwnedRuns& owned, SignalSender& sender)
    : databases_(databases),
      definitions_(definitions),
      state_(state),
      flag_(flag),
      owned_(owned),
      sender_(sender),
      max_claims_(static_cast<int>(std::clamp<std::int64_t>(flag.maxExecutionParallel, 1, 1000))),
      workers_("claims", max_claims_) {
    sender.SetNotify([this](const OpenRun& open) { Notify(open); });
}

Dispatcher::~Dispatcher() { Stop(); }

void Dispatcher::Start() {
    has_started_ = true;
    AdoptOldRuns(databases_.Main());
    state::Broadcast& broadcast = *state_.broadcast;
    subscriptions_.push_back(broadcast.Subscribe(kSignalChannel, [this](const std::string& message) {
        std::int64_t owner = 0;
        std::from_chars(message.data(), message.data() + message.size(), owner);
        const auto [project, uid] = SplitEntry(std::string_view(message).substr(message.find('#') + 1));
        OnSignalled(owner, project, uid);
    }));
    subscriptions_.push_back(broadcast.Subscribe(
        kFreedChannel, [this](const std::string&) { Poke(); }, [this] { Poke(); }));
    // An unreachable database must not hold up the others.
    for (storage::Database* database : databases_.All())
        threads_.emplace_back([this, database](const std::stop_token& stop) { Watch(*database, stop); });
    if (flag_.HasWorkingRole()) threads_.emplace_back([this](const std::stop_token& stop) { PopQueue(stop); });
    sweep_.emplace("sweep runs in memory", 1s, [this](std::stop_token) { SweepMemory(); });
}

void Dispatcher::Stop() {
    subscriptions_.clear();
    for (std::jthread& thread : threads_) thread.request_stop();
    threads_.clear();
    sweep_.reset();
    workers_.Stop();
}

void Dispatcher::FreeAll() {
    if (!std::exchange(has_started_, false)) return;
    const std::int64_t member = state_.membership->Id();
    for (storage::Database* database : databases_.All()) {
        try {
            database->Write([&](storage::Connection& connection) { FreeRunsOf(connection, member, false); },
                            kRunIsolation);
        } catch (const base::Error& error) {
            base::log::Warning("The open runs can't be freed, they wait for the end of the lease: {}", error.what());
        }
    }
    state_.broadcast->Publish(kFreedChannel, "");
}

int Dispatcher::FreeSlots() const { return owned_.GetDriver().FreeSlots() - posted_claims_; }

void Dispatcher::HandOver(const Run& run) {
    try {
        if (!state_.membership->IsAlone()) state_.queues->Push(kQueue, run.Record().project + "#" + run.Uid());
    } catch (const base::Error&) {
        // The tick finds the run even without a queue entry.
    }
}

void Dispatcher::PopQueue(const std::stop_token& stop) {
    // A few runs wait in memory for a slot, so that none stays empty while the next run is claimed.
    const auto reserve = static_cast<int>(std::min<std::int64_t>(flag_.maxAppInstParallel / 2, 1000));
    const auto pause = [&](std::chrono::milliseconds time) {
        std::unique_lock lock(mutex_);
        changed_.wait_for(lock, stop, time, [] { return false; });
    };
    while (!stop.stop_requested()) {
        if (FreeSlots() + reserve <= 0) {
            pause(kSlotPoll);
            continue;
        }
        try {
            const std::optional<std::string> entry = state_.queues->WaitAndPop(kQueue, stop);
            if (!entry) continue;
            const auto [project, uid] = SplitEntry(*entry);
            TakeUpLater(project, uid, stop);
        } catch (const base::Error&) {
            pause(kQueueRetryPause);
        }
    }
}

void Dispatcher::Notify(const OpenRun& open) {
    const bool is_for_this_process = open.owner == 0 ? flag_.HasWorkingRole() : open.owner == state_.membership->Id();
    if (is_for_this_process) return OnSignalled(open.owner, open.project, open.uid);
    state_.broadcast->Publish(kSignalChannel, fmt::format("{}#{}#{}", open.owner, open.project, open.uid));
}

void Dispatcher::OnSignalled(std::int64_t owner, const std::string& project, const std::string& uid) {
    if (const RunPtr run = owned_.Find(uid)) workers_.Post([this, run] { owned_.ApplyStored(run); });
    else if (owner == 0 && flag_.HasWorkingRole()) workers_.Post([this, project, uid] { TakeUp(project, uid); });
}

RunPtr Dispatcher::Reach(const OpenRun& open) {
    try {
        if (RunPtr run = owned_.Find(open.uid)) {
            owned_.ApplyStored(run);
            return run;
        }
        if (open.owner == 0 && flag_.HasWorkingRole()) return TakeUp(open.project, open.uid);
        Notify(open);
    } catch (const storage::Unavailable&) {
        // The signal is durable, and the tick finds it.
    }
    return nullptr;
}

void Dispatcher::Poke() {
    const std::lock_guard lock(mutex_);
    ++pokes_;
    changed_.notify_all();
}

// Blocks while the maximum number of claims is in progress.
void Dispatcher::TakeUpLater(const std::string& project, const std::string& uid, const std::stop_token& stop) {
    {
        std::unique_lock lock(mutex_);
        if (!changed_.wait(lock, stop, [this] { return posted_claims_ < max_claims_; })) return;
        ++posted_claims_;
    }
    workers_.Post([this, project, uid] {
        const std::shared_ptr<void> at_end(nullptr, [this](void*) {
            const std::lock_guard lock(mutex_);
            --posted_claims_;
            changed_.notify_all();
        });
        TakeUp(project, uid);
    });
}

// Null when another process claimed it first. After a failure the row may be this member's all the same: the tick frees
// it.
RunPtr Dispatcher::TakeUp(const std::string& project, const std::string& uid) {
    {
        const std::lock_guard lock(mutex_);
        if (!claiming_.insert(uid).second) return nullptr;
    }
    const std::shared_ptr<void> at_end(nullptr, [&](void*) {
        const std::lock_guard lock(mutex_);
        claiming_.erase(uid);
    });
    state::Membership& membership = *state_.membership;
    if (!membership.HasFreshLease()) return nullptr;
    storage::Database& database = databases_.OfProject(project);
    const std::optional<OpenRun> open = database.Write(
        [&](storage::Connection& connection) { return Claim(connection, uid, membership.Id()); }, kRunIsolation);
    if (!open) return nullptr;
    const RunPtr run = Read(database, *open);
    if (run) Resume(run, *open);
    return run;
}

// Null for a run that can't go on, which has then ended.
RunPtr Dispatcher::Read(storage::Database& database, const OpenRun& open) {
    std::string reason = "the process that had the run has ended or stopped responding";
    try {
        // Above the limit, even loading the run in order to fail it has not worked.
        if (!open.fast && open.frees <= kMaxFrees) {
            const RunPtr run = database.Read([&](storage::Connection& connection) -> RunPtr {
                std::optional<Execution> execution = ReadExecution(connection, open.project, open.uid);
                if (!execution || IsFinal(ToStatus(execution->status))) return nullptr;
                execution->executeIp = state_.membership->Self().address;
                return ReadRun(connection, *std::move(execution), definitions_);
            });
            if (run) return run;
        }
    } catch (const storage::Unavailable&) {
        throw;
    } catch (const std::exception& error) {
        reason = error.what();
    }
    WorkflowError(open.uid, "the run can't go on: {}", reason);
    EndByRows(database, open, reason);
    return nullptr;
}

void Dispatcher::EndByRows(storage::Database& database, const OpenRun& open, const std::string& reason) {
    const auto end = [&](storage::Connection& connection) {
        if (!DeleteOpenRun(connection, open)) return;
        if (FailRows(connection, open.project, open.uid, reason))
            for (Observer* observer : owned_.GetObservers().All()) observer->Abandoned(connection, open, reason);
        if (const auto link = connection.Find<SubExecution>("where c_uid=?", open.uid))
            owned_.EndLink(connection, open.project, *link, Status::Error);
    };
    database.Write(end, kRunIsolation);
}

void Dispatcher::Resume(const RunPtr& run, const OpenRun& open) {
    ++resumed_;
    run->openRow.TakeUp(open);
    // What to do with each instance is decided before anybody else can move it on.
    std::vector<std::size_t> queued, cut_off;
    std::vector<std::pair<std::size_t, DueTime>> timers;
    bool must_save = open.frees > 0;
    for (std::size_t number = 0; number < run->ledger.Size(); ++number) {
        const Ledger::State state = run->ledger.At(number);
        const Instance& instance = run->At(number);
        if (state == Ledger::State::Queued) queued.push_back(number);
        if (state == Ledger::State::Running) cut_off.push_back(number);
        if (state != Ledger::State::Waiting || !instance.until.IsSet()) continue;
        timers.emplace_back(number, instance.until);
        if (instance.until == instance.delayed) continue;
        run->Change(number);
        must_save = true;
    }
    const bool is_over = run->ledger.Open() == 0;
    // A copy from before this process lost the run may still be in memory.
    if (const RunPtr stale = owned_.Find(open.uid)) owned_.Drop(stale);
    owned_.Add(run);
    if (is_over) return owned_.Close(run);

    if (open.frees >= kMaxFrees)
        owned_.Apply(run,
                     {{.kind = std::string(RunSignal::kAbort),
                       .data = fmt::format("{} processes in a row have ended while they had the run", open.frees)}});
    try {
        owned_.ApplyStored(run);
    } catch (const storage::Unavailable&) {
        // The next save finds the signals, before any node has an external effect.
    }
    for (const auto& [number, until] : timers) owned_.WakeAt(run, number, until);
    for (const std::size_t number : cut_off) owned_.GetDriver().CutOff(run, number);
    for (const std::size_t number : queued) owned_.GetDriver().Drive(run, number);
    if (!must_save) return;
    // It has got this far, so it is not to blame for the end of its last owner: a save clears the count.
    {
        const std::lock_guard lock(run->mutex);
        if (IsFinal(run->status)) return;
        run->MarkDirty();
    }
    owned_.Save(run);
}

}  // namespace runs
