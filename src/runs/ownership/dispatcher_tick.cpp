// What the dispatcher looks at each second.

#include <algorithm>

#include "runs/live/run_log.h"
#include "runs/ownership/dispatcher.h"
#include "runs/records/open_run_rows.h"
#include "state/membership.h"

namespace runs {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto kTick = 1s;
// While due runs are left over, they are looked for this often.
constexpr auto kBacklogPause = 50ms;
// A run is loaded this long before it is due.
constexpr auto kLookAhead = 2s;
constexpr int kClaimBatch = 200;
// Loading a run reads all its rows, so a larger run stays in memory.
constexpr std::size_t kMaxInstancesToRelease = 1000;

}  // namespace

void Dispatcher::Watch(storage::Database& database, const std::stop_token& stop) {
    Missing missing;
    Clock::time_point next_tick;
    std::optional<base::SteadyClock::duration> clock_lead;
    std::uint64_t seen_pokes = 0;
    bool was_poked = false;
    bool is_away = false;
    while (!stop.stop_requested()) {
        bool has_backlog = false;
        try {
            const bool ticks = Clock::now() >= next_tick;
            if (ticks) next_tick = Clock::now() + kTick;
            if (ticks) FreeLostRuns(database, missing);
            if (ticks) FollowClock(database, clock_lead);
            if (ticks || was_poked) DeliverSignals(database);
            const std::uint64_t resumed_before = resumed_;
            has_backlog = ClaimDueRuns(database, stop);
            if (ticks && has_backlog) ClaimForOtherProjects(database, stop);
            is_away = false;
            // A long backlog, as after a restart, is worked off without a pause for as long as the claims succeed.
            if (has_backlog && resumed_ - resumed_before >= kClaimBatch / 2) continue;
        } catch (const std::exception& error) {
            if (!std::exchange(is_away, true)) base::log::Error("The open runs can't be read: {}", error.what());
            missing.clear();
        }
        std::unique_lock lock(mutex_);
        const auto until = has_backlog ? std::min(next_tick, Clock::now() + kBacklogPause) : next_tick;
        was_poked = changed_.wait_until(lock, stop, until, [&] { return pokes_ != seen_pokes; });
        seen_pokes = pokes_;
    }
}

void Dispatcher::FreeLostRuns(storage::Database& database, Missing& missing) {
    state::Membership& membership = *state_.membership;
    const std::int64_t self = membership.Id();
    // Owners first: one that joins between the two reads must not look as if it had vanished.
    std::vector<std::int64_t> owners = database.Read(ReadOwners);
    const bool owns_any = std::erase(owners, self) > 0;
    if (!owners.empty())
        for (const state::Member& member : membership.Living()) std::erase(owners, member.id);
    for (const std::int64_t vanished : owners) {
        std::int64_t waiting = 0;  // with no process
        const auto free = [&](storage::Connection& connection) {
            waiting = connection.Count<OpenRun>("where owner=0");
            return FreeRunsOf(connection, vanished, true);
        };
        if (const std::int64_t count = database.Write(free, kRunIsolation))
            base::log::Info("Another process has ended suddenly: {} open runs go on, also those that wait",
                            count + waiting);
    }

    // After a commit whose outcome is unknown, a row may name this member while the run isn't in its memory.
    const Missing before = std::exchange(missing, {});
    if (!owns_any) return;
    const auto read_own = [&](storage::Connection& connection) {
        return connection.Select<OpenRun>("where owner=?", self);
    };
    for (const OpenRun& open : database.Read(read_own)) {
        {
            const std::lock_guard lock(mutex_);
            if (claiming_.contains(open.uid) || owned_.Find(open.uid)) continue;
        }
        if (const auto known = before.find(open.uid); known == before.end() || known->second != open.fence)
            missing.emplace(open.uid, open.fence);
        else
            database.Write([&](storage::Connection& connection) { Release(connection, open, OpenRun::kAtOnce); },
                           kRunIsolation);
    }
}

// Rows know the times of the machine's clock. At the start, nobody can tell whether it was set back before.
void Dispatcher::FollowClock(storage::Database& database, std::optional<base::SteadyClock::duration>& lead) {
    constexpr auto kTolerance = 1s;
    if (!flag_.HasWorkingRole()) return;
    const base::SteadyClock::duration now = base::Now().time_since_epoch() - base::SteadyNow().time_since_epoch();
    if (!lead || now < *lead - kTolerance) {
        if (lead) base::log::Warning("The machine's clock was set back: open runs keep the length of their waits");
        database.Write(CorrectDueTimes, kRunIsolation);
        lead = now;
    }
    lead = std::max(*lead, now);
}

void Dispatcher::DeliverSignals(storage::Database& database) {
    const auto signalled = database.Read([](storage::Connection& connection) {
        return connection.List<std::string>("select distinct uid from run_signal");
    });
    if (signalled.empty()) return;
    for (const std::string& uid : signalled)
        if (const RunPtr run = owned_.Find(uid)) workers_.Post([this, run] { owned_.ApplyStored(run); });

    // Forwards the signals that were written with their cause in the main database. Forwarding one twice only wakes
    // twice.
    const auto to_carry = database.Read(
        [](storage::Connection& connection) { return connection.Select<RunSignal>("where number=0 order by id"); });
    for (const RunSignal& signal : to_carry) {
        try {
            databases_.OfProject(signal.project)
                .Write([&](storage::Connection& connection) { sender_.Send(connection, signal); }, kRunIsolation);
        } catch (const storage::Unavailable&) {
            continue;
        }
        database.Write([&](storage::Connection& connection) { connection.Delete<RunSignal>("where id=?", signal.id); },
                       kRunIsolation);
    }
}

// True when more may be due than were taken.
bool Dispatcher::ClaimDueRuns(storage::Database& database, const std::stop_token& stop) {
    if (!flag_.HasWorkingRole()) return false;
    bool has_backlog = false;
    for (const bool needs_slot : {false, true}) {
        const int room = needs_slot ? std::clamp(FreeSlots(), 0, kClaimBatch) : kClaimBatch;
        const auto due = database.Read([&](storage::Connection& connection) {
            return ReadDue(connection, base::Now() + kLookAhead, needs_slot, room + 1);
        });
        has_backlog = has_backlog || std::ssize(due) > room;
        for (int taken = 0; taken < std::min<int>(room, static_cast<int>(due.size())); ++taken)
            TakeUpLater(due[static_cast<std::size_t>(taken)].project, due[static_cast<std::size_t>(taken)].uid, stop);
    }
    return has_backlog;
}

// One project's runs may wait in front of all others, while its nodes hold the slots.
void Dispatcher::ClaimForOtherProjects(storage::Database& database, const std::stop_token& stop) {
    if (!flag_.HasWorkingRole()) return;
    const auto first = database.Read(
        [](storage::Connection& connection) { return ReadDueOfEachProject(connection, base::Now() + kLookAhead); });
    for (const OpenRun& run : first)
        if (owned_.GetDriver().HasFewSlots(run.project)) TakeUpLater(run.project, run.uid, stop);
}

void Dispatcher::SweepMemory() {
    const state::Membership& membership = *state_.membership;
    owned_.ForgetEnded();
    for (const RunPtr& run : owned_.All()) {
        if (run->IsFast()) continue;
        if (run->openRow.owner == membership.Id()) {
            ReleaseIfIdle(run, base::SteadyNow() - 2 * membership.Lease());
            continue;
        }
        // This process was evicted. For a run that has ended, the fence in its last save decides whether that counts.
        std::unique_lock lock(run->mutex);
        if (IsFinal(run->status) || run->IsAwaitingFirstSave()) continue;
        lock.unlock();
        WorkflowWarn(run->Uid(), "this process was taken for dead: the run goes on elsewhere");
        owned_.Drop(run);
    }
}

// A run that only waits needs no memory.
void Dispatcher::ReleaseIfIdle(const RunPtr& run, base::SteadyTime since) {
    std::unique_lock lock(run->mutex);
    if (run->caller.IsWaiting() || run->Instances().size() > kMaxInstancesToRelease || !run->IsIdleSince(since) ||
        run->HasUnsaved())
        return;
    const DueTime next = run->NextWakeUp();
    if (next.IsSet() && next.steady < base::SteadyNow() + 2 * kLookAhead) return;
    const std::int64_t due = next.IsSet() ? next.ByClock().time_since_epoch().count() : 0;
    const OpenRun open = run->OpenRecord();
    const SaveState::Callbacks discarded = run->Drop();
    lock.unlock();
    owned_.Forget(run);
    // If this fails, the tick finds the row without the run.
    databases_.OfProject(open.project)
        .WriteLater([open, due](storage::Connection& connection) { Release(connection, open, due); },
                    [](std::exception_ptr) {}, kRunIsolation);
}

}  // namespace runs
