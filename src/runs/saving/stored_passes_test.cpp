/*
 * Checks that a long loop yields the same document from a run loaded into memory as from
 * StoredPasses. One set of rows is written, and the same expectations are applied to both ways of
 * reading it, on SQLite and on MySQL.
 */
#include "runs/saving/stored_passes.h"

#include <gtest/gtest.h>

#include "accounts/schema.h"
#include "runs/live/document.h"
#include "runs/records/app_inst.h"
#include "runs/saving/run_rows.h"
#include "runs/schema.h"
#include "storage/test_database.h"
#include "workflows/definitions.h"
#include "workflows/document/test_types.h"
#include "workflows/schema.h"
#include "workflows/workflows.h"

namespace runs {
namespace {

using Kind = storage::TestDatabase::Kind;

class StoredPassesTest : public testing::TestWithParam<Kind> {};

TEST_P(StoredPassesTest, ALongLoopTellsOfEachFailureAsItDoesInMemory) {
    if (GetParam() == Kind::Mysql && !storage::TestDatabase::HasMysql()) GTEST_SKIP() << storage::TestDatabase::kHowTo;
    const storage::TestDatabase home(GetParam());
    storage::Databases databases(home.Open());
    for (const auto& tables : {accounts::Tables(), workflows::Tables(), Tables()}) databases.Main().Prepare(tables);
    workflows::Workflows workflows(databases);
    workflows::Definitions definitions(workflows, workflows::TestTypes());

    // Passes count from 1 but `index` from 0, so pass 17 is stored with index 16.
    constexpr int kPasses = 5000;
    // Makes each result about 1 KB. Even 64 of them stay far below 1 MiB, so the batches grow to
    // their full size.
    const std::string text(1000, 'x');
    const RunPtr run = databases.Main().Write([&](storage::Connection& connection) {
        Execution row{.uid = "1",
                      .project = "p",
                      .status = "done",
                      .engine = "standard",
                      .apps = R"({"apps":[{"instId":"a","template":"call"},{"instId":"b","template":"call"}]})"};
        connection.Insert(row);
        for (int pass = 1; pass <= kPasses; ++pass) {
            // Two failures far from the end, to be found among thousands of good passes.
            const bool fails = pass == 17 || pass == 90;
            const int code = pass == 3 || pass == 4000 ? 503 : pass == kPasses ? 404 : 200;
            const std::string result =
                fails ? R"("output":[null],"error":"failed in )" + std::to_string(pass) + '"'
                      : R"("output":[{"code":)" + std::to_string(code) + R"(,"body":")" + text + R"("}])";
            // Only the 503s are noted in their column. The 404 of pass 5000 stands in its output
            // alone, so a reader that relied on the column would miss it.
            AppInst instance{.index = pass - 1,
                             .executionUid = "1",
                             .nodeId = "a",
                             .project = "p",
                             .apps = R"({"runtime":{)" + result + "}}",
                             .status = fails ? "error" : "done",
                             // Earlier versions noted none.
                             .errorStatus = code == 503 ? "503" : ""};
            connection.Append(instance);
        }
        return ReadRun(connection, row, definitions);
    });
    // Takes the base class, so both readers go through the same checks.
    const auto expect_failures = [&](const Passes& passes) {
        const ShownRun shown = Document(passes);
        const workflows::AppRuntimeData& runtime = *shown.document.apps[0].runtime;
        EXPECT_GT(shown.earlier[0], kPasses / 2);
        // The later of the two failures gives the text, not pass 17.
        EXPECT_EQ(runtime.earlierError, "failed in 90");
        EXPECT_EQ(runtime.failedPasses, (std::vector<std::int64_t>{17, 90}));
        EXPECT_EQ(json::Text(json::ToValue(runtime.errorStatuses)), R"({"404":[5000],"503":[3,4000]})");
        // Node b has no rows, so it must show no runtime data.
        EXPECT_FALSE(shown.document.apps[1].runtime);
    };
    expect_failures(Passes(*run));
    databases.Main().Read([&](storage::Connection& connection) {
        // The document is built inside this call, while the connection may still be used.
        expect_failures(StoredPasses(connection, run->Record(), definitions));
    });
}

INSTANTIATE_TEST_SUITE_P(Sqlite, StoredPassesTest, testing::Values(Kind::Sqlite));
INSTANTIATE_TEST_SUITE_P(Mysql, StoredPassesTest, testing::Values(Kind::Mysql));

}  // namespace
}  // namespace runs
