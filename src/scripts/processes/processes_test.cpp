/*
 * Runs real shell commands through Processes and checks how they ended, what they printed and
 * whether anything of them still runs. Several scripts print the pid of a child with echo $$, and
 * Runs looks it up afterwards; so the pid must come first in the output, where atoi reads it and
 * stops at the line's end. The limits in time stay far below the 1000 seconds that such children
 * sleep, so a child that has gone was ended.
 */
#include "scripts/processes/processes.h"

#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <filesystem>
#include <thread>

#include "base/error.h"
#include "base/files/files.h"
#include "base/test_torture.h"
#include "scripts/processes/proc.h"

namespace scripts {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Why = Ended::Why;

constexpr std::int64_t kMemory = std::int64_t(200) << 20;

// The default limit only keeps a hanging test finite; tests of the timeout pass their own.
Ended Shell(Processes& processes, const std::string& code, std::chrono::milliseconds limit = 20s,
            const std::stop_token& stop = {}) {
    return processes.Run({.arguments = {"sh", "-c", code}}, Clock::now() + limit, stop);
}

// Whether a process with this pid runs; a zombie doesn't count.
bool Runs(const std::string& process) { return ResidentMemory(std::atoi(process.c_str())) > 0; }

TEST(Processes, GiveOutputErrorsAndTheEnd) {
    Processes processes(kMemory);
    const Ended ended = Shell(processes, "echo out; echo err >&2; exit 3");
    EXPECT_EQ(ended.why, Why::Exited);
    EXPECT_FALSE(ended.Succeeded());
    EXPECT_EQ(ended.Failure(), "exit status 3");
    EXPECT_EQ(ended.output, "out\n");
    EXPECT_EQ(ended.errors, "err\n");
    EXPECT_EQ(Shell(processes, "kill -9 $$").Failure(), "signal: killed");
    // Far more than a pipe holds, so it only arrives in full if it is read while the program still
    // writes.
    EXPECT_EQ(Shell(processes, "head -c 5000000 /dev/zero").output.size(), 5'000'000U);
}

// Each of these would run for ever without the timeout.
TEST(Processes, EndEverythingAtTheLimit) {
    Processes processes(kMemory);
    Shell(processes, "true");  // the first start also starts the reaper
    struct {
        const char* what;
        const char* code;
    } const cases[] = {
        {"runaway", "echo $$; while :; do :; done"},
        {"ignores signals", "trap '' TERM INT HUP; echo $$; while :; do sleep 1; done"},
        {"child that holds the output", "sh -c 'echo $$; exec sleep 1000' & wait"},
        {"child in a session of its own", "setsid sh -c 'echo $$; exec sleep 1000' & wait"},
        {"child without the mark, too", "setsid env -i sh -c 'echo $$; exec sleep 1000' & wait"},
        {"child that hides", "(setsid sh -c 'echo $$; exec sleep 1000 >/dev/null 2>&1 </dev/null' &); sleep 1000"},
    };
    for (const auto& [what, code] : cases) {
        SCOPED_TRACE(what);
        const auto began = Clock::now();
        // Long enough for the pid to be printed, which the check for empty output confirms:
        // without it, Runs would look up pid 0.
        const Ended ended = Shell(processes, code, 300ms * base::kSlowdown);
        EXPECT_EQ(ended.why, Why::TimedOut);
        EXPECT_LT(Clock::now() - began, 3s * base::kSlowdown);
        EXPECT_FALSE(ended.output.empty());
        EXPECT_FALSE(Runs(ended.output));
    }
}

TEST(Processes, EndAtOnceWhenTheyAreStopped) {
    Processes processes(kMemory);
    std::stop_source source;
    // Waits until the child has had time to print its pid. The limit of 100 s can't be what ends
    // it within 3 s.
    const std::jthread stopper([&] {
        std::this_thread::sleep_for(200ms);
        source.request_stop();
    });
    const auto began = Clock::now();
    const Ended ended = Shell(processes, "setsid sh -c 'echo $$; exec sleep 1000' & wait", 100s, source.get_token());
    EXPECT_EQ(ended.why, Why::Stopped);
    EXPECT_LT(Clock::now() - began, 3s);
    EXPECT_FALSE(Runs(ended.output));
}

// A script that ends leaves nothing behind, or the first children of a fork bomb would get away.
TEST(Processes, LeaveNothingBehind) {
    Processes processes(kMemory);
    const auto began = Clock::now();
    // The short sleep lets the child print before the script does, so Runs finds the pid ahead of
    // the word done.
    const Ended ended = Shell(processes, "setsid sh -c 'echo $$; exec sleep 1000' & sleep 0.1; echo done");
    EXPECT_TRUE(ended.Succeeded());
    EXPECT_LT(Clock::now() - began, 3s);
    EXPECT_TRUE(ended.output.ends_with("done\n"));
    EXPECT_FALSE(Runs(ended.output));

    // Every call above 0 starts two more, so f 5 grows to 1 + 2 + 4 + 8 + 16 + 32 = 63 shells, and
    // each then sleeps. The script itself ends after 0.2 s, perhaps while they still multiply.
    const Ended bomb =
        Shell(processes, "f() { [ $1 = 0 ] || { f $(($1-1)) & f $(($1-1)) & }; sleep 1000; }; f 5 & sleep 0.2");
    EXPECT_TRUE(bomb.Succeeded());
    const auto is_ours = [](const Listed& one) {
        // A process without a mark gets an empty one, whose server differs from this one; zombies
        // take no memory and don't count.
        return MarkOf(one.process).value_or(ProcessMark()).server == ThisServer() && ResidentMemory(one.process) > 0;
    };
    EXPECT_EQ(std::ranges::count_if(ListProcesses(), is_ours), 1) << "only the reaper stays";
}

// Each leaves its group, its session and its environment behind, and loses its parents before anybody looks.
std::string Fugitives(int count, const std::string& program, const std::string& arguments) {
    // Each round of the loop forks three times, and the processes in between exit at once, so the
    // last has no living ancestor in the script. It closes 0 to 2, or it would hold the pipes
    // open. Doubled braces come out of the formatting as single ones.
    return fmt::format(R"(exec python3 -c '
import os, time
for i in range({}):
    if os.fork() == 0:
        os.setsid()
        if os.fork() == 0:
            os.setsid()
            if os.fork(): os._exit(0)
            os.closerange(0, 3)
            os.execve("{}", [{}], {{}})
        os._exit(0)
')",
                       count, program, arguments);
}

TEST(Processes, LeaveNothingBehindThatHidesItsOrigin) {
    Processes processes(kMemory);
    // The name stands as argument 0, where cmdline begins; this process's pid keeps it apart from
    // other runs of the test.
    const std::string name = fmt::format("fugitive-{}", ::getpid());
    const auto runs = [&](const Listed& one) {
        const auto command = base::ReadFile(fmt::format("/proc/{}/cmdline", one.process));
        return command && command->starts_with(name);
    };
    for (int round = 0; round < 2; ++round) {
        EXPECT_TRUE(Shell(processes, Fugitives(40, "/bin/sleep", "\"" + name + "\", \"1000\"")).Succeeded());
        std::this_thread::sleep_for(100ms);  // some may have to start yet
        EXPECT_EQ(std::ranges::count_if(ListProcesses(), runs), 0);
    }
}

TEST(Processes, EndThoseThatTakeTooMuch) {
    Processes processes(kMemory);
    const Ended printer = Shell(processes, "yes");
    EXPECT_EQ(printer.why, Why::Excess);
    EXPECT_EQ(printer.excess, "the script has printed more than 64 MiB");

    // Together they take too much; none of them does alone, and none carries the mark.
    const Ended eaters = Shell(processes,
                               "for i in 1 2 3; do env -i sh -c 'x=$(head -c 90000000 /dev/zero | tr \"\\0\" x); "
                               "sleep 1000' & done; wait");
    // Three times 90,000,000 bytes are 270 MB, above the 200 MiB (about 210 MB); the variables of
    // two make only 180 MB.
    EXPECT_EQ(eaters.why, Why::Excess);
    EXPECT_EQ(eaters.excess, "the script takes more than 200 MiB of memory");
}

TEST(Processes, GetNothingOfTheServers) {
    ::setenv("CredentialKey", "secret", 1);
    ::setenv("UpgradeManifestUrl", "secret", 1);
    ::setenv("Harmless", "shown", 1);
    // Must be made while the variables are set, as the constructor copies the environment.
    Processes processes(kMemory);
    ::unsetenv("CredentialKey");
    ::unsetenv("UpgradeManifestUrl");
    int ends[2];
    ASSERT_EQ(::pipe(ends), 0);  // not marked to be closed
    const Ended ended = Shell(processes, "env; ls /proc/self/fd | wc -w");
    ::close(ends[0]);
    ::close(ends[1]);
    EXPECT_NE(ended.output.find("Harmless=shown"), std::string::npos);
    EXPECT_EQ(ended.output.find("=secret\n"), std::string::npos);
    // 0, 1, 2 and the folder that ls reads.
    EXPECT_TRUE(ended.output.ends_with("\n4\n")) << ended.output;
}

TEST(Processes, DontStartAfterAStopOrTimeout) {
    Processes processes(kMemory);
    std::stop_source source;
    source.request_stop();
    // Starting it would fail.
    const Command command{.arguments = {"no-such-program"}};
    EXPECT_EQ(processes.Run(command, Clock::now() + 20s, source.get_token()).why, Why::Stopped);
    EXPECT_EQ(processes.Run(command, Clock::now(), {}).why, Why::TimedOut);
}

TEST(Processes, MayFinishWhileTheServerEnds) {
    Processes processes(kMemory);
    processes.StopAll(1h);
    EXPECT_TRUE(Shell(processes, "true").Succeeded());
    // Replaces the hour of grace. Whether the next script starts before or after the 50 ms, it is
    // Stopped.
    processes.StopAll(50ms);
    EXPECT_EQ(Shell(processes, "sleep 1000").why, Why::Stopped);
}

TEST(Processes, RunUnderAnotherUser) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root may switch users";
    Processes processes(kMemory);
    // The second line shows that no group of root is left.
    const Ended ended = processes.Run({.arguments = {"sh", "-c", "id -u; id -G; pwd"}, .folder = "/", .user = 1234567},
                                      Clock::now() + 20s, {});
    EXPECT_EQ(ended.output, "1234567\n1234567\n/\n");
}

TEST(Processes, SayWhatIsNotInstalled) {
    Processes processes(kMemory);
    try {
        processes.Run({.arguments = {"no-such-program"}}, Clock::now() + 1s, {});
        FAIL();
    } catch (const base::Error& error) {
        EXPECT_STREQ(error.what(), "no-such-program is not installed");
    }
}

}  // namespace
}  // namespace scripts
