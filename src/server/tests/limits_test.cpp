/*
 * Puts heavy loads on a server inside the test process and checks its answers, times, thread count
 * and resident memory. A test builds a workflow in document_ with Add, Wanted turns it into a
 * request, and Start or Call begins runs from it. For waiting runs, uids_ links the steps:
 * WaitUntilAllWait looks these runs up in memory and AnswerAll wakes them by their tokens. Restart
 * replaces the services over the same database, so run pointers must be gathered anew after it.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <filesystem>
#include <future>
#include <iostream>
#include <iterator>
#include <latch>
#include <thread>

#include "base/allocator.h"
#include "base/test_torture.h"
#include "scripts/processes/proc.h"
#include "server/tests/test_services.h"

// Loads that a server must handle: many runs that wait, large workflows, long loops, large outputs. `./test deep` takes
// the full numbers.
namespace server {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// A count of 10'000 becomes 1'000 in an ordinary run.
std::size_t Often(std::size_t times) { return base::IsLongTorture() ? times : times / 10; }

// Linux lists one directory per thread of the process here.
std::size_t CountThreads() {
    const std::filesystem::directory_iterator tasks("/proc/self/task");
    return static_cast<std::size_t>(std::distance(begin(tasks), end(tasks)));
}

std::size_t ResidentSize() {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    // With 0 as the size, ExpectMemoryBelow passes at once, so the memory checks have no effect in
    // such builds.
    return 0;  // sanitisers keep what was freed
#endif
    return static_cast<std::size_t>(scripts::ResidentMemory(getpid()));
}

// What stays after any load: the caches of the database and of the threads.
constexpr std::size_t kCaches = 40'000'000;

// Freed memory takes some seconds to go back to the system.
void ExpectMemoryBelow(std::size_t limit) {
    // Gives up after about ten seconds, then measures once more so that a failure shows the size.
    for (int tries = 0; tries < 100 && ResidentSize() >= limit; ++tries) std::this_thread::sleep_for(100ms);
    EXPECT_LT(ResidentSize(), limit);
}

// The figures are worth reading in a long run.
template <class... Values>
void Tell(fmt::format_string<Values...> format, Values&&... values) {
    if (base::IsLongTorture()) std::cerr << fmt::format(format, std::forward<Values>(values)...) << std::endl;
}

// These tests look at waiting runs in memory, which must not leave it meanwhile.
const config::CmdFlag kKeepsRuns{.leaseSeconds = 3600};

class RunLimits : public testing::Test {
protected:
    RunLimits() { base::ReturnFreedMemoryInBackground(); }

    // The reference points into document_.apps, so another Add may leave it dangling. The id
    // serves as the name too, which is why expressions such as {{wait.output.0.triggerData}} can
    // use it.
    workflows::AppData& Add(std::string id, std::string kind, std::vector<std::string> connections = {},
                            json::Object parameters = {}) {
        return document_.apps.emplace_back(workflows::AppData{.instId = id,
                                                              .name = id,
                                                              .template_ = std::move(kind),
                                                              .positions = {0, 0},
                                                              .connections = std::move(connections),
                                                              .parameters = std::move(parameters)});
    }

    // Writes the name and engine into document_, so it must not be called from several threads at
    // once.
    runs::StartRequest Wanted(std::string_view engine, std::string data = "") {
        document_.name = "limits";
        document_.engine = engine;
        return StartOf(document_, engine, std::move(data));
    }

    // Many at once, since each waits until it is stored.
    void Start(std::size_t count) {
        constexpr std::size_t kThreads = 20;
        // Built once before the threads begin, which then only read it.
        const runs::StartRequest wanted = Wanted(runs::kStandard);
        const std::size_t before = uids_.size();
        // Resized before any thread starts: each thread writes to elements of its own, so no lock
        // is needed, but growing the vector meanwhile would move them.
        uids_.resize(before + count);
        std::vector<std::jthread> threads;
        for (std::size_t thread = 0; thread < kThreads; ++thread)
            threads.emplace_back([&, thread] {
                // Threads take every twentieth number: thread 3 creates 3, 23, 43 and so on. The
                // jthreads join when the vector goes out of scope, so all uids are filled in when
                // Start returns.
                for (std::size_t number = thread; number < count; number += kThreads)
                    uids_[before + number] = services_->runs.CreateExecution(wanted);
            });
    }

    // The run's status, output and error.
    std::string Call(runs::StartRequest wanted) {
        // Blocks until the callback has run, which keeps the captured promise alive for it. Output
        // and error are joined without a space, so a good run reads "done quick".
        std::promise<std::string> told;
        services_->runs.Call(std::move(wanted), [&](const runs::Result& run) {
            told.set_value(std::string(Text(run.status)) + " " + run.output + run.error);
        });
        return told.get_future().get();
    }

    // An ordinary run beside whatever else there is.
    void ExpectAQuickRun() {
        // The caller's workflow is set aside and swapped back at the end, so this can be called in
        // the middle of a test that still needs its document_.
        workflows::WorkflowData waiting;
        std::swap(document_, waiting);
        Add("a", "start-trigger", {"b"});
        Add("b", "workflow-output", {}, {{"workflow_output", "quick"}});
        for (const std::string_view engine : {runs::kFast, runs::kStandard}) {
            const auto begin = Clock::now();
            EXPECT_EQ(Call(Wanted(engine)), "done quick");
            EXPECT_LT(Clock::now() - begin, 1s * base::kSlowdown) << engine;
        }
        std::swap(document_, waiting);
    }

    void Restart() {
        // The old services must be gone before new ones open the same database; assigning alone
        // would build the new ones first.
        services_.reset();
        services_ = std::make_unique<TestServices>(home_, kKeepsRuns);
    }

    // Waits until this many runs are open and all that they do is wait.
    std::vector<runs::RunPtr> WaitUntilAllWait(std::size_t count) {
        std::vector<runs::RunPtr> waiting;
        // One deadline for all the runs together, not a minute for each.
        const auto deadline = Clock::now() + 60s;
        // The result keeps the order of uids_, which the timer test relies on to tell its groups
        // apart.
        for (const std::string& uid : uids_) {
            const runs::RunPtr run = services_->runs.Owned().Find(uid);
            // A run that is not in memory is left out, and the count at the end then reports it.
            if (!run) continue;
            const auto waits = [&] {
                // The ledger changes while the run is worked on, so its last entry is read under
                // the run's lock.
                const std::lock_guard lock(run->mutex);
                return run->ledger.At(run->ledger.Size() - 1) == runs::Ledger::State::Waiting;
            };
            while (!waits() && Clock::now() < deadline) std::this_thread::sleep_for(1ms);
            waiting.push_back(run);
        }
        EXPECT_EQ(waiting.size(), count);
        return waiting;
    }

    void AnswerAll(const std::vector<runs::RunPtr>& waiting) {
        constexpr std::size_t kCallers = 32;
        std::vector<std::jthread> callers;
        for (std::size_t caller = 0; caller < kCallers; ++caller)
            callers.emplace_back([&, caller] {
                // Striding again: caller 0 answers 0, 32, 64 and so on. The callers join before
                // this returns.
                for (std::size_t number = caller; number < waiting.size(); number += kCallers) {
                    std::unique_lock lock(waiting[number]->mutex);
                    const std::string token = waiting[number]->Instances().back().triggerToken;
                    // Answering wakes the run, so its lock is not held across the call.
                    lock.unlock();
                    EXPECT_EQ(services_->runs.Answer(token, "x").answered, runs::Runs::Answered::Yes);
                }
            });
    }

    // A run counts as taken up when it is in memory or has already ended, since a timer may finish
    // before its turn comes here. The wait of 1 ms on closings is also the pause between two
    // looks.
    void WaitUntilTakenUp() {
        for (const std::string& uid : uids_)
            for (int tries = 0;
                 tries < 60'000 && !services_->runs.Owned().Find(uid) && !services_->closings.WaitFor(uid, 1ms);)
                ++tries;
    }

    void ExpectNoneOpen() {
        // Allows about a minute.
        for (int tries = 0; tries < 6000 && services_->runs.Owned().Count() > 0; ++tries)
            std::this_thread::sleep_for(10ms);
        EXPECT_EQ(services_->runs.Owned().Count(), 0U);
    }

    // Declared before services_, so that the database outlives the services that use it.
    const storage::TestDatabase home_;
    std::unique_ptr<TestServices> services_ = std::make_unique<TestServices>(home_, kKeepsRuns);
    workflows::WorkflowData document_;
    std::vector<std::string> uids_;
};

TEST_F(RunLimits, WaitingRunsHoldNothingAndSurviveARestart) {
    Add("start", "start-trigger", {"wait"});
    Add("wait", "callback");
    const std::size_t count = Often(10'000);
    const std::size_t threads = CountThreads();
    Start(count);
    WaitUntilAllWait(count);
    // The threads of Start have joined by now. If a waiting run held a thread, even the short test
    // would add a thousand.
    EXPECT_LT(CountThreads(), threads + 60);
    ExpectAQuickRun();

    const auto begin = Clock::now();
    Restart();
    const auto opened = Clock::now();
    // Asked straight after opening, before waiting for the old runs: reading them back must not
    // hold up new ones.
    ExpectAQuickRun();
    WaitUntilTakenUp();
    const auto read = Clock::now();
    Tell("{} open runs: closed and opened in {} ms, all read after {} ms", count, (opened - begin) / 1ms,
         (read - opened) / 1ms);
    EXPECT_LT(read - opened, 5s * base::kSlowdown);
    // The runs are looked up again, because the earlier pointers belong to the services before the
    // restart.
    AnswerAll(WaitUntilAllWait(count));
    ExpectNoneOpen();
}

TEST_F(RunLimits, WaitingCallersHoldNoThread) {
    Add("start", "start-trigger", {"wait"});
    Add("wait", "callback", {"out"});
    Add("out", "workflow-output", {}, {{"workflow_output", "{{wait.output.0.triggerData}}"}});
    const std::size_t count = Often(10'000);
    const std::size_t before = ResidentSize();
    for (int round = 0; round < 3; ++round) {
        const std::size_t threads = CountThreads();
        std::atomic<std::size_t> answered = 0;
        uids_.clear();
        // Call returns the uid at once and reports the end through the callback, so a single
        // thread can start all the callers.
        for (std::size_t number = 0; number < count; ++number)
            uids_.push_back(services_->runs.Call(Wanted(runs::kStandard), [&](const runs::Result& run) {
                EXPECT_EQ(run.output, "x");
                ++answered;
            }));
        const auto waiting = WaitUntilAllWait(count);
        EXPECT_LT(CountThreads(), threads + 60);
        // No caller may hear anything while its run still waits.
        EXPECT_EQ(answered, 0U);
        ExpectAQuickRun();
        // They can be answered from outside only once they are stored.
        for (const runs::RunPtr& run : waiting) {
            std::promise<void> stored;
            services_->runs.Owned().Save(run, [&] { stored.set_value(); });
            stored.get_future().wait();
        }
        AnswerAll(waiting);
        ExpectNoneOpen();
        // The last caller may hear of the end a moment after the run has gone.
        for (int tries = 0; tries < 1000 && answered < count; ++tries) std::this_thread::sleep_for(2ms);
        EXPECT_EQ(answered, count);
    }
    // The size was taken before the first of three rounds. In a full run 30'000 callers share the
    // margin of 40 MB, so about 1'300 bytes left behind by each would use it up.
    ExpectMemoryBelow(before + kCaches);
    Tell("{} callers: {} MB before, {} after", count, before / 1'000'000, ResidentSize() / 1'000'000);
}

TEST_F(RunLimits, TimersAreOnTime) {
    Add("start", "start-trigger", {"wait"});
    // An hour, so that these runs stay waiting for the whole test and form the crowd beside the
    // ten short timers.
    Add("wait", "interval", {}, {{"interval", 3600}});
    const std::size_t others = Often(10'000);
    Start(others);
    for (const bool restarts : {false, true}) {
        // Drops the ten runs of the round before, which have ended and would no longer be found.
        uids_.resize(others);
        // All must be seen waiting before these are due, and the restart must be over.
        document_.apps[1].parameters["interval"] = (restarts ? 2 : 1) * base::kSlowdown;
        Start(10);
        std::map<std::string, base::Time> due;
        const auto waiting = WaitUntilAllWait(uids_.size());
        // The long waits come first in uids_, so whatever follows the first others entries is one
        // of the ten.
        for (auto run = waiting.begin() + static_cast<std::ptrdiff_t>(others); run != waiting.end(); ++run) {
            const std::lock_guard lock((*run)->mutex);
            // Noted before any restart, so the time kept in the database is measured against the
            // original one.
            due[(*run)->Uid()] = (*run)->Instances().back().until.time;
        }
        base::Time begin;
        if (restarts) {
            Restart();
            WaitUntilTakenUp();
            begin = base::Now();
        }
        std::vector<std::chrono::milliseconds> late;
        for (const auto& [uid, until] : due) {
            ASSERT_TRUE(services_->closings.WaitFor(uid, 60s));
            const base::Time woken = services_->runs.Reader().Load("p", uid)->Instances().back().endAt;
            EXPECT_GE(woken, until);
            // A timer that fell due during the restart is counted from the end of it: due at 2.0
            // s, server ready at 2.3 s and woken at 2.32 s makes 20 ms, not 320.
            late.push_back(woken - std::max(until, begin));
        }
        std::ranges::sort(late);
        // The median, late[5] of ten sorted values, so a few stragglers do not fail the test.
        EXPECT_LE(late[late.size() / 2], 50ms * base::kSlowdown) << (restarts ? "after a restart" : "");
    }
}

TEST_F(RunLimits, AWorkflowMayHaveThousandsOfNodes) {
    constexpr int kNodes = 2000;
    Add("0", "start-trigger", {"1"});
    // Each node's text is the name of the one before it, so node 1999 holds "1998". The last node
    // prints that text, which shows that the chain ran to its end and that names were resolved
    // along it.
    for (int number = 1; number < kNodes; ++number)
        Add(std::to_string(number), "do-nothing", {std::to_string(number + 1)},
            {{"text", "{{" + std::to_string(number - 1) + ".name}}"}});
    Add(std::to_string(kNodes), "workflow-output", {}, {{"workflow_output", "{{1999.parameters.text}}"}});
    for (const std::string_view engine : {runs::kFast, runs::kStandard}) {
        const auto begin = Clock::now();
        EXPECT_EQ(Call(Wanted(engine)), "done 1998") << engine;
        EXPECT_LT(Clock::now() - begin, 10s) << engine;
    }
}

TEST_F(RunLimits, ALoopMayHaveManyPasses) {
    const std::string passes = std::to_string(Often(100'000));
    Add("start", "start-trigger", {"work"});
    Add("work", "do-nothing", {"again"});
    // The IF compares the number of outputs of work with the limit. With 10000 passes, 9999 is
    // still less and leads back to work; 10000 is not, so the run leaves through out, which prints
    // 10000.
    Add("again", "IF", {"work", "out"},
        {{"condition_list",
          json::Array{{{"type", "Number"}, {"value1", "{{work.output.#}}"}, {"operation", "lt"}, {"value2", passes}}}},
         {"relation", "and"},
         {"true", "work"},
         {"false", "out"}});
    Add("out", "workflow-output", {}, {{"workflow_output", "{{work.output.#}}"}});
    for (const std::string_view engine : {runs::kFast, runs::kStandard}) {
        const auto begin = Clock::now();
        EXPECT_EQ(Call(Wanted(engine)), "done " + passes) << engine;
        Tell("{} passes on {}: {} ms", passes, engine, (Clock::now() - begin) / 1ms);
    }
}

// It would take the memory of all others long before it has taken a million steps.
TEST_F(RunLimits, AnEndlessLoopWithLargeResultsEnds) {
    Add("start", "start-trigger", {"work"});
    Add("work", "workflow-output", {"again"}, {{"workflow_output", std::string(10'000'000, 'x')}});
    Add("again", "do-nothing", {"work"});
    // At ten million bytes a pass, about twenty passes reach this limit, so the test stays short.
    services_->assembly.engine.maxLoopBytes = 200'000'000;
    const std::string told = Call(Wanted(runs::kFast));
    // Only the beginning is printed on failure, as the text might hold a whole result.
    EXPECT_TRUE(told.starts_with("error")) << told.substr(0, 100);
    EXPECT_NE(told.find("the results of the run's loops take half of the server's memory"), told.npos)
        << told.substr(0, 1000);
}

TEST_F(RunLimits, AnOutputMayBeLarge) {
    Add("start", "sync-api", {"out"}, {{"module", "m"}, {"function", "f"}, {"method", "POST"}});
    Add("out", "workflow-output", {}, {{"workflow_output", "{{start.output.0.text}}"}});
    const std::string text(Often(20'000'000), 'x');
    const std::size_t before = ResidentSize();
    // Ten runs in all: in the full test, keeping the 20 MB text of each would add 200 MB, far over
    // the margin.
    for (int round = 0; round < 5; ++round) {
        for (const std::string_view engine : {runs::kFast, runs::kStandard}) {
            const auto begin = Clock::now();
            // A plain comparison instead of EXPECT_EQ, which would print both texts of millions of
            // characters on failure.
            EXPECT_TRUE(Call(Wanted(engine, "{\"text\":\"" + text + "\"}")) == "done " + text) << engine;
            if (round == 0) Tell("{} bytes on {}: {} ms", text.size(), engine, (Clock::now() - begin) / 1ms);
        }
    }
    ExpectNoneOpen();
    ExpectMemoryBelow(before + kCaches);
    Tell("large outputs: {} MB before, {} after", before / 1'000'000, ResidentSize() / 1'000'000);
}

}  // namespace
}  // namespace server
