#include "base/log/log.h"

#include <fmt/format.h>
#include <poll.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <climits>
#include <condition_variable>
#include <csignal>
#include <cstdint>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <functional>
#include <map>
#include <memory>
#include <mutex>
#include <string>
#include <thread>
#include <utility>

#include "base/log/log_file.h"

namespace base::log {
namespace {

// The maximum size of the lines that are queued for the disk.
constexpr std::size_t kMaxWaiting = 4 << 20;
// How long the writer gathers lines after the first: to wake it for each would cost more than the lines.
constexpr std::chrono::milliseconds kGathering{5};

void AppendEscaped(std::string& line, std::string_view message) {
    for (std::size_t i = 0; i < message.size(); ++i) {
        const auto letter = static_cast<unsigned char>(message[i]);
        const auto next = i + 1 < message.size() ? static_cast<unsigned char>(message[i + 1]) : 0;
        if (letter == '\n') line += "\\n";
        else if (letter == '\r') line += "\\r";
        else if (letter == '\t') line += "\\t";
        else if (letter < 0x20 || letter == 0x7f) fmt::format_to(std::back_inserter(line), "\\x{:02x}", letter);
        else if (letter == 0xc2 && next >= 0x80 && next < 0xa0)  // C1 control codes, which terminals also interpret
            fmt::format_to(std::back_inserter(line), "\\x{:02x}", static_cast<unsigned char>(message[++i]));
        else line += message[i];
    }
}

// The warnings and failures of the last second. During an outage each call brings the same one, and so many lines would
// soon push out all others.
class Repetitions {
public:
    using Clock = std::chrono::steady_clock;

    // Whether the same was written just now: then it is only counted.
    bool Count(Level level, std::string_view message) {
        if (level < Level::Refusal) return false;
        if (lines_.empty()) end_ = Clock::now() + kSecond;
        const auto known = lines_.find(message);
        if (known != lines_.end()) return ++known->second.count > 0;
        if (lines_.size() < kMaxKnown) lines_.emplace(message, Repeated{level});
        return false;
    }

    bool IsEmpty() const { return lines_.empty(); }
    Clock::time_point End() const { return end_; }

    // At the end of the second: `write` gets what came again, and what didn't is forgotten.
    template <class Write>
    void Tell(Write&& write) {
        end_ = Clock::now() + kSecond;
        std::erase_if(lines_, [](const auto& line) { return line.second.count == 0; });
        for (auto& [message, repeated] : lines_) {
            const std::uint64_t count = std::exchange(repeated.count, 0);
            write(repeated.level, count == 1 ? message : fmt::format("{} ({} times within a second)", message, count));
        }
    }

private:
    static constexpr std::chrono::seconds kSecond{1};
    static constexpr std::size_t kMaxKnown = 1000;

    struct Repeated {
        Level level;
        std::uint64_t count = 0;  // without the first
    };

    std::map<std::string, Repeated, std::less<>> lines_;
    Clock::time_point end_;
};

class Logger {
public:
    void Open(const Settings& settings) {
        const std::lock_guard opening(opening_);
        Stop();
        debug_ = settings.debug;
        if (settings.file.empty()) return;
        file_ = std::make_unique<RotatingFile>(settings.file, FileLimits{});
        const std::lock_guard lock(mutex_);
        writer_ = std::thread([this] { WriteQueued(); });
        open_ = true;
    }

    void Close() {
        const std::lock_guard opening(opening_);
        Stop();
    }

    bool Enabled(Level level) const { return level != Level::Debug || debug_; }

    void Write(Level level, std::string_view message) {
        const std::lock_guard lock(mutex_);
        if (!open_) {
            std::string line;
            AppendLine(line, level, message);
            std::fwrite(line.data(), 1, line.size(), stderr);
            return;
        }
        if (repetitions_.Count(level, message)) return;
        const bool was_idle = Idle();
        if (waiting_.size() + message.size() > kMaxWaiting) ++dropped_;
        else AppendLine(waiting_, level, message);
        if (was_idle) changed_.notify_one();
    }

private:
    bool Idle() const { return waiting_.empty() && dropped_ == 0; }

    void Stop() {
        {
            const std::lock_guard lock(mutex_);
            if (!open_) return;
            open_ = false;
        }
        changed_.notify_one();
        ending_.notify_one();
        writer_.join();
        file_.reset();
    }

    // The time is taken under the lock, so that the lines are in time order.
    void AppendLine(std::string& lines, Level level, std::string_view message) {
        static constexpr std::string_view kNames[] = {"DEBUG", "INFO", "INFO", "WARNING", "ERROR"};
        const std::time_t now = std::time(nullptr);
        if (now != second_) {
            second_ = now;
            std::tm parts{};
            localtime_r(&now, &parts);
            std::strftime(time_, sizeof time_, "%Y-%m-%d/%H:%M:%S", &parts);
        }
        fmt::format_to(std::back_inserter(lines), "[{}]: {} - ", kNames[static_cast<int>(level)], time_);
        AppendEscaped(lines, message);
        lines += '\n';
    }

    // A halted terminal or a reader that hangs must not hold up the log file: standard output drops lines instead.
    void PrintUnlessStuck(std::string_view lines) {
        while (!lines.empty()) {
            pollfd output{STDOUT_FILENO, POLLOUT, 0};
            stuck_ = ::poll(&output, 1, stuck_ ? 0 : 1000) == 0;
            if (stuck_) return;
            const ssize_t written = ::write(STDOUT_FILENO, lines.data(), std::min<std::size_t>(lines.size(), PIPE_BUF));
            if (written <= 0) return;  // nobody reads it
            lines.remove_prefix(static_cast<std::size_t>(written));
        }
    }

    void WriteQueued() {
        // Signals are for the serving threads.
        sigset_t all;
        sigfillset(&all);
        pthread_sigmask(SIG_SETMASK, &all, nullptr);

        std::string lines;
        for (;;) {
            {
                std::unique_lock lock(mutex_);
                const auto has_work = [this] { return !Idle() || !open_; };
                if (repetitions_.IsEmpty()) changed_.wait(lock, has_work);
                else changed_.wait_until(lock, repetitions_.End(), has_work);
                ending_.wait_for(lock, kGathering, [this] { return !open_; });
                if (!open_ || Repetitions::Clock::now() >= repetitions_.End())
                    repetitions_.Tell(
                        [this](Level level, const std::string& line) { AppendLine(waiting_, level, line); });
                if (Idle() && open_) continue;
                if (Idle()) return;
                if (dropped_ > 0)
                    AppendLine(waiting_, Level::Warning,
                               fmt::format("{} lines are missing here: the log couldn't keep up", dropped_));
                dropped_ = 0;
                lines.swap(waiting_);
            }
            file_->Append(lines);
            PrintUnlessStuck(lines);
            lines.clear();
            if (lines.capacity() > 64 << 10) lines.shrink_to_fit();
        }
    }

    std::mutex opening_;  // locked before mutex_
    std::atomic<bool> debug_ = false;
    std::unique_ptr<RotatingFile> file_;
    std::thread writer_;
    bool stuck_ = false;  // of the writer

    std::mutex mutex_;
    std::condition_variable changed_;
    std::condition_variable ending_;
    bool open_ = false;
    std::string waiting_;
    std::uint64_t dropped_ = 0;
    Repetitions repetitions_;
    std::time_t second_ = -1;
    char time_[32] = {};
};

// Never destroyed: objects that are destroyed while the process exits may still log.
Logger& TheLogger() {
    static Logger& logger = *new Logger;
    return logger;
}

}  // namespace

void Open(const Settings& settings) {
    TheLogger().Open(settings);
    static const int closes_at_exit = std::atexit(Close);
    (void)closes_at_exit;
}
void Close() { TheLogger().Close(); }
bool Enabled(Level level) { return TheLogger().Enabled(level); }
void Write(Level level, std::string_view message) { TheLogger().Write(level, message); }

}  // namespace base::log
