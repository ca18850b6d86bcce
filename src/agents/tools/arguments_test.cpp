#include "agents/tools/arguments.h"

#include <gtest/gtest.h>

#include <limits>

namespace agents {
namespace {

TEST(Arguments, AreReadAsModelsWriteThem) {
    EXPECT_EQ(NormalizeToolPath(" @docs/a\u3000b.md "), "docs/a b.md");
    EXPECT_EQ(NormalizeToolPath("\u00A0@@a\xFF"), "@a\xFF");
    const std::pair<const char*, std::int64_t> numbers[] = {
        {"10", 10},     {"\" -7 \"", -7}, {"\"+7\"", 7},      {"2.5", 0},
        {"\"ten\"", 0}, {"null", 0},      {"\"5 lines\"", 0}, {"\"99999999999999999999\"", INT64_MAX}};
    for (const auto& [value, expected] : numbers) {
        ToolCall call;
        call.args["limit"] = json::Parse(value);
        EXPECT_EQ(IntArg(call, "limit"), expected) << value;
    }
}

}  // namespace
}  // namespace agents
