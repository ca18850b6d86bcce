#include "storage/mysql/appended_rows.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>

namespace storage {
namespace {

TEST(AppendedRows, KeepTheirTextsAndTheirOrderInFewStatements) {
    AppendedRows rows;
    std::map<std::string, std::vector<std::string>> sent;  // texts by table
    std::vector<std::string> statements;
    const AppendedRows::Send send = [&](std::string_view sql, std::span<const Bound> values) {
        const std::string table(sql.substr(0, sql.find(' ')));
        // Each row has one opening parenthesis, so this counts the rows.
        const auto count = std::ranges::count(sql, '(');
        statements.push_back(fmt::format("{} {}", table, count));
        ASSERT_EQ(values.size(), count * 2u);
        for (std::size_t at = 0; at < values.size(); at += 2) {
            // The first column holds the row's position in its table, so a swapped or missing row
            // shows here.
            EXPECT_EQ(values[at], Bound(std::int64_t(sent[table].size())));
            sent[table].emplace_back(std::get<std::string_view>(values[at + 1]));
        }
    };
    std::map<std::string, std::vector<std::string>> expected;
    // Each further table comes while rows of the others are kept.
    for (int row = 0; row < 75; ++row)
        for (int table = 0; table <= std::min(row, 2); ++table) {
            const std::string name = fmt::format("t{}", table);
            auto& texts = expected[name];
            // Both 3 and 300 characters, as a string may hold a short text inside itself and a
            // long one elsewhere.
            std::string text(row % 2 ? 3 : 300, static_cast<char>('a' + row % 20));
            const Bound values[] = {std::int64_t(texts.size()), std::string_view(text)};
            rows.Add(name + " values (?,?)", values, send);
            texts.push_back(text);
            text.assign(text.size(), '!');  // the caller's text is gone
        }
    EXPECT_EQ(statements, (std::vector<std::string>{"t0 64", "t1 64", "t2 64"}));
    rows.SendAll(send);
    EXPECT_EQ(sent, expected);
    // The tables got 75, 74 and 73 rows. After 64 each, 11, 10 and 9 are left, sent as 8 and the
    // rest.
    EXPECT_EQ(statements,
              (std::vector<std::string>{"t0 64", "t1 64", "t2 64", "t0 8", "t0 3", "t1 8", "t1 2", "t2 8", "t2 1"}));
    rows.SendAll(send);
    EXPECT_EQ(statements.size(), 9u) << "all were sent";
}

}  // namespace
}  // namespace storage
