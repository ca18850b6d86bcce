#pragma once

#include <cstddef>
#include <string>
#include <string_view>
#include <vector>

namespace ai {

// Rows that stand in a text, each on a line of its own, below the names of their columns.
struct TableRows {
    std::size_t begin = 0, end = 0;  // in bytes
    std::string names;
};

struct TextWithTables {
    std::string text;
    std::vector<TableRows> tables;  // from the beginning to the end
};

// Whoever reads a document puts these marks around the names and the rows, since the finished text is shorter. No text
// needs these control characters. The line break behind the names belongs to the rows.
constexpr std::string_view kNamesBegin = "\x1C";
constexpr std::string_view kRowsBegin = "\x1D";
constexpr std::string_view kRowsEnd = "\x1E";

// Takes the marks out of a text.
TextWithTables FindTables(std::string_view marked);

}  // namespace ai
