/*
 * Stores a run's changes asynchronously, with at most one batch per run in flight. Save starts a
 * batch or leaves its callback for a later one; Write collects the changes, Submit hands them to
 * the database, and the outcome leads to Saved or Retry, which turns to GiveUp when refusals
 * persist. The run's mutex guards saving_ and save_again_, while mutex_ guards the count of
 * submitted batches.
 */
#include "runs/live/run_writer.h"

#include <algorithm>
#include <future>
#include <utility>

#include "base/log.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

// A save that meets an outage is tried for ever, since the run can't go on without it. Only data that the database
// refuses is given up.
constexpr std::chrono::milliseconds kFirstPause = 100ms;
constexpr std::chrono::milliseconds kMaxPause = 2s;
// Refusals one to three are tried again; the fourth makes the writer give up. Outages in between
// don't count.
constexpr int kMaxRefusals = 3;
constexpr int kTriesPerLogLine = 30;

struct Failure {
    std::string reason;
    bool isOutage = false;
};

// Any standard exception but storage::Unavailable counts as a refusal, so an unknown one can't
// keep a save going for ever.
Failure Examine(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const base::Error& error) {
        return {.reason = std::string(error.what()) + (error.Cause().empty() ? "" : ": " + error.Cause()),
                .isOutage = dynamic_cast<const storage::Unavailable*>(&error) != nullptr};
    } catch (const std::exception& error) {
        return {.reason = error.what()};
    }
}

}  // namespace

void RunWriter::Save(const RunPtr& run, std::function<void()> then) {
    {
        const std::lock_guard lock(run->mutex);
        // The save in flight looks again when it has ended.
        if (run->saving_ || Changes::Any(*run)) {
            // While a save is in flight this queues even when nothing new has changed, since that
            // data isn't durable yet.
            if (then) run->after_save_.push_back(std::move(then));
            if (run->saving_) {
                run->save_again_ = true;
                return;
            }
            run->saving_ = true;
            // A moved-from std::function has no specified state, and the test after the lock
            // relies on it being empty.
            then = nullptr;
        } else {
            if (!then) return;
        }
    }
    if (then) return then();
    Write(run);
}

bool RunWriter::SaveNow(const RunPtr& run) {
    const auto saved = std::make_shared<std::promise<void>>();
    std::future<void> future = saved->get_future();
    Save(run, [saved] { saved->set_value(); });
    try {
        future.get();
        return true;
    } catch (const std::future_error&) {
        return false;
    }
}

void RunWriter::Write(const RunPtr& run) {
    std::shared_ptr<Changes> changes;
    {
        const std::lock_guard lock(run->mutex);
        // Reset under the same lock that collects the changes: a Save before this is covered by
        // this batch, one after it asks for another.
        run->save_again_ = false;
        changes = std::make_shared<Changes>(*run, uids_);
    }
    Submit(run, changes, {});
}

void RunWriter::Submit(const RunPtr& run, const ChangesPtr& changes, Tries tries) {
    {
        const std::lock_guard lock(mutex_);
        ++saves_;
    }
    databases_.OfProject(run->Record().project)
        .WriteLater([changes, tries](storage::Connection& connection) { changes->Write(connection, tries.failed > 0); },
                    [this, run, changes, tries](std::exception_ptr failure) {
                        // The count drops only after this, so that a follow-up batch from Saved is
                        // counted first and WaitForSaves sees no zero in between.
                        if (failure) Retry(run, changes, tries, failure);
                        else Saved(run, changes);
                        const std::lock_guard lock(mutex_);
                        --saves_;
                        changed_.notify_all();
                    });
}

void RunWriter::Retry(const RunPtr& run, const ChangesPtr& changes, Tries tries, const std::exception_ptr& thrown) {
    const Failure failure = Examine(thrown);
    if (tries.failed % kTriesPerLogLine == 0)
        base::log::Error("[{}] The run can't be stored, trying again: {}", run->Uid(), failure.reason);
    // The pauses are 100, 200, 400, 800 and 1600 ms, then 2 s. The exponent is capped because
    // outages are retried without end and the shift would overflow.
    const auto pause = std::min(kMaxPause, kFirstPause * (1 << std::min(tries.failed, 10)));
    ++tries.failed;
    if (!failure.isOutage) ++tries.refused;
    background_.At(base::Now() + pause, [this, run, changes, tries, reason = failure.reason] {
        if (tries.refused <= kMaxRefusals) return Submit(run, changes, tries);
        background_.Later([this, run, changes, reason] { GiveUp(run, *changes, reason); });
    });
}

void RunWriter::Saved(const RunPtr& run, const ChangesPtr& changes) {
    bool again = false;
    {
        const std::lock_guard lock(run->mutex);
        again = run->save_again_;
        // Stays true when another round follows, so no other Save can start a second batch in
        // between.
        run->saving_ = again;
    }
    if (again) Write(run);
    for (const auto& next : changes->then) next();
}

// The database refuses something in this run, most likely for its size: the run ends without its results, and when that
// doesn't help, without the rows of its nodes.
void RunWriter::GiveUp(const RunPtr& run, const Changes& changes, const std::string& reason) {
    bool closes = false;
    {
        const std::lock_guard lock(run->mutex);
        changes.PutBack(*run);
        run->ForgetResults();
        run->error = "what the run brought can't be stored: " + reason;
        if (run->status == Status::Done) run->status = Status::Error;
        run->MarkDirty();
        run->RequestStop();
        closes = run->CancelAll();
        // They stay marked as changed, and so are never tried again.
        if (std::exchange(run->gave_up_, true)) {
            run->changed_instances_.clear();
            run->changed_variables_.clear();
        }
    }
    // Calls Write directly because saving_ is still true here: Save would only queue behind a
    // batch that has already failed.
    Write(run);
    if (closes) close_(run);
}

std::size_t RunWriter::CountSaves() {
    const std::lock_guard lock(mutex_);
    return saves_;
}

void RunWriter::WaitForSaves() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return saves_ == 0; });
}

}  // namespace runs
