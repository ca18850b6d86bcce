/*
 * Plays through what a caller is told while he waits for a run. The fixture passes made-up moments
 * to CallerState, counted from a fixed start, so nothing sleeps or reads a clock. Its callback
 * only counts how often it is called.
 */
#include "runs/live/caller_state.h"

#include <gtest/gtest.h>

namespace runs {
namespace {

using namespace std::chrono_literals;
using Is = CallerState::Is;
using Due = CallerState::Due;

class CallerStateTest : public testing::Test {
protected:
    // With a single time, the limit with a model is the same as the usual one.
    void Wait(const Patience& patience = {5s}) {
        caller.Wait([this](const Result&) { ++answers; }, kStart, patience);
    }
    Due At(std::chrono::seconds passed, Status run, bool has_answered = false) {
        return caller.Look(kStart + passed, run, has_answered);
    }
    void Call(const ResultHandler& answer) {
        if (answer) answer({});
    }

    static constexpr base::SteadyTime kStart{1h};
    CallerState caller;
    int answers = 0;
};

TEST_F(CallerStateTest, AfterHisTimeoutTheRunIsStoppedOnce) {
    Wait();
    EXPECT_EQ(At(4s, Status::Doing), Due::Nothing);
    EXPECT_EQ(At(5s, Status::Doing), Due::Stop);
    EXPECT_EQ(caller.Now(), Is::Late);
    EXPECT_TRUE(caller.IsWaiting()) << "he hears of it when the stop is stored";
    EXPECT_EQ(At(6s, Status::Stopping), Due::Nothing);
    // The run was to stop at 5 s, and 10 s of grace follow.
    EXPECT_EQ(At(15s, Status::Stopping), Due::Unclear);
}

TEST_F(CallerStateTest, ARunThatHasAnsweredGoesOnWithoutHim) {
    Wait();
    EXPECT_EQ(At(4s, Status::Doing, true), Due::Nothing) << "it may end within his time";
    EXPECT_EQ(At(5s, Status::Doing, true), Due::Answer);
    EXPECT_EQ(At(6s, Status::Doing, true), Due::Nothing) << "the answer is being stored";
    // He began to leave at 5 s, when Look returned the answer as due, and the grace counts from
    // there.
    EXPECT_EQ(At(15s, Status::Doing, true), Due::Unclear);
}

TEST_F(CallerStateTest, AModelGetsMoreTimeForItsAnswer) {
    Wait({5s, 60s});
    EXPECT_EQ(At(6s, Status::Doing), Due::Nothing);
    EXPECT_EQ(At(60s, Status::Doing), Due::Stop);

    // Wait sets the state, the patience and the deadline anew, so the same object serves for the
    // next case.
    Wait({5s, 60s});
    EXPECT_EQ(At(30s, Status::Doing, true), Due::Answer) << "as soon as there is one";

    Wait({5s, 60s});
    caller.AsksNoModel();
    EXPECT_EQ(At(6s, Status::Doing), Due::Stop);
}

TEST_F(CallerStateTest, AnEndThatIsBeingSavedHasTimeEnough) {
    Wait();
    caller.RunEnded(kStart + 4s);
    EXPECT_EQ(At(5s, Status::Done), Due::Nothing);
    EXPECT_EQ(At(13s, Status::Done), Due::Nothing);
    // The grace counts from the end at 4 s, not from his deadline at 5 s.
    EXPECT_EQ(At(14s, Status::Done), Due::Unclear);
}

TEST_F(CallerStateTest, OneAnswerCounts) {
    EXPECT_FALSE(caller.Answer()) << "nobody waits";
    // Without a caller the state is Absent, and Look returns before it compares times.
    EXPECT_EQ(At(100h, Status::Doing), Due::Nothing);
    EXPECT_EQ(caller.Now(), Is::Absent);

    Wait();
    Call(caller.Answer());
    // The first call has emptied the callback, so this one and the next get an empty handler,
    // which Call passes over.
    Call(caller.Answer());
    Call(caller.MoveElsewhere());
    EXPECT_EQ(answers, 1);
    EXPECT_EQ(caller.Now(), Is::Answered);
    EXPECT_EQ(At(5s, Status::Doing), Due::Nothing);

    Wait();
    EXPECT_TRUE(caller.MoveElsewhere());
    EXPECT_EQ(caller.Now(), Is::Elsewhere);
    EXPECT_FALSE(caller.Answer()) << "this process can't tell him any more how the run ends";
}

}  // namespace
}  // namespace runs
