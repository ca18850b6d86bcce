/*
 * Runs the statements against a test database with the program's own tables. The first test fills
 * all text members of a run with one word and lists the members that show this word after an
 * update, so a column that starts or stops being written changes the list. The second one searches
 * by time among rows of which one has a time ahead.
 */
#include "runs/records/execution_rows.h"

#include <gtest/gtest.h>

#include "runs/schema.h"
#include "storage/test_database.h"

namespace runs {
namespace {

// One whose texts all are `text`.
Execution Filled(const std::string& text) {
    Execution run;
    json::ForEachMember<Execution>([&](auto member) {
        if constexpr (std::is_same_v<std::remove_cvref_t<decltype(run.*member.pointer)>, std::string>)
            run.*member.pointer = text;
    });
    // Stays the same whatever the text, so that each update meets the one row that was inserted.
    run.uid = "1";
    return run;
}

TEST(ExecutionRows, AnUpdateWritesWhatChangesAndTheFirstSearchText) {
    const storage::TestDatabase home;
    const auto database = home.Open();
    database->Prepare(Tables());
    // Saves the run, and tells which members of the row have its text.
    const auto update = [&](const std::string& text, const std::string& search_text) {
        Execution run = Filled(text);
        run.searchText = search_text;
        const json::Value row = json::ToValue(database->Write([&](storage::Connection& connection) {
            UpdateExecution(RunTables(connection, Week()), run);
            return connection.Find<Execution>("where uid=?", run.uid).value();
        }));
        std::string written;
        for (const auto& [name, value] : row.as_object())
            if (value == json::Value(text)) written += (written.empty() ? "" : " ") + std::string(name);
        return written;
    };
    database->Write([](storage::Connection& connection) {
        Execution run = Filled("first");
        // The row must begin without a search text, or "third" could not become its first.
        run.searchText.clear();
        connection.Insert(run);
    });
    // An empty search text leaves the column alone, so SearchText is missing here.
    EXPECT_EQ(update("second", ""), "Status ExecuteIp WorkflowOutput StartAt EndAt Error");
    EXPECT_EQ(update("third", "third"), "Status ExecuteIp WorkflowOutput StartAt EndAt SearchText Error");
    EXPECT_EQ(update("fourth", "fourth"), "Status ExecuteIp WorkflowOutput StartAt EndAt Error")
        << "the index may have the first text";
}

TEST(ExecutionRows, ARunFromAClockThatWasAheadHidesNoOlderOnes) {
    const storage::TestDatabase home;
    const auto database = home.Open();
    database->Prepare(Tables());
    database->Write([](storage::Connection& connection) {
        for (int row = 1; row <= 100; ++row) {
            Execution run{.uid = std::to_string(row)};
            connection.Insert(run);
        }
        const base::Time old = base::Now() - std::chrono::hours(48);
        connection.Execute("update execution set create_at=? where id<=80", old);
        // Row 50 is the first middle of the search, (0 + 101) / 2. If that looked at this row
        // alone, it would go on below it and end at 49.
        connection.Execute("update execution set create_at=? where id=50", base::Now() + std::chrono::hours(48));
        const RunTables tables(connection, Week());
        EXPECT_EQ(LastRowBefore(tables, base::Now() - std::chrono::hours(24)), 80);
        // Earlier than all rows, so `before` never leaves 0.
        EXPECT_EQ(LastRowBefore(tables, old - std::chrono::hours(1)), 0);
    });
}

}  // namespace
}  // namespace runs
