/*
 * Checks the CSV text made from small JSON texts, the way back from a file's header to added rows,
 * and the limits on size. The expected texts are exact, so they also fix the order of columns and
 * the quoting.
 */
#include "nodes/data/csv_table.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "base/error.h"

namespace nodes {
namespace {

TEST(CsvTable, HasARowForEachObjectAndAColumnForEachWay) {
    const std::pair<const char*, const char*> cases[] = {
        {R"([{"a": 1, "b": {"c": "x"}}, {"a": 2, "d": true}])", "a,d,b/c\n1,,x\n2,true,\n"},
        {R"({"price": 1.50, "list": [1, {"k": "v"}]})", "price,list/0,list/1/k\n1.50,1,v\n"},
        {R"([{"a": null}, {"a": ""}])", "a\n\"\"\n\"\"\n"},
        {R"([{"a,b": " x\"y\r\n"}])", "\"a,b\"\n\" x\"\"y\r\n\"\n"},
        {R"([1, [2, 3], {"a": 4}])", "0,1/0,1/1,2/a\n1,2,3,4\n"},
        {R"([{}, {"a": 12345678901234567890123}])", "a\n\"\"\n12345678901234567890123\n"},
        {R"([{"a/b": 1, "a": {"b": 2}}, {"a": {"b": 3}}])", "a/b,a/b\n1,2\n,3\n"},
        {"[]", "\n"},
        {"{}", "\n"},
    };
    for (const auto& [json, csv] : cases)
        EXPECT_EQ(CsvTable::FromJson(json).File(), std::string(CsvTable::kByteOrderMark) + csv) << json;
    // Plain values at the top, nothing at all, a list that breaks off, two values in a row, and a
    // wrong bracket.
    for (const char* json : {"42", "\"text\"", "null", "", "[1", "{} {}", "[{]"})
        EXPECT_THROW(CsvTable::FromJson(json), base::Error) << json;
}

TEST(CsvTable, AddsRowsInTheOrderOfAFile) {
    // The header starts with the column a," although b is written first, as names on one level are
    // sorted.
    const std::string file = CsvTable::FromJson(R"([{"b": 1, "a,\"": 2}])").File();
    const auto columns = ReadCsvHeader(file);
    EXPECT_EQ(columns, (std::vector<std::string>{"a,\"", "b"}));
    EXPECT_EQ(CsvTable::FromJson(R"([{"b": 3}, {"b": 4, "a,\"": 5}])").RowsFor(columns), ",3\n5,4\n");
    EXPECT_THROW(CsvTable::FromJson(R"([{"c": 1}])").RowsFor(columns), base::Error);
    EXPECT_TRUE(ReadCsvHeader("\xEF\xBB\xBF\n").empty());
    EXPECT_EQ(ReadCsvHeader("one\r\nx"), (std::vector<std::string>{"one"}));
    EXPECT_EQ(ReadCsvHeader("\n\r\none,two\n1,2"), (std::vector<std::string>{"one", "two"}));
    // The empty name is written as two quotes, so it comes back as one name and not as an empty
    // line.
    EXPECT_EQ(ReadCsvHeader(CsvTable::FromJson(R"({"": 1})").File()), std::vector<std::string>{""});
}

TEST(CsvTable, RefusesWhatMakesFarMoreOfItself) {
    std::string different = "[{}";
    // With the empty object that is 3,201 rows and 3,200 columns, or 10,243,200 cells.
    for (int row = 0; row < 3'200; ++row) different += fmt::format(",{{\"{}\":1}}", row);
    EXPECT_THROW(CsvTable::FromJson(different + "]").File(), base::Error);

    // Each of the 20,001 names has 489 steps of "0/" before its index, so together they take over
    // 19 million bytes, though the table has a single row.
    std::string deep = std::string(490, '[') + "1";
    for (int column = 0; column < 20'000; ++column) deep += ",1";
    EXPECT_THROW(CsvTable::FromJson(deep + std::string(490, ']')), base::Error);
}

}  // namespace
}  // namespace nodes
