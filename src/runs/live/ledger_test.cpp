/*
 * Checks the ledger's transitions, first on fixed sequences for stale entries, early wake-ups and
 * cancelled steps, then on random ones. The random test keeps its own model of each instance
 * beside the ledger and compares the two as it goes. It never removes anything from its list of
 * queue entries, so stale and doubled ones keep coming up.
 */
#include "runs/live/ledger.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <random>

namespace runs {
namespace {

TEST(Ledger, AQueueEntryRunsOnce) {
    Ledger ledger;
    const auto instance = ledger.Queue();
    EXPECT_TRUE(ledger.Claim(instance));
    EXPECT_FALSE(ledger.Claim(instance)) << "inside its step";
    EXPECT_TRUE(ledger.Park(instance));
    EXPECT_FALSE(ledger.Claim(instance)) << "waiting";
    EXPECT_EQ(ledger.Wake(instance), Ledger::Woken::Queued);
    EXPECT_EQ(ledger.Wake(instance), Ledger::Woken::TooLate);
    EXPECT_TRUE(ledger.Claim(instance));
    EXPECT_TRUE(ledger.Finish(instance));
    EXPECT_FALSE(ledger.Claim(instance)) << "gone";
    EXPECT_EQ(ledger.Wake(instance), Ledger::Woken::TooLate);
}

TEST(Ledger, AWakeUpThatComesTooEarlyCounts) {
    Ledger ledger;
    const auto instance = ledger.Queue();
    ledger.Claim(instance);
    EXPECT_EQ(ledger.Wake(instance), Ledger::Woken::Remembered);
    EXPECT_EQ(ledger.Wake(instance), Ledger::Woken::TooLate);
    EXPECT_FALSE(ledger.Park(instance)) << "it has been woken already";
    EXPECT_TRUE(ledger.Claim(instance));
    EXPECT_TRUE(ledger.Park(instance)) << "that wake-up is used up";
}

TEST(Ledger, ACancelledStepStillHoldsTheRunOpen) {
    Ledger ledger;
    const auto running = ledger.Queue();
    const auto waiting = ledger.Queue();
    ledger.Claim(running);
    ledger.Claim(waiting);
    ledger.Park(waiting);
    EXPECT_TRUE(ledger.Cancel(running));
    EXPECT_TRUE(ledger.Cancel(waiting));
    EXPECT_FALSE(ledger.Cancel(waiting));
    // The waiting instance left the count at once, the running one does so only with its Finish,
    // which therefore closes the run.
    EXPECT_EQ(ledger.Open(), 1U);
    EXPECT_TRUE(ledger.Finish(running));
}

// Random steps, with stale and doubled queue entries, early, late and doubled wake-ups: every instance runs once, and
// once more for each wake-up that counted; and exactly one caller is told to close the run.
TEST(Ledger, KeepsCountUnderRandomSteps) {
    // Being set is enough for the long version; the variable's value isn't read.
    const int runs = std::getenv("QUENRIFT_TORTURE") ? 200'000 : 2'000;
    // The fixed seed repeats the same steps each time one build is run, so a failure can be
    // reproduced.
    std::mt19937 random(7);
    const auto draw = [&](std::size_t below) {
        return std::uniform_int_distribution<std::size_t>(0, below - 1)(random);
    };
    for (int run = 0; run < runs; ++run) {
        struct Seen {
            int steps = 0;
            int owed = 1;  // steps that must still come
            bool running = false;
        };
        Ledger ledger;
        std::vector<Seen> seen;
        std::vector<std::size_t> entries;
        const auto queue = [&] {
            entries.push_back(ledger.Queue());
            seen.emplace_back();
        };
        queue();
        int closed = 0;
        while (closed == 0) {
            const std::size_t instance = draw(seen.size());
            Seen& one = seen[instance];
            switch (draw(6)) {
                case 0:
                case 1: {
                    const std::size_t entry = entries[draw(entries.size())];
                    if (!ledger.Claim(entry)) break;
                    ASSERT_FALSE(seen[entry].running);
                    // The claimed step was the one owed, and the count drops to 0.
                    ASSERT_EQ(seen[entry].owed--, 1);
                    seen[entry].running = true;
                    break;
                }
                case 2:
                    if (!one.running) break;
                    one.running = false;
                    // A cancelled step ends instead of waiting. Otherwise Park succeeds only if no
                    // wake-up came during the step, as that would have left another step owed.
                    if (ledger.IsCancelled(instance)) closed += ledger.Finish(instance);
                    else ASSERT_EQ(ledger.Park(instance), one.owed == 0);
                    break;
                case 3: {
                    const auto woken = ledger.Wake(instance);
                    if (woken == Ledger::Woken::TooLate) break;
                    // A wake-up counts only when no step is owed yet, and then owes exactly one.
                    ASSERT_EQ(one.owed++, 0);
                    ASSERT_EQ(woken == Ledger::Woken::Remembered, one.running);
                    entries.push_back(instance);
                    break;
                }
                case 4:
                    if (!one.running) break;
                    one.running = false;
                    // Set before queue() runs, because that may move the elements of `seen` and
                    // leave `one` dangling. A wake-up remembered during the last step lapses.
                    one.owed = 0;
                    if (!ledger.IsCancelled(instance))
                        for (std::size_t more = draw(3); more > 0 && seen.size() < 12; --more) queue();
                    // Successors are queued before this, or the count could reach 0 and close the
                    // run too early.
                    closed += ledger.Finish(instance);
                    break;
                case 5:
                    // A lost race; the run as a whole always keeps somebody who ends it.
                    if (ledger.Open() > 1 && draw(4) == 0 && ledger.Cancel(instance)) one.owed = 0;
                    break;
            }
        }
        ASSERT_EQ(closed, 1);
        ASSERT_EQ(ledger.Open(), 0U);
        // The run is over, so every instance has to be refused.
        for (std::size_t instance = 0; instance < seen.size(); ++instance) ASSERT_FALSE(ledger.Claim(instance));
    }
}

}  // namespace
}  // namespace runs
