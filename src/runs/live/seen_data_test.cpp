/*
 * Runs SeenData against real databases, once for each kind: first the rules for repeated calls,
 * then a race between threads.
 */
#include "runs/live/seen_data.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>

#include "accounts/test_accounts.h"
#include "runs/schema.h"

namespace runs {
namespace {

class SeenDataTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    void SetUp() override {
        // A skip here also keeps the test's body from running, which would otherwise use the null
        // `databases_`.
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_ = std::make_unique<storage::TestDatabase>(GetParam());
        databases_ = std::make_unique<storage::Databases>(home_->Open());
        databases_->Main().Prepare(Tables());
    }

    // Declared before `databases_` and so destroyed after it: the connections go before the
    // database they belong to.
    std::unique_ptr<storage::TestDatabase> home_;
    std::unique_ptr<storage::Databases> databases_;
};
ON_EACH_DATABASE(SeenDataTest);

TEST_P(SeenDataTest, IsNewOnceForEachWorkflow) {
    SeenData seen(*databases_);
    EXPECT_TRUE(seen.Add(12, "order 1", "run 1"));
    EXPECT_TRUE(seen.Add(12, "order 1", "run 1")) << "the same step again, after a crash";
    EXPECT_FALSE(seen.Add(12, "order 1", "run 2"));
    EXPECT_TRUE(seen.Add(12, "order 2", "run 2"));
    EXPECT_TRUE(seen.Add(112, "order 1", "run 2"));
}

TEST_P(SeenDataTest, OneOfManyGetsIt) {
    SeenData seen(*databases_);
    for (int round = 0; round < 10; ++round) {
        std::atomic<int> winners = 0;
        {
            // The inner scope ends by joining the threads, so `winners` is final when it is
            // compared.
            std::vector<std::jthread> threads;
            // Each thread passes its own number as `seen_by`; with a shared one, all eight would
            // get true. The round serves as the data, so that every round starts with something
            // new.
            for (int number = 0; number < 8; ++number)
                threads.emplace_back(
                    [&, number] { winners += seen.Add(1, std::to_string(round), std::to_string(number)); });
        }
        EXPECT_EQ(winners, 1);
    }
}

}  // namespace
}  // namespace runs
