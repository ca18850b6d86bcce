/*
 * Runs each script on a worker process that serves one script at a time, and keeps the fit ones
 * for later. `Run` takes an idle worker or starts one, sends the job through a socket, and
 * collects log parts until the final answer comes. Only a worker whose answer doesn't call it
 * spent goes back to the list; on every other way out it is destroyed with its `unique_ptr`. The
 * lock guards the idle list alone, since a worker in use belongs to a single call.
 */
#include "scripts/interpreters/interpreters.h"

#include <poll.h>

#include <algorithm>
#include <iterator>
#include <optional>
#include <utility>

#include "scripts/processes/frames.h"
#include "scripts/processes/stop_event.h"

namespace scripts {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Starting a worker takes as long as hundreds of scripts, so those that a burst has needed stay for a while, and a few
// permanently.
constexpr auto kMaxIdleTime = 20s;
// Counts the whole list, whatever the commands of its workers are.
constexpr std::size_t kMinIdleWorkers = 4;
// The kernel keeps the space of deleted files that a worker's sandbox names, until that worker ends.
constexpr auto kMaxAge = 10min;

}  // namespace

// `jobs` is our end of the socket, and `idleSince` means something only once `GiveBack` has set
// it.
struct Interpreters::Worker {
    Command command;
    base::File jobs;
    std::unique_ptr<Child> child;
    Clock::time_point idleSince;
    Clock::time_point startedAt = Clock::now();
};

Interpreters::Interpreters(Processes& processes, std::int64_t max_memory)
    : processes_(processes),
      max_memory_(max_memory),
      tidying_("end idle interpreters", kMaxIdleTime, [this](const std::stop_token&) { EndNeedless(); }) {}
// Defined here, where `Worker` is complete, as destroying the list requires.
Interpreters::~Interpreters() = default;

std::unique_ptr<Interpreters::Worker> Interpreters::Take(const Command& interpreter) {
    for (;;) {
        std::unique_ptr<Worker> worker;
        {
            const std::lock_guard lock(mutex_);
            // Finds the most recently used match, so that surplus workers stay at the back and
            // grow old enough to be ended.
            const auto found = std::ranges::find(idle_, interpreter, &Worker::command);
            if (found == idle_.end()) break;
            worker = std::move(*found);
            idle_.erase(found);
        }
        // Somebody may have killed it meanwhile.
        if (!worker->child->HasEnded()) return worker;
    }
    // The fourth place makes their end descriptor 3 in the worker, which is where it waits for
    // jobs.
    auto [ours, theirs] = MakeSockets();
    return std::make_unique<Worker>(interpreter, std::move(ours),
                                    processes_.Start(interpreter, {-1, -1, -1, theirs.Number()}));
}

void Interpreters::GiveBack(std::unique_ptr<Worker> worker) {
    const std::lock_guard lock(mutex_);
    worker->idleSince = Clock::now();
    // Adding at the front keeps the list ordered by `idleSince`, so `EndNeedless` can stop at the
    // first worker from the back that is recent enough.
    idle_.push_front(std::move(worker));
}

void Interpreters::EndNeedless() {
    // Destroyed after the lock is released.
    std::deque<std::unique_ptr<Worker>> needless;
    const std::lock_guard lock(mutex_);
    const auto now = Clock::now();
    // With seven idle workers, five of them idle for 25 seconds, three go and four stay.
    for (; idle_.size() > kMinIdleWorkers && idle_.back()->idleSince + kMaxIdleTime < now; idle_.pop_back())
        needless.push_back(std::move(idle_.back()));
    // Age counts even for the last four. Moving leaves null pointers behind, which are erased
    // below.
    for (auto& worker : idle_)
        if (worker->startedAt + kMaxAge < now) needless.push_back(std::move(worker));
    std::erase(idle_, nullptr);
}

Evaluated Interpreters::Run(const Command& interpreter, Job job, Clock::time_point deadline,
                            const std::stop_token& stop) {
    if (const auto why = processes_.WhyNotBegin(deadline, stop)) return {.why = *why};
    // Half of the limit, so that Lua reports "out of memory" itself before the whole process is killed.
    job.memory = max_memory_ / 2;
    const StopEvent stop_event(stop, processes_.End());
    auto worker = Take(interpreter);
    // Declared after `worker`, and so released before it on every return.
    std::optional<ResourceWatchdog::Hold> hold(std::in_place, processes_.ResourceWatchdog(), *worker->child);
    Evaluated evaluated;
    auto& logs = evaluated.returned.logs;
    std::size_t logged = 0;
    Frame answer;
    Frame::State state = SendFrame(worker->jobs.Number(), json::Text(json::ToValue(job))) ? Frame::State::Incomplete
                                                                                          : Frame::State::Broken;
    while (state == Frame::State::Incomplete) {
        // Rounded up, so that 0.4 ms left still waits for 1 ms instead of counting as timed out.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now());
        if (left.count() <= 0) {
            evaluated.why = Ended::Why::TimedOut;
            return evaluated;
        }
        // Waits for an hour at most, which fits an int; a later deadline just takes another round.
        pollfd files[] = {{worker->jobs.Number(), POLLIN, 0}, {stop_event.Number(), POLLIN, 0}};
        ::poll(files, std::size(files), static_cast<int>(std::min<std::int64_t>(left.count(), 3'600'000)));
        // Looked at first, so a stop wins over an answer that arrives at the same moment.
        if (files[1].revents) {
            evaluated.why = Ended::Why::Stopped;
            return evaluated;
        }
        if (files[0].revents) state = answer.Read(worker->jobs.Number());
        if (state != Frame::State::Complete) continue;
        auto returned = json::To<Returned>(json::Parse(answer.Text()));
        std::ranges::move(returned.logs, std::back_inserter(logs));
        if (returned.isPart) {
            logged += answer.Text().size();
            if (logged > Processes::kMaxOutput) {
                evaluated.returned.error = kTooMuchOutput;
                return evaluated;
            }
            // Each part is a frame of its own, so the next one needs an empty frame.
            answer = Frame();
            state = Frame::State::Incomplete;
            continue;
        }
        // `logs` refers into `evaluated.returned`, so the collected lines must move out before the
        // assignment replaces it.
        returned.logs = std::move(logs);
        evaluated.returned = std::move(returned);
    }
    if (state == Frame::State::Broken) {
        // Tells a worker that took too much from one that its script has ended.
        const std::string excess = hold->Excess();
        evaluated.returned.error = excess.empty() ? "the script has ended its interpreter" : excess;
        return evaluated;
    }
    evaluated.returned.isSpent |= !hold->Excess().empty();
    // From now on somebody else may use the worker.
    hold.reset();
    if (!evaluated.returned.isSpent) GiveBack(std::move(worker));
    return evaluated;
}

}  // namespace scripts
