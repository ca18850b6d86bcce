/*
 * Checks on SQLite and MySQL that a run whose last pass has the reason "endless" keeps only its
 * first and last passes, while an ordinary run of the same length keeps all of them. Each round
 * writes 3,000 passes straight into the tables, reads the run back, and hands it to `Closed` and
 * then `Shorten`. What is left is read from the database, and a document is built from it.
 */
#include "runs/history/endless_runs.h"

#include <gtest/gtest.h>

#include "accounts/schema.h"
#include "runs/live/document.h"
#include "runs/records/app_inst.h"
#include "runs/saving/run_rows.h"
#include "runs/saving/stored_passes.h"
#include "runs/schema.h"
#include "storage/test_database.h"
#include "workflows/definitions.h"
#include "workflows/document/test_types.h"
#include "workflows/schema.h"
#include "workflows/workflows.h"

namespace runs {
namespace {

using Kind = storage::TestDatabase::Kind;

class EndlessRunsTest : public testing::TestWithParam<Kind> {};

TEST_P(EndlessRunsTest, OnlyTheirFirstAndLastPassesStay) {
    if (GetParam() == Kind::Mysql && !storage::TestDatabase::HasMysql()) GTEST_SKIP() << storage::TestDatabase::kHowTo;
    const storage::TestDatabase home(GetParam());
    storage::Databases databases(home.Open());
    for (const auto& tables : {accounts::Tables(), workflows::Tables(), Tables()}) databases.Main().Prepare(tables);
    workflows::Workflows workflows(databases);
    workflows::Definitions definitions(workflows, workflows::TestTypes());
    EndlessRuns endless(databases);

    constexpr int kPasses = 3000;
    for (const bool is_endless : {false, true}) {
        // Each round has a uid of its own, so the rows that the ordinary run keeps don't count for
        // the endless one.
        const std::string uid = is_endless ? "1" : "2";
        const RunPtr run = databases.Main().Write([&](storage::Connection& connection) {
            Execution row{.uid = uid,
                          .project = "p",
                          .status = "error",
                          .engine = "standard",
                          .apps = R"({"apps":[{"instId":"a","name":"a","template":"do-nothing"}]})"};
            connection.Insert(row);
            for (int pass = 0; pass < kPasses; ++pass) {
                // Each pass puts its own number into its output, which later tells which passes a
                // document was built from.
                AppInst instance{.index = pass,
                                 .executionUid = uid,
                                 .nodeId = "a",
                                 .project = "p",
                                 .apps = R"({"runtime":{"output":[)" + std::to_string(pass) + "]}}",
                                 .status = "done"};
                connection.Append(instance);
            }
            return ReadRun(connection, row, definitions);
        });
        // Only the run in memory gets the reason. Its rows are already written and don't have it.
        if (is_endless) run->At(kPasses - 1).reason = std::make_shared<const base::Reason>(base::Because("endless"));
        endless.Closed(*run);
        endless.Shorten({});

        databases.Main().Read([&](storage::Connection& connection) {
            const auto left = connection.List<std::int64_t>(
                "select `index` from app_inst where execution_uid=? order by `index`", uid);
            // An assertion, because the lines below index into the list.
            ASSERT_EQ(left.size(), is_endless ? 2U * EndlessRuns::kKept : std::size_t(kPasses));
            if (!is_endless) return;
            // The indexes jump here: position kKept - 1 still holds its own number, and the next
            // one holds 3000 - kKept.
            EXPECT_EQ(left[EndlessRuns::kKept - 1], EndlessRuns::kKept - 1);
            EXPECT_EQ(left[EndlessRuns::kKept], kPasses - EndlessRuns::kKept);
            const StoredPasses passes(connection, run->Record(), definitions);
            const ShownRun shown = Document(passes);
            // The outputs of the remaining passes are joined, one number for each row, so the last
            // is 2999.
            EXPECT_EQ(shown.document.apps[0].runtime->output.back(), kPasses - 1);
            EXPECT_EQ(shown.document.apps[0].runtime->output.size(), left.size());
        });
    }
}

INSTANTIATE_TEST_SUITE_P(Sqlite, EndlessRunsTest, testing::Values(Kind::Sqlite));
INSTANTIATE_TEST_SUITE_P(Mysql, EndlessRunsTest, testing::Values(Kind::Mysql));

}  // namespace
}  // namespace runs
