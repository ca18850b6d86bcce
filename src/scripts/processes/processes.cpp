/*
 * Runs a program in a child process and gathers its output until it ends, is stopped, runs out of
 * time or exceeds a limit. Supervise does this for both Run and RunDaemon: Collectors read the two
 * pipes, one poll loop also watches the child and the stop signals, and the child is ended after
 * the loop, whatever the reason for leaving it. Each start first makes sure, under a lock, that a
 * reaper runs.
 */
#include "scripts/processes/processes.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/error.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "config/settings.h"
#include "scripts/processes/frames.h"
#include "scripts/processes/orphans.h"
#include "scripts/processes/program_copy.h"
#include "scripts/processes/stop_event.h"

extern char** environ;

namespace scripts {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// How long to wait for output that a script has piped through another program, which ends a moment later: python3 x.py
// | tee, or > >(sed ...).
constexpr auto kDrainTimeout = 100ms;

Environment MakeEnvironment() {
    Environment variables;
    for (char** variable = environ; *variable; ++variable) {
        const std::string_view text = *variable;
        const std::size_t sign = text.find('=');
        // The first sign divides name and value, so A=b=c gives A the value b=c. Entries without
        // one are dropped.
        if (sign != std::string_view::npos) variables.emplace(text.substr(0, sign), text.substr(sign + 1));
    }
    for (const char* secret : config::kSecretVariables) variables.erase(secret);
    // Whatever else a setting may be read from, now or later.
    config::InitEnv({}, [&](const char* name) {
        variables.erase(name);
        return std::string();
    });
    return variables;
}

// The reading end of a pipe on which the child writes.
class Collector {
public:
    enum class Keeps { All, End };

    Collector(Keeps keeps, const Processes::Listener& listener) : keeps_(keeps), listener_(listener) {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0)
            throw base::Error(base::codes::kInternal, "can't start the script", std::strerror(errno));
        reading_ = base::File(ends[0]);
        writing_ = base::File(ends[1]);
        ::fcntl(ends[0], F_SETFL, O_NONBLOCK);
    }

    int Writing() const { return writing_.Number(); }
    void CloseWriting() { writing_.Close(); }
    int Number() const { return reading_.Number(); }
    bool IsOpen() const { return reading_.IsOpen(); }

    // Reads what is available. False when the output has exceeded its limit.
    bool Read() {
        char piece[std::size_t(64) << 10];
        // Goes on until the pipe is empty, which EAGAIN tells because the end is non-blocking, or
        // until no writer is left, when read returns 0. Other errors close the end too, so that
        // Supervise doesn't wait for it.
        while (IsOpen()) {
            const ssize_t count = ::read(Number(), piece, sizeof piece);
            if (count < 0 && errno == EINTR) continue;
            if (count < 0 && errno == EAGAIN) break;
            if (count <= 0) reading_.Close();
            else if (!Add({piece, static_cast<std::size_t>(count)})) return false;
        }
        return true;
    }

    std::string text;

private:
    // With All, a piece that would pass the limit is refused before it is stored or heard. With
    // End, the listener hears all of it, and the front of the text is cut afterwards: 65,536 bytes
    // kept and 100 new ones drop the oldest 100.
    bool Add(std::string_view piece) {
        if (keeps_ == Keeps::All && text.size() + piece.size() > Processes::kMaxOutput) return false;
        text.append(piece);
        if (listener_) listener_(piece);
        if (keeps_ == Keeps::End && text.size() > Processes::kKeptOfDaemon)
            text.erase(0, text.size() - Processes::kKeptOfDaemon);
        return true;
    }

    const Keeps keeps_;
    // Only a reference: the listener must outlive the collector.
    const Processes::Listener& listener_;
    base::File reading_;
    base::File writing_;
};

}  // namespace

const std::string kTooMuchOutput = fmt::format("the script has printed more than {} MiB", Processes::kMaxOutput >> 20);

std::string Ended::Failure() const {
    if (WIFSIGNALED(status)) return "signal: " + base::Lower(::strsignal(WTERMSIG(status)));
    return fmt::format("exit status {}", WEXITSTATUS(status));
}

std::string ErrorText(std::string_view text) {
    // It is stored several times, logged, and shown in lists.
    constexpr std::size_t kMaxErrorText = std::size_t(16) << 10;
    // A text of 20,000 bytes keeps 8,192 at each end and reports 3,616 left out. The cut may fall
    // inside a character, so the conversion to UTF-8 comes after it.
    constexpr std::size_t kHalf = kMaxErrorText / 2;
    if (text.size() <= kMaxErrorText) return base::ToUtf8(text);
    return base::ToUtf8(fmt::format("{}\n[{} bytes left out]\n{}", text.substr(0, kHalf), text.size() - kMaxErrorText,
                                    text.substr(text.size() - kHalf)));
}

Processes::Processes(std::int64_t max_memory, const std::filesystem::path& folder)
    : environment_(MakeEnvironment()), server_mark_(ServerMark(folder)), watchdog_(tracker_, max_memory) {
    EndOrphans();
}

// A second call replaces the task of the first, and with it the grace. Once requested, the stop
// can't be taken back: WhyNotBegin then refuses every later Run.
void Processes::StopAll(std::chrono::milliseconds grace) {
    ender_.emplace("end scripts", grace, [this](const std::stop_token&) { end_.request_stop(); });
}

void Processes::EnsureReaper() {
    const std::lock_guard lock(reaper_mutex_);
    if (reaper_ && !reaper_->HasEnded()) return;
    auto [ours, theirs] = MakeSockets();
    const Command command{.arguments = CopyOfProgram(Role::Reaper),
                          .variables = {{std::string(kServerVariable), server_mark_}}};
    // The fourth place makes the socket descriptor 3 of the copy.
    reaper_ = std::make_unique<Child>(command, environment_, std::initializer_list<int>{-1, -1, -1, theirs.Number()},
                                      tracker_);
    reaper_socket_ = std::move(ours);
}

std::unique_ptr<Child> Processes::Start(const Command& command, std::initializer_list<int> files) {
    EnsureReaper();
    return std::make_unique<Child>(command, environment_, files, tracker_);
}

std::optional<Ended::Why> Processes::WhyNotBegin(Clock::time_point deadline, const std::stop_token& stop) const {
    if (stop.stop_requested() || end_.stop_requested()) return Ended::Why::Stopped;
    if (deadline <= Clock::now()) return Ended::Why::TimedOut;
    return std::nullopt;
}

Ended Processes::Supervise(const Command& command, Clock::time_point deadline, const std::stop_token& stop,
                           const Started* started, const Listener& listener) {
    if (const auto why = WhyNotBegin(deadline, stop)) return {.why = *why};
    const Collector::Keeps keeps = started ? Collector::Keeps::End : Collector::Keeps::All;
    Collector output(keeps, listener);
    Collector errors(keeps, listener);
    const StopEvent stop_event(stop, end_.get_token());
    const auto child = Start(command, {-1, output.Writing(), errors.Writing()});
    // While this process held a writing end itself, the pipes would never report their end, and
    // the loop would run on to the deadline.
    output.CloseWriting();
    errors.CloseWriting();
    const ResourceWatchdog::Hold hold(watchdog_, *child);
    if (started) (*started)(child->Id());

    Ended ended;
    bool has_exited = false;
    while (!has_exited || output.IsOpen() || errors.IsOpen()) {
        // Rounded down, the last fraction of a millisecond would count as a timeout already.
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(deadline - Clock::now());
        if (left <= 0ms) {
            if (!has_exited) ended.why = Ended::Why::TimedOut;
            break;
        }
        // Closed ones are negative, which poll leaves out.
        pollfd files[] = {{output.Number(), POLLIN, 0},
                          {errors.Number(), POLLIN, 0},
                          {has_exited ? -1 : child->Ending(), POLLIN, 0},
                          {stop_event.Number(), POLLIN, 0}};
        ::poll(files, std::size(files), static_cast<int>(std::min<std::int64_t>(left.count(), 3'600'000)));
        if (files[3].revents) {
            ended.why = Ended::Why::Stopped;
            break;
        }
        if (!output.Read() || !errors.Read()) {
            ended.why = Ended::Why::Excess;
            ended.excess = kTooMuchOutput;
            break;
        }
        if (files[2].revents) {
            // The watchdog has a reason, so the rest of the output isn't awaited. `why` still says
            // Exited here and becomes Excess below.
            if (!hold.Excess().empty()) break;
            has_exited = true;
            // From here the deadline only limits the draining; passing it no longer counts as a
            // timeout.
            deadline = std::min(deadline, Clock::now() + kDrainTimeout);
        }
    }
    ended.status = child->End();
    if (ended.why == Ended::Why::Exited) {
        // Reads once more what was written before the end. Too much output takes precedence over
        // what the watchdog reports.
        ended.excess = !output.Read() || !errors.Read() ? kTooMuchOutput : hold.Excess();
        if (!ended.excess.empty()) ended.why = Ended::Why::Excess;
    }
    ended.output = std::move(output.text);
    ended.errors = std::move(errors.text);
    return ended;
}

}  // namespace scripts
