/*
 * Checks `PauseAfter` against a table of failures and ages.
 */
#include "chat/platforms/post.h"

#include <gtest/gtest.h>

#include "base/reason.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// A busy platform's own pause counts if it gives one: 31 s is granted at age 0, but not at 100 s,
// since 131 s exceed the 120 s. Without one, the pause equals the age, from 4 s up.
TEST(PostTest, NodesWaitThroughPausesOfTwoMinutesInAll) {
    const auto busy = [](std::chrono::seconds pause) { return Refusal(429, "too many", "429", true, {}, pause); };
    const base::Failure away(base::codes::kInternal, "", base::Because("no_connection"));
    const base::Failure broken(base::codes::kInternal, "", base::Because("no_answer"));
    const base::Failure late(base::codes::kInternal, "", base::Because("too_slow"));
    const struct {
        // A reference keeps the derived type of each error. The braces let the temporaries live as
        // long as `cases`.
        const base::Error& error;
        std::chrono::milliseconds age;
        std::optional<std::chrono::milliseconds> expected;
    } cases[] = {
        {busy(0s), 0s, 4s},
        {busy(0s), 20s, 20s},
        {busy(31s), 0s, 31s},
        {busy(31s), 100s, {}},
        {busy(300s), 0s, {}},
        {away, 8s, 8s},
        {away, 119s, {}},
        {broken, 0s, 4s},
        {late, 0s, {}},
        {Unconfirmed(broken), 119s, 60s},
        {Refusal(400, "too long", "400"), 0s, {}},
    };
    for (const auto& [error, age, expected] : cases)
        EXPECT_EQ(PauseAfter(error, age), expected) << error.what() << " " << age.count();
}

}  // namespace
}  // namespace chat
