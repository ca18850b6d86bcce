/*
 * Lends each script a worker, a long-lived child that is connected by a socket pair. Run takes an
 * idle worker or starts one, sends the job as a frame and polls for the answer, the deadline and
 * the bell. Only a worker that has answered in full goes back to the idle ones. In all other cases
 * it is destroyed, so a late answer can't reach the next script.
 */
#include "scripts/interpreters.h"

#include <poll.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>
#include <optional>
#include <utility>

#include "base/error.h"
#include "scripts/bell.h"
#include "scripts/frames.h"
#include "scripts/interpreter.h"

namespace scripts {
namespace {

using Clock = std::chrono::steady_clock;

// More than these wait only while they are at work.
constexpr std::size_t kMostIdle = 8;
// One that has grown beyond this makes room for a fresh one.
constexpr std::int64_t kMostKept = std::int64_t(200) << 20;

struct Pair {
    File ours;
    File theirs;
};

Pair MakePair() {
    int ends[2];
    // Without SOCK_CLOEXEC other children would inherit the ends, and an open copy would hide that
    // a worker has died.
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0)
        throw base::Error(base::codes::kInternal, "can't start the script", std::strerror(errno));
    return {File(ends[0]), File(ends[1])};
}

std::string ArgumentOf(Embedded language) {
    return std::string(kInterpreterArgument) + (language == Embedded::Lua ? "lua" : "javascript");
}

}  // namespace

// The child gets its end as descriptor 3, which is kJobs. Our copy of that end closes with the
// parameter once the child has started. If it stayed open, the end of the child would not end the
// stream, and Run would wait until the deadline.
struct Interpreters::Worker {
    Worker(Embedded language, Pair pair, const std::vector<std::string>& environment)
        : language(language),
          jobs(std::move(pair.ours)),
          child({.arguments = {"/proc/self/exe", ArgumentOf(language)}}, environment,
                {-1, -1, -1, pair.theirs.Number()}, Child::Life::Long) {}

    const Embedded language;
    const File jobs;
    Child child;
};

Interpreters::Interpreters(Processes& processes, std::int64_t most_memory)
    : processes_(processes), most_memory_(most_memory) {}
// Stands here because Worker is incomplete in the header, and the list of idle workers must be
// able to destroy it.
Interpreters::~Interpreters() = default;

std::unique_ptr<Interpreters::Worker> Interpreters::Take(Embedded language) {
    {
        const std::lock_guard lock(mutex_);
        const auto found = std::find_if(idle_.rbegin(), idle_.rend(),
                                        [&](const auto& worker) { return worker->language == language; });
        // Searched from the back, so the worker used last goes first. A reverse iterator's base
        // lies one element further on, hence the step before erasing.
        if (found != idle_.rend()) {
            auto worker = std::move(*found);
            idle_.erase(std::next(found).base());
            return worker;
        }
    }
    // Outside the lock, so that starting a process doesn't hold up others.
    return std::make_unique<Worker>(language, MakePair(), processes_.Environment());
}

void Interpreters::GiveBack(std::unique_ptr<Worker> worker) {
    const std::lock_guard lock(mutex_);
    // With eight waiting already, the worker ends with its pointer.
    if (idle_.size() < kMostIdle) idle_.push_back(std::move(worker));
}

Evaluated Interpreters::Run(Embedded language, Job job, Clock::time_point deadline, const std::stop_token& stop) {
    // So that Lua can say by itself that there is no more, before the whole process is ended.
    job.memory = most_memory_ / 2;
    const Bell bell(stop, processes_.End());
    auto worker = Take(language);
    // Declared after the worker, so that it goes first on every return: it refers to the worker's
    // child.
    std::optional<Guard::Hold> hold(std::in_place, processes_.Guard(), worker->child);
    Evaluated evaluated;
    Frame answer;
    Frame::State state = SendFrame(worker->jobs.Number(), json::Text(json::ToValue(job))) ? Frame::State::Incomplete
                                                                                          : Frame::State::Broken;
    while (state == Frame::State::Incomplete) {
        // Rounded up, so 0.4 ms left still waits for 1 ms instead of counting as over. The wait
        // below is at most an hour, which fits an int, and the loop starts another if time is
        // left.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now());
        if (left.count() <= 0) {
            evaluated.why = Ended::Why::TimedOut;
            return evaluated;
        }
        pollfd files[] = {{worker->jobs.Number(), POLLIN, 0}, {bell.Number(), POLLIN, 0}};
        ::poll(files, std::size(files), static_cast<int>(std::min<std::int64_t>(left.count(), 3'600'000)));
        if (files[1].revents) {
            evaluated.why = Ended::Why::Stopped;
            return evaluated;
        }
        // A failed poll leaves the zeros in place, so an interrupted one just goes round again.
        if (files[0].revents) state = answer.Read(worker->jobs.Number());
    }
    if (state == Frame::State::Broken) {
        // The guard notes its reason before it kills, so the reason is there by the time the
        // stream breaks.
        const std::string excess = hold->Excess();
        evaluated.returned.error = excess.empty() ? "the script has ended its interpreter" : excess;
        return evaluated;
    }
    evaluated.returned = json::To<Returned>(json::Parse(answer.Text()));
    // From now on somebody else may use the worker.
    hold.reset();
    if (evaluated.returned.memory < kMostKept) GiveBack(std::move(worker));
    return evaluated;
}

}  // namespace scripts
