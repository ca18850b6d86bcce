/*
 * Runs a table of rules and votes through GetApprovalResult, with the states written as plain
 * numbers.
 */
#include "workspace/approvals/approval_rule.h"

#include <gtest/gtest.h>

namespace workspace {
namespace {

TEST(ApprovalRule, DecidesByTheVotes) {
    struct Case {
        std::string_view attr;
        std::vector<std::int64_t> votes;
        std::int64_t result;
    };
    // Covers both spellings of each rule, mixed case, no votes and withdrawn votes. The last case
    // has no known rule and stays pending in spite of an approving vote.
    const Case cases[] = {
        {"Any", {0, 0}, 0},          {"any", {0, 1}, 1},    {"ANY", {-1, 1}, -1},
        {"或签", {0, -1}, -1},       {"Any", {-100, 0}, 0}, {"Any", {-100, 1}, 1},
        {"Any", {-100, -100}, -100}, {"Any", {}, -100},     {"All", {1, 0}, 0},
        {"all", {-1, 0}, 0},         {"ALL", {1, -1}, -1},  {"会签", {1, 1}, 1},
        {"All", {1, -100}, -100},    {"All", {}, -100},     {"", {1}, 0},
    };
    for (const auto& [attr, statuses, result] : cases) {
        std::vector<ApprovalOperation> votes;
        // The rule reads nothing but the status, so the other fields keep their defaults.
        for (const std::int64_t status : statuses) votes.push_back({.status = status});
        EXPECT_EQ(GetApprovalResult(attr, votes), result) << attr << testing::PrintToString(statuses);
    }
}

}  // namespace
}  // namespace workspace
