/*
 * Runs real shell commands through LineProcess and checks the lines, the outcomes and the text
 * about the end. The fixture shares one Processes object and one line buffer among the steps of a
 * test.
 */
#include "scripts/processes/line_process.h"

#include <gtest/gtest.h>

#include "base/error.h"

namespace scripts {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Outcome = LineProcess::Outcome;

class LineProcessTest : public testing::Test {
protected:
    LineProcess Start(const std::string& script) { return {processes_, {.arguments = {"sh", "-c", script}}}; }
    Outcome Receive(LineProcess& process, std::chrono::milliseconds limit = 20s) {
        return process.Receive(line_, Clock::now() + limit, {});
    }

    Processes processes_{std::int64_t(1) << 30};
    std::string line_;
};

TEST_F(LineProcessTest, ExchangesLinesOfAnyLength) {
    LineProcess process = Start("cat");
    // 3 MiB is more than one Exchange reads, so `cat` sends back the beginning while the rest is
    // still going out. Neither side may wait for the other.
    const std::string sent(3 << 20, 'x');
    process.Send(sent);
    process.Send("");
    process.Send("last");
    for (const std::string& expected : {sent, std::string(), std::string("last")}) {
        ASSERT_EQ(Receive(process), Outcome::Line);
        // Not EXPECT_EQ, which would print megabytes on failure.
        EXPECT_TRUE(line_ == expected);
    }
    EXPECT_EQ(Receive(process, 50ms), Outcome::TimedOut);
    process.CloseInput();
    EXPECT_EQ(Receive(process), Outcome::Ended);
}

TEST_F(LineProcessTest, WhatWasSaidBeforeTheEndCounts) {
    // The program may end long before its output is read; the line must still come before Ended.
    LineProcess process = Start("head -c 3000000 /dev/zero | tr '\\0' x; echo; echo gone >&2; exit 3");
    ASSERT_EQ(Receive(process), Outcome::Line);
    EXPECT_EQ(line_.size(), 3'000'000u);
    EXPECT_EQ(Receive(process), Outcome::Ended);
    EXPECT_EQ(process.HowEnded(), "exit status 3: gone");
}

TEST_F(LineProcessTest, OutputWithoutEndMeetsTheLimits) {
    LineProcess lines = Start("yes");
    // One deadline for the whole loop: it must hold even though the next line is always ready.
    const auto deadline = Clock::now() + 200ms;
    Outcome outcome = Outcome::Line;
    while (outcome == Outcome::Line) outcome = lines.Receive(line_, deadline, {});
    EXPECT_EQ(outcome, Outcome::TimedOut);
    LineProcess line = Start("cat /dev/zero");
    // Zeros contain no line break, so the unfinished line grows until TakeLine throws.
    EXPECT_THROW(Receive(line), base::Error);
}

}  // namespace
}  // namespace scripts
