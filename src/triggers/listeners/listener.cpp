/*
 * Keeps one transport listening in a thread of its own and turns the messages it brings into runs
 * of a workflow. Run calls the transport's Listen again after each failure, with pauses from a
 * backoff; the transport in turn calls Ready once it is connected and StartRuns with what has
 * arrived. StartRuns stores messages in batches, holds back while too many runs are waiting, and
 * repeats what fails. Both report through Failed and Works, which keep problem_ and the stored
 * problems in step.
 */
#include "triggers/listeners/listener.h"

#include <pthread.h>

#include <algorithm>

#include "base/backoff.h"
#include "base/error.h"
#include "base/log/log.h"
#include "base/sleep.h"
#include "base/text/utf8.h"
#include "runs/runs.h"
#include "triggers/listeners/listener_problems.h"

namespace triggers {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Run and StartRuns each begin with a copy, so the waits of one don't lengthen those of the other.
constexpr base::Backoff kBackoff(500ms, 10s);
// One commit for so many messages: more would only make the first of them wait.
constexpr std::size_t kMaxBatch = 256;
constexpr std::size_t kMaxBatchBytes = 4 << 20;
constexpr std::size_t kMaxOpenRuns = 2000;  // of one workflow in memory, by a listener
constexpr std::int64_t kMaxUnclaimedRuns = 2000;
// After a count just below 2000, two more batches of 256 pass before the next one, since 256 is
// still below 500. The limit is therefore a rough one.
constexpr std::size_t kMaxUncounted = 500;
constexpr int kMaxRefusals = 3;
constexpr std::size_t kMaxLoggedText = 1000;

std::string WithCause(const base::Error& error) {
    return error.Cause().empty() ? error.what() : fmt::format("{} [{}]", error.what(), error.Cause());
}

// Needs at least one message. A single one above 4 MiB still gives 1, or StartRuns would never get
// past it. Messages of 3 MiB, 1 MiB and 1 byte give 2.
std::size_t BatchSize(std::span<const std::string> messages) {
    std::size_t count = 0;
    for (std::size_t bytes = 0; count < std::min(messages.size(), kMaxBatch); ++count) {
        bytes += messages[count].size();
        if (bytes > kMaxBatchBytes) break;
    }
    return std::max<std::size_t>(count, 1);
}

}  // namespace

// The thread starts within the constructor, so the members it uses have to be declared before
// thread_ to be ready for it. has_ended_ is set last, when the transport's Listen has returned for
// good.
Listener::Listener(Target target, Transport& transport, runs::Runs& runs, ListenerProblems& problems)
    : target_(std::move(target)),
      transport_(transport),
      runs_(runs),
      problems_(problems),
      thread_([this](const std::stop_token& stop) {
          stop_ = stop;
          Run(stop);
          has_ended_ = true;
      }) {}

bool Listener::IsSet(const std::atomic<bool>& flag, std::chrono::milliseconds wait) {
    for (const auto end = Clock::now() + wait; !flag && Clock::now() < end;) std::this_thread::sleep_for(1ms);
    return flag;
}

void Listener::Run(const std::stop_token& stop) {
    pthread_setname_np(pthread_self(), "listener");
    base::Backoff backoff = kBackoff;
    while (!stop.stop_requested()) {
        const auto begin = Clock::now();
        try {
            transport_.Listen(*this);
            // A return without a stop is final: there is no further attempt, and the problem is
            // kept here without going to problems_.
            if (!stop.stop_requested())
                SetProblem("a client has told it to listen no more: switch it off and on again");
            break;
        } catch (const base::Error& error) {
            Failed(WithCause(error));
        } catch (const std::exception& error) {
            Failed(error.what());
        }
        base::Sleep(backoff.NextAfter(Clock::now() - begin), stop);
    }
    base::log::Info("[{}] workflow {} listens no more", target_.kind, target_.workflowId);
}

void Listener::Ready(std::string source) {
    source_ = std::move(source);
    Works();
}

void Listener::Works() {
    // StartRuns calls this after each batch it has stored, so the usual case ends here without a
    // lock or a log entry.
    if (has_begun_ && problem_.empty()) return;
    if (!problem_.empty()) {
        SetProblem("");
        problems_.Clear(target_.workflowId);
    }
    has_begun_ = true;
    base::log::Info("[{}] workflow {} listens to {}", target_.kind, target_.workflowId, source_);
}

void Listener::Failed(const std::string& problem) {
    // A problem that comes back with each attempt is told once, and errors that follow from a stop
    // aren't told.
    if (problem == problem_ || stop_.stop_requested()) return;
    SetProblem(problem);
    problems_.Set(target_.workflowId, problem);
    has_begun_ = true;
    base::log::Error("[{}] workflow {} can't listen, trying again: {}", target_.kind, target_.workflowId, problem);
}

void Listener::SetProblem(const std::string& problem) {
    const std::lock_guard lock(mutex_);
    problem_ = problem;
}

std::string Listener::Problem() const {
    const std::lock_guard lock(mutex_);
    return problem_;
}

void Listener::StartAllRuns(std::span<const std::string> messages) {
    if (const std::size_t left = messages.size() - StartRuns(messages); left > 0)
        base::log::Error("[{}] workflow {} was stopped before its last {} messages could be stored", target_.kind,
                         target_.workflowId, left);
}

void Listener::Lost(std::uint32_t count) const {
    base::log::Warning("[{}] workflow {}: {} messages came too quickly and are lost", target_.kind, target_.workflowId,
                       count);
}

// Runs that have waited for a while leave memory, so this ends. A stop ends it, too: then only what is in hand follows.
// In a cluster, the runs that no process has room for wait in the database, and are counted now and then.
void Listener::WaitWhileCrowded() {
    const auto is_crowded = [this] {
        // With fewer than 2000 runs in all, no workflow can have as many, and the search through
        // them is spared.
        return runs_.Owned().Count() >= kMaxOpenRuns &&
               std::ranges::count_if(runs_.Owned().All(), [this](const runs::RunPtr& run) {
                   return run->Record().workflowId == target_.workflowId;
               }) >= static_cast<std::ptrdiff_t>(kMaxOpenRuns);
    };
    while (!stop_.stop_requested() && is_crowded()) base::Sleep(20ms, stop_);
    while (!stop_.stop_requested() && uncounted_ >= kMaxUncounted) {
        if (runs_.Reader().CountUnclaimed(target_.project, target_.workflowId) < kMaxUnclaimedRuns) uncounted_ = 0;
        else base::Sleep(1s, stop_);
    }
}

void Listener::StartSome(std::span<const std::string> messages) {
    runs_.CreateExecutionTasks(target_.workflowId, messages);
    // After the call, so that messages which were refused don't count.
    uncounted_ += messages.size();
    if (!base::log::Enabled(base::log::Level::Info)) return;
    for (const std::string& message : messages)
        base::log::Info("[{}] workflow {} received: {}", target_.kind, target_.workflowId,
                        base::FirstCharacters(message, kMaxLoggedText));
}

// Returns how many messages from the front are dealt with, be they stored or left out. It is less
// than all of them only after a stop.
std::size_t Listener::StartRuns(std::span<const std::string> messages) {
    std::size_t done = 0;
    std::size_t alone = 0;  // so many of the next messages go one by one, since one of them was refused
    int refusals = 0;
    base::Backoff backoff = kBackoff;
    const auto fail = [&](const base::Error& error) {
        Failed(WithCause(error));
        base::Sleep(backoff.Next(), stop_);
        return stop_.stop_requested();
    };
    while (done < messages.size()) {
        const auto rest = messages.subspan(done);
        const std::size_t count = alone > 0 ? 1 : BatchSize(rest);
        try {
            WaitWhileCrowded();
            StartSome(rest.first(count));
            Works();
        } catch (const storage::Unavailable& error) {
            // Tried again without limit and not counted as a refusal, since no message is to
            // blame. It has to be caught ahead of base::Error, from which it derives.
            if (fail(error)) return done;
            continue;
        } catch (const base::Error& error) {
            // Without its workflow, this listener is about to be stopped, and the messages stay with their source.
            if (error.Code() == base::codes::kNotExist || (count == 1 && ++refusals < kMaxRefusals)) {
                // A message on its own is tried three times: refusals 1 and 2 wait and repeat it,
                // the third goes on to leave it out.
                if (fail(error)) return done;
                continue;
            }
            if (count > 1) {
                // The same messages come again one by one, so that only those at fault are left
                // out. After a refused batch of 256, alone falls from 256 to 0, and then batches
                // return. This counts on a refused batch leaving nothing stored.
                alone = count;
                continue;
            }
            base::log::Error("[{}] workflow {} can't be started by this message, which is left out: {}: {}",
                             target_.kind, target_.workflowId, WithCause(error),
                             base::FirstCharacters(rest.front(), kMaxLoggedText));
        }
        // Reached by messages that are stored and by one that is left out. The minimum keeps alone
        // from wrapping below zero when a whole batch has gone through.
        done += count;
        alone -= std::min(alone, count);
        refusals = 0;
        backoff = kBackoff;
    }
    return done;
}

}  // namespace triggers
