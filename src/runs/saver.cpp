/*
 * Stores the unsaved changes of a run in the background, with at most one save per run in flight.
 * `Save` starts one or leaves a note for the one in flight. `Write` takes the changes under the
 * run's lock, `Submit` hands them to the database of the run's project, and `Saved` starts the
 * next save or, after a failure, another try. The run's mutex guards its save flags, while
 * `mutex_` guards the count that `WaitForSaves` watches.
 */
#include "runs/saver.h"

#include <algorithm>
#include <future>
#include <utility>

#include "base/log.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

// A save that fails is tried again and again, since the run can't go on without it.
constexpr std::chrono::milliseconds kFirstPause = 100ms;
constexpr std::chrono::milliseconds kLongestPause = 10s;
// Tries count from zero, so the fourth failure is the first that can lead to `GiveUp`. While the
// database refuses other writes too, the tries go on without end.
constexpr int kMostTries = 3;

std::string Reason(const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const base::Error& error) {
        return std::string(error.what()) + (error.Cause().empty() ? "" : ": " + error.Cause());
    } catch (const std::exception& error) {
        return error.what();
    }
}

}  // namespace

void Saver::Save(const RunPtr& run, std::function<void()> then) {
    {
        const std::lock_guard lock(run->mutex);
        // The save in flight looks again when it has ended.
        if (run->saving_ || Changes::Any(*run)) {
            if (then) run->after_save_.push_back(std::move(then));
            if (run->saving_) {
                run->save_again_ = true;
                return;
            }
            run->saving_ = true;
            // A moved-from function may still look set, and the test below must tell that it now
            // waits in the run.
            then = nullptr;
        } else {
            if (!then) return;
        }
    }
    if (then) return then();
    Write(run);
}

// Blocks, so the caller must not hold the run's lock, which `Saved` needs. If the callback is
// dropped without being called, its promise breaks and the result is false.
bool Saver::SaveNow(const RunPtr& run) {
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

void Saver::Write(const RunPtr& run) {
    std::shared_ptr<Changes> changes;
    {
        const std::lock_guard lock(run->mutex);
        // Cleared under the same lock that takes the changes, so a request that comes later sets
        // it again and isn't lost.
        run->save_again_ = false;
        changes = std::make_shared<Changes>(*run, uids_);
    }
    Submit(run, changes, 0);
}

void Saver::Submit(const RunPtr& run, const std::shared_ptr<Changes>& changes, int tries) {
    {
        const std::lock_guard lock(mutex_);
        ++saves_;
    }
    databases_.OfProject(run->About().project)
        .WriteLater([changes, tries](storage::Connection& connection) { changes->Write(connection, tries > 0); },
                    [this, run, changes, tries](std::exception_ptr failure) {
                        Saved(run, changes, tries, std::move(failure));
                        const std::lock_guard lock(mutex_);
                        --saves_;
                        changed_.notify_all();
                    });
}

void Saver::Saved(const RunPtr& run, const std::shared_ptr<Changes>& changes, int tries, std::exception_ptr failure) {
    if (failure) {
        const std::string reason = Reason(failure);
        base::log::Error("[{}] The run can't be stored, trying again: {}", run->Uid(), reason);
        // Doubles from 100 ms: 200, 400 and so on, until the eighth failure would give 12.8 s and
        // is cut to 10 s. The inner limit keeps the shift from overflowing.
        const auto pause = std::min(kLongestPause, kFirstPause * (1 << std::min(tries, 10)));
        background_.At(base::Now() + pause, [this, run, changes, tries, reason] {
            background_.Later([this, run, changes, tries, reason] {
                if (tries >= kMostTries && DatabaseWorks()) GiveUp(run, *changes, reason);
                else Submit(run, changes, tries + 1);
            });
        });
        return;
    }
    bool again = false;
    {
        const std::lock_guard lock(run->mutex);
        again = run->save_again_;
        // Stays set when another save follows, so no other thread can start one before `Write`
        // does.
        run->saving_ = again;
    }
    if (again) Write(run);
    for (const auto& next : changes->then) next();
}

bool Saver::DatabaseWorks() {
    try {
        databases_.Main().Write([](storage::Connection& connection) { connection.Delete<Execution>("where uid=''"); });
        return true;
    } catch (const base::Error&) {
        return false;
    }
}

// The database takes other writes, so something in this run is too large for it: the run ends without its results, and
// when that doesn't help, without the rows of its nodes.
void Saver::GiveUp(const RunPtr& run, const Changes& changes, const std::string& reason) {
    bool closes = false;
    {
        const std::lock_guard lock(run->mutex);
        changes.PutBack(*run);
        run->ForgetResults();
        run->error = "what the run brought can't be stored: " + reason;
        if (run->status == Status::Done) run->status = Status::Error;
        run->ChangeSelf();
        run->RequestStop();
        closes = run->CancelAll();
        // They stay marked as changed, and so are never tried again.
        if (std::exchange(run->gave_up_, true)) {
            run->changed_instances_.clear();
            run->changed_variables_.clear();
        }
    }
    // `saving_` is still set from the failed save, so `Save` would only leave a note that nobody
    // reads.
    Write(run);
    if (closes) close_(run);
}

std::size_t Saver::CountSaves() {
    const std::lock_guard lock(mutex_);
    return saves_;
}

void Saver::WaitForSaves() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return saves_ == 0; });
}

}  // namespace runs
