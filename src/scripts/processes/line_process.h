#pragma once

#include <chrono>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "scripts/processes/processes.h"

namespace scripts {

// A long-lived program that talks in lines over its standard input and output. Used by one thread at a time, which does
// all reading and writing: nothing happens between its calls. The limits of users' code hold while it is awaited. Ends
// with everything that it has started.
class LineProcess {
    using Clock = std::chrono::steady_clock;

public:
    // Throws Error when the program can't be started.
    LineProcess(Processes& processes, const Command& command);

    // Goes out as soon as the program takes it, while others wait for its lines.
    void Send(std::string_view line);

    enum class Outcome { Line, Ended, TimedOut, Stopped };
    // Waits for the program's next line. Throws Error for one that is too long.
    Outcome Receive(std::string& line, Clock::time_point deadline, const std::stop_token& stop);
    // The same without waiting: reads what has come, so that the program is never held up by its own output.
    std::optional<std::string> ReceiveNow();

    bool HasEnded() const { return child_->HasEnded(); }
    // Kills what is left, and tells how the program has ended, with the end of its error output.
    std::string HowEnded();

    // Asks the program to end, as closing a terminal does.
    void CloseInput() { input_.Close(); }
    void AwaitEnd(Clock::time_point deadline) const;

private:
    void Exchange();
    std::optional<std::string> TakeLine();

    Processes& processes_;
    base::File input_;
    base::File output_;
    base::File errors_;
    std::unique_ptr<Child> child_;
    std::string sending_;
    std::string received_;
    std::size_t taken_ = 0;     // of `received_`
    std::size_t searched_ = 0;  // for the end of a line
    std::string last_errors_;
    std::string excess_;
};

}  // namespace scripts
