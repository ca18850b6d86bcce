/*
 * Gives the argument readers and TimeoutOf JSON values in the forms that models send, and compares
 * the results with tables of expected ones.
 */
#include "agents/tools/arguments.h"

#include <gtest/gtest.h>

#include <limits>

#include "agents/tools/commands.h"
#include "base/error.h"

namespace agents {
namespace {

TEST(Arguments, AreReadAsModelsWriteThem) {
    EXPECT_EQ(NormalizeToolPath(" @docs/a\u3000b.md "), "docs/a b.md");
    // The no-break space counts as a blank, only the first "@" goes, and the byte that isn't UTF-8
    // stays.
    EXPECT_EQ(NormalizeToolPath("\u00A0@@a\xFF"), "@a\xFF");
    // The values are JSON, so 10 is a number and "+7" in quotes is a string; both must be read
    // alike.
    const std::pair<const char*, std::int64_t> numbers[] = {
        {"10", 10},     {"\" -7 \"", -7}, {"\"+7\"", 7},      {"2.5", 0},
        {"\"ten\"", 0}, {"null", 0},      {"\"5 lines\"", 0}, {"\"99999999999999999999\"", INT64_MAX}};
    for (const auto& [value, expected] : numbers) {
        ToolCall call;
        call.args["limit"] = json::Parse(value);
        EXPECT_EQ(IntArg(call, "limit"), expected) << value;
    }
    // Parts of a second are rounded up: 2.5 gives 3 and 900ms gives 1. 1.5 hours are 1.5 * 3600 =
    // 5400.
    const std::pair<const char*, int> durations[] = {
        {"10", 10}, {"\"10s\"", 10},  {"\" 5 Min \"", 300}, {"\"1.5 hours\"", 5400},
        {"2.5", 3}, {"\"900ms\"", 1}, {"null", 0},          {"\"\"", 0},
        {"-3", 0}};
    for (const auto& [value, expected] : durations) {
        ToolCall call;
        call.args["timeout"] = json::Parse(value);
        EXPECT_EQ(SecondsArg(call, "timeout").count(), expected) << value;
    }
    ToolCall call;
    call.args["timeout"] = "soon";
    EXPECT_THROW(SecondsArg(call, "timeout"), base::Error);
}

TEST(Commands, EndInTimeWhereNobodyWatches) {
    // Not watched by default, hence the limit of one hour.
    ToolContext context;
    ToolCall call;
    EXPECT_EQ(TimeoutOf(context, call), std::chrono::hours(1));
    context.isWatched = true;
    EXPECT_EQ(TimeoutOf(context, call).count(), 0);
    context.isWatched = false;
    // A timeout that is given wins over that hour, even when it is longer.
    call.args["timeout"] = "3h";
    EXPECT_EQ(TimeoutOf(context, call), std::chrono::hours(3));
}

}  // namespace
}  // namespace agents
