/*
 * Talks in lines with a running program through buffers. Send only queues text; Exchange moves
 * bytes in both directions without blocking, and TakeLine cuts finished lines from what has come.
 * Receive repeats these two and polls in between until there is a line, an end, a timeout or a
 * stop. HowEnded ends the program and words the reason.
 */
#include "scripts/processes/line_process.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <poll.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "base/error.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "scripts/processes/frames.h"
#include "scripts/processes/stop_event.h"

namespace scripts {
namespace {

using std::chrono::milliseconds;

constexpr std::size_t kKeptErrors = 2048;
// What is read at once before somebody looks at the time.
constexpr std::size_t kMaxAtOnce = std::size_t(1) << 20;

int MillisecondsUntil(std::chrono::steady_clock::time_point time) {
    // Rounds up, since 0.4 ms rounded down would make poll return at once, over and over. Past
    // times give 0, and long waits are cut to an hour, after which the callers' loops ask again.
    const auto left = std::chrono::ceil<milliseconds>(time - std::chrono::steady_clock::now()).count();
    return static_cast<int>(std::clamp<std::int64_t>(left, 0, 3'600'000));
}

// Only the reading end is non-blocking; the program gets an ordinary blocking one.
struct Pipe {
    Pipe() {
        int ends[2];
        if (::pipe2(ends, O_CLOEXEC) != 0)
            throw base::Error(base::codes::kInternal, "can't start the program", std::strerror(errno));
        reading = base::File(ends[0]);
        writing = base::File(ends[1]);
        ::fcntl(ends[0], F_SETFL, O_NONBLOCK);
    }
    base::File reading;
    base::File writing;
};

// Appends what is there. Closes the file at its end.
void ReadInto(std::string& target, base::File& file) {
    char piece[std::size_t(64) << 10];
    for (std::size_t total = 0; file.IsOpen() && total < kMaxAtOnce;) {
        const ssize_t count = ::read(file.Number(), piece, sizeof piece);
        if (count < 0 && errno == EINTR) continue;
        if (count < 0 && errno == EAGAIN) return;
        // An error closes the file just like its end, so callers need to look only at IsOpen.
        if (count <= 0) return file.Close();
        target.append(piece, static_cast<std::size_t>(count));
        total += static_cast<std::size_t>(count);
    }
}

}  // namespace

LineProcess::LineProcess(Processes& processes, const Command& command) : processes_(processes) {
    // Writing to a socket raises no signal when the program has gone.
    Sockets input = MakeSockets();
    Pipe output;
    Pipe errors;
    // Our copies of the program's ends close when the constructor returns. If one stayed open, the
    // end of the output would never show.
    child_ = processes.Start(command, {input.theirs.Number(), output.writing.Number(), errors.writing.Number()});
    input_ = std::move(input.ours);
    output_ = std::move(output.reading);
    errors_ = std::move(errors.reading);
}

void LineProcess::Send(std::string_view line) { sending_.append(line).append("\n"); }

void LineProcess::Exchange() {
    while (!sending_.empty() && input_.IsOpen()) {
        const ssize_t sent = ::send(input_.Number(), sending_.data(), sending_.size(), MSG_DONTWAIT | MSG_NOSIGNAL);
        if (sent < 0 && errno == EINTR) continue;
        // The program no longer reads, but its output is still collected. What is left in
        // `sending_` stays unsent.
        if (sent < 0 && errno != EAGAIN) input_.Close();
        if (sent <= 0) break;
        sending_.erase(0, static_cast<std::size_t>(sent));
    }
    ReadInto(received_, output_);
    ReadInto(last_errors_, errors_);
    if (last_errors_.size() > kKeptErrors) last_errors_.erase(0, last_errors_.size() - kKeptErrors);
}

// `searched_` saves scanning a long unfinished line again, and the buffer is shifted only when no
// finished line is left. From "ab\ncd" the first call gives "ab" and sets both positions to 3; the
// second finds nothing, keeps "cd" and sets them to 0 and 2.
std::optional<std::string> LineProcess::TakeLine() {
    const std::size_t end = received_.find('\n', searched_);
    if (end == received_.npos) {
        received_.erase(0, taken_);
        taken_ = 0;
        searched_ = received_.size();
        if (received_.size() > Processes::kMaxOutput)
            base::ThrowInternal(
                fmt::format("the program has sent a line of more than {} MiB", Processes::kMaxOutput >> 20));
        return std::nullopt;
    }
    std::string line = received_.substr(taken_, end - taken_);
    taken_ = searched_ = end + 1;
    return line;
}

LineProcess::Outcome LineProcess::Receive(std::string& line, Clock::time_point deadline, const std::stop_token& stop) {
    const StopEvent stopped(stop, processes_.End());
    const ResourceWatchdog::Hold hold(processes_.ResourceWatchdog(), *child_);
    for (;;) {
        if (stop.stop_requested() || processes_.End().stop_requested()) return Outcome::Stopped;
        if (deadline <= Clock::now()) return Outcome::TimedOut;
        // What it has said before its end still counts.
        const bool has_ended = child_->HasEnded();
        // Lines that are already here go out before anything is read, so a call may return without
        // an Exchange.
        if (auto next = TakeLine()) {
            line = *std::move(next);
            return Outcome::Line;
        }
        // Taken after TakeLine, which may have shortened the buffer.
        const std::size_t known = received_.size();
        Exchange();
        if (received_.size() > known) continue;
        // `has_ended` dates from before the reading, so output written just before the end isn't
        // missed. A last line without a line break isn't handed out.
        if (has_ended || !output_.IsOpen()) {
            excess_ = hold.Excess();
            return Outcome::Ended;
        }
        // A socket with room is always writable, so asking without anything to send would keep
        // poll from waiting. It ignores descriptors of -1.
        const bool has_more = !sending_.empty() && input_.IsOpen();
        pollfd files[] = {{output_.Number(), POLLIN, 0},
                          {errors_.IsOpen() ? errors_.Number() : -1, POLLIN, 0},
                          {child_->Ending(), POLLIN, 0},
                          {stopped.Number(), POLLIN, 0},
                          {has_more ? input_.Number() : -1, POLLOUT, 0}};
        ::poll(files, std::size(files), MillisecondsUntil(deadline));
    }
}

std::optional<std::string> LineProcess::ReceiveNow() {
    if (auto line = TakeLine()) return line;
    Exchange();
    return TakeLine();
}

std::string LineProcess::HowEnded() {
    // Ended first, so that the read below also gets its last words. Status 3 with "gone" becomes
    // "exit status 3: gone"; an exceeded limit replaces both.
    Ended ended{.status = child_->End()};
    ReadInto(last_errors_, errors_);
    if (!excess_.empty()) return excess_;
    std::string_view errors = last_errors_;
    // The read above bypasses the cut in Exchange.
    if (errors.size() > kKeptErrors) errors.remove_prefix(errors.size() - kKeptErrors);
    errors = base::Trim(errors);
    return errors.empty() ? ended.Failure() : fmt::format("{}: {}", ended.Failure(), base::ToUtf8(errors));
}

void LineProcess::AwaitEnd(Clock::time_point deadline) const {
    pollfd ending{child_->Ending(), POLLIN, 0};
    while (!HasEnded() && Clock::now() < deadline) ::poll(&ending, 1, MillisecondsUntil(deadline));
}

}  // namespace scripts
