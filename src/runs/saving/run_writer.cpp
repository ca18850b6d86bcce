/*
 * Turns what has piled up in a run into transactions on its rows. Save decides under the run's
 * mutex whether a new save has to begin, Take collects the changes, and Submit queues the write
 * and leads its outcome to Saved or Retry. Retry comes back to Submit after a pause or ends in
 * GiveUp, which cuts the run down and submits what is left. Each run's save state and unsaved
 * changes are guarded by that run's mutex, while `mutex_` guards nothing but the count of writes
 * in flight.
 */
#include "runs/saving/run_writer.h"

#include <algorithm>
#include <utility>

#include "runs/live/run_log.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

// A save is retried indefinitely during an outage, since the run can't go on without it. Only data that the database
// rejects is given up.
constexpr int kMaxRefusals = 3;
// Counted over failed tries, beginning with the first: failures 1, 61 and 121 are logged.
constexpr int kTriesPerLogLine = 60;

// How a failed save goes on: an Outage is tried again without limit, a Refusal counts towards
// kMaxRefusals, and Fenced ends the tries at once.
struct Failure {
    enum class Kind { Outage, Refusal, Fenced };
    Kind kind;
    std::string words;
    base::Reason reason = {};
};

// Rethrows the stored exception to sort it by its type. `reason` is filled only for a base::Error
// and stays empty otherwise.
Failure Examine(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const Fenced& error) {
        return {Failure::Kind::Fenced, error.what()};
    } catch (const base::Error& error) {
        return {dynamic_cast<const storage::Unavailable*>(&error) ? Failure::Kind::Outage : Failure::Kind::Refusal,
                std::string(error.what()) + (error.Cause().empty() ? "" : ": " + error.Cause()), base::ReasonOf(error)};
    } catch (const std::exception& error) {
        return {Failure::Kind::Refusal, error.what()};
    }
}

// Large changes get their own isolation on every try. Shared is for a first try that only inserts;
// the same inserts run under kRunIsolation once a try has failed.
storage::Isolation IsolationOf(const Changes& changes, bool is_first_try) {
    if (changes.AreLarge()) return storage::Isolation::Large;
    return is_first_try && changes.OnlyInserts() ? storage::Isolation::Shared : kRunIsolation;
}

// Lets a thread wait for a call that may also be discarded.
struct Latch {
    // Can run twice for one latch: with true from the call, then with false when the callback is
    // destroyed. The `or` keeps the second from wiping out the first.
    void Open(bool was_called) {
        const std::lock_guard lock(mutex);
        isOpen = true;
        wasCalled = wasCalled || was_called;
        opened.notify_one();
    }

    std::mutex mutex;
    std::condition_variable_any opened;
    bool isOpen = false;
    bool wasCalled = false;
};

}  // namespace

RunWriter::RunWriter(storage::Databases& databases, base::UidGenerator& uids, Background& background,
                     const Observers& observers, Events events)
    : databases_(databases),
      uids_(uids),
      background_(background),
      observers_(observers),
      events_(std::move(events)),
      is_sqlite_(databases.Main().Read([](storage::Connection& connection) { return connection.IsSqlite(); })) {}

// Needs at least one run, all of the same project, since the first one picks the database for them
// all.
void RunWriter::SaveFirst(std::span<const RunPtr> runs, const Write& also) {
    std::vector<ChangesPtr> changes;
    for (const RunPtr& run : runs) changes.push_back(Take(*run));
    const bool is_large = std::ranges::any_of(changes, [](const ChangesPtr& of_one) { return of_one->AreLarge(); });
    databases_.OfProject(runs.front()->Record().project)
        .Write(
            [&](storage::Connection& connection) {
                // `also` belongs to the same transaction, so if it throws, no run is stored
                // either.
                for (const ChangesPtr& of_one : changes) of_one->Write(connection, observers_, false);
                if (also) also(connection);
            },
            is_large ? storage::Isolation::Large : kRunIsolation);
    // Reached only after the commit. When Write throws, nothing is confirmed and no waiting call
    // is made.
    for (std::size_t at = 0; at < runs.size(); ++at) Saved(runs[at], changes[at]);
}

// Three cases: with nothing unsaved and no save under way, `then` is called right here; when Ask
// returns true, this call begins a save; otherwise one is already under way, and Saved submits the
// next when it ends.
void RunWriter::Save(const RunPtr& run, std::function<void()> then) {
    std::unique_lock lock(run->mutex);
    const bool is_saved = run->saves.Now() == SaveState::Is::Resting && !run->HasUnsaved();
    const bool begins = !is_saved && run->saves.Ask(then);
    // Take locks this mutex itself, and `then` must run without it.
    lock.unlock();
    if (begins) Submit(run, Take(*run), {});
    if (is_saved && then) then();
}

bool RunWriter::SaveNow(const RunPtr& run, std::stop_token stop, std::chrono::milliseconds timeout) {
    const auto latch = std::make_shared<Latch>();
    // The deleter runs when the last copy of the callback is gone, even though the pointer is
    // null. The pointer is moved into the callback, because a copy left in this function would
    // hold back the wake-up until the timeout.
    std::shared_ptr<void> on_discard(nullptr, [latch](void*) { latch->Open(false); });
    Save(run, [latch, on_discard = std::move(on_discard)] { latch->Open(true); });
    std::unique_lock lock(latch->mutex);
    latch->opened.wait_for(lock, stop, timeout, [&] { return latch->isOpen; });
    // A timeout or stop ends only the waiting. The save goes on, and the shared latch outlives
    // this call for it.
    return latch->wasCalled;
}

// Null for a dropped run, which Submit treats as nothing to do. The caller must not hold the run's
// mutex.
RunWriter::ChangesPtr RunWriter::Take(Run& run) {
    const std::lock_guard lock(run.mutex);
    // Dropping a run cancels its instances in memory only: that must never be stored.
    return run.IsDropped() ? nullptr : Changes::TakeFrom(run, uids_, is_sqlite_);
}

// Empty changes skip the database but still pass through Saved, so that the calls waiting for them
// are made.
void RunWriter::Submit(const RunPtr& run, const ChangesPtr& changes, Tries tries) {
    if (!changes) return;
    if (changes->IsEmpty()) return Saved(run, changes);
    storage::Database* database = nullptr;
    try {
        database = &databases_.OfProject(run->Record().project);
    } catch (const base::Error&) {
        // Not finding the database is handled like a failed write, before anything has been
        // counted.
        return Retry(run, changes, tries, std::current_exception());
    }
    {
        // Counted before the write is queued, since its completion may run on another thread first
        // and would take one from zero.
        const std::lock_guard lock(mutex_);
        ++saves_;
    }
    database->WriteLater(
        [this, changes, tries](storage::Connection& connection) {
            changes->Write(connection, observers_, tries.failed > 0);
        },
        [this, run, changes, tries](std::exception_ptr failure) {
            // Also after an exception: the end of the server waits for this count.
            const std::shared_ptr<void> counted(nullptr, [this](void*) {
                // Runs after Retry or Saved has returned. A follow-up save that Saved submits is
                // therefore counted already, and the count doesn't touch zero between the two.
                const std::lock_guard lock(mutex_);
                --saves_;
                changed_.notify_all();
            });
            if (failure) Retry(run, changes, tries, failure);
            else Saved(run, changes);
        },
        IsolationOf(*changes, tries.failed == 0));
}

void RunWriter::Retry(const RunPtr& run, const ChangesPtr& changes, Tries tries, const std::exception_ptr& thrown) {
    const Failure failure = Examine(thrown);
    if (failure.kind == Failure::Kind::Fenced) {
        WorkflowWarn(run->Uid(), "{}", failure.words);
        return events_.fenced(run);
    }
    // That won't change, and callers wait.
    const bool is_too_large = failure.reason.code == "too_large_to_store";
    if (tries.failed % kTriesPerLogLine == 0)
        WorkflowError(run->Uid(), "the run can't be stored{}: {}", is_too_large ? "" : ", trying again", failure.words);
    auto pause = tries.backoff.Next();
    ++tries.failed;
    if (failure.kind == Failure::Kind::Refusal) ++tries.refused;
    // Puts the count past the limit, so the check below chooses GiveUp without another try. Other
    // refusals are tried again after the first, second and third, and the fourth gives up.
    if (is_too_large) {
        tries.refused = kMaxRefusals + 1;
        pause = 0ms;
    }
    background_.At(base::SteadyNow() + pause, [this, run, changes, tries, failure] {
        background_.Later([this, run, changes, tries, failure] {
            if (tries.refused <= kMaxRefusals) Submit(run, changes, tries);
            else GiveUp(run, *changes, failure.words, failure.reason);
        });
    });
}

void RunWriter::Saved(const RunPtr& run, const ChangesPtr& changes) {
    // Before the steps that waited for this save: a stop must reach a node before it begins.
    if (!changes->unreadSignals.empty()) events_.signalled(run, changes->unreadSignals);
    bool again = false;
    {
        // Confirming and ending share one lock, so no Save can see the one without the other.
        const std::lock_guard lock(run->mutex);
        changes->Confirm(*run);
        again = run->saves.End();
    }
    if (again) Submit(run, Take(*run), {});
    // The exchange empties the list first, so no call is made twice and what the calls hold is
    // released after the loop.
    for (const auto& next : std::exchange(changes->then, {})) next();
}

// The database refuses something in this run, most likely for its size: the run ends without its results, and when that
// doesn't help, without the rows of its nodes.
void RunWriter::GiveUp(const RunPtr& run, const Changes& changes, const std::string& words,
                       const base::Reason& reason) {
    bool closes = false;
    {
        const std::lock_guard lock(run->mutex);
        if (run->IsDropped()) return;
        // Back into the run first, so that what follows also covers the changes that were refused.
        changes.PutBack(*run);
        run->ForgetResults("its result can't be stored: " + words, reason);
        run->error = "what the run brought can't be stored: " + words;
        if (run->status == Status::Done) run->status = Status::Error;
        run->MarkDirty();
        closes = run->CancelAll();
        // They stay marked as changed, and so are never tried again.
        if (run->refusals++ > 0) {
            // Each round gives up more. The first keeps these rows and drops only results, the
            // second (`refusals` was 1) drops instances and variables, and the third also drops
            // the lists below.
            run->unsaved.instances.clear();
            run->unsaved.variables.clear();
        }
        if (run->refusals > 2) {
            run->unsaved.cancelled.clear();
            run->unsaved.closingWrites.clear();
        }
    }
    Submit(run, Take(*run), {});
    if (closes) events_.mustClose(run);
}

std::size_t RunWriter::CountSaves() {
    const std::lock_guard lock(mutex_);
    return saves_;
}

// A save that pauses in Retry before its next try is not in this count.
void RunWriter::WaitForSaves() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return saves_ == 0; });
}

}  // namespace runs
