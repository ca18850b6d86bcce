/*
 * Plays the owner of a SaveState by hand: asks, begins and ends saves in a chosen order, then
 * calls the callbacks that a save took. The names collected in `told` show who was told, and in
 * which order.
 */
#include "runs/live/save_state.h"

#include <gtest/gtest.h>

#include <string>

namespace runs {
namespace {

class SaveStateTest : public testing::Test {
protected:
    // Whether the caller must begin a save. `name` is written down once it is told that all is saved.
    bool Ask(const std::string& name) {
        std::function<void()> then = [this, name] { told += name; };
        return state.Ask(then);
    }
    void Tell() {
        for (const auto& call : saved) call();
    }

    SaveState state;
    SaveState::Callbacks saved;
    std::string told;
};

TEST_F(SaveStateTest, OneSaveAtATimeAndAnotherForThoseWhoCameLater) {
    EXPECT_TRUE(Ask("a"));
    EXPECT_FALSE(Ask("b")) << "the first has yet to take what there is";
    saved = state.Begin();
    EXPECT_FALSE(Ask("c")) << "one save is in flight";
    // "c" came after Begin, so it turned Saving into Outdated. "b" did so too, but before Begin,
    // which took it along and reset the state.
    EXPECT_TRUE(state.End()) << "which lacks what the third waits for";
    Tell();
    EXPECT_EQ(told, "ab");

    saved = state.Begin();
    EXPECT_FALSE(state.End());
    Tell();
    EXPECT_EQ(told, "abc");
    EXPECT_EQ(state.Now(), SaveState::Is::Resting);
}

TEST_F(SaveStateTest, WhoWaitedForASaveThatFailedWaitsForTheNext) {
    ASSERT_TRUE(Ask("a"));
    const SaveState::Callbacks taken = state.Begin();
    Ask("b");
    // "b" is already queued here, and the expected "ab" holds because "a" is put before it.
    state.PutBack(taken);
    saved = state.Begin();
    EXPECT_FALSE(state.End());
    Tell();
    EXPECT_EQ(told, "ab");
}

TEST_F(SaveStateTest, NothingIsSavedOfADroppedRun) {
    ASSERT_TRUE(Ask("a"));
    EXPECT_EQ(state.Drop().size(), 1U);
    EXPECT_FALSE(Ask("b"));
    EXPECT_FALSE(state.End());
    EXPECT_EQ(state.Now(), SaveState::Is::Dropped);
    // Empty because the refused Ask("b") queued nothing.
    EXPECT_TRUE(state.Drop().empty());
}

}  // namespace
}  // namespace runs
