#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

namespace nodes {

// JSON as rows and columns. An object becomes a row, a list of objects one for each. What lies deeper gets a column of
// its own, named after its way: {"customer": {"name": "Ann"}} fills the column "customer/name".
class CsvTable {
public:
    static constexpr std::string_view kByteOrderMark = "\xEF\xBB\xBF";  // by it, spreadsheets know that it is UTF-8

    // Throws Error for a text that is no JSON, or neither object nor list, and for a table that is too large, as File
    // and RowsFor do.
    static CsvTable FromJson(std::string_view text);

    // A whole file. Fewer steps to a column put it further left.
    std::string File() const;
    // Only the rows, in the order of a file's columns. Throws Error for a column that the file doesn't have.
    std::string RowsFor(const std::vector<std::string>& columns) const;

private:
    void AppendRows(std::string& file, const std::vector<std::string>& columns) const;

    using Cell = std::pair<int, std::string>;  // the number of its column, and its text

    std::vector<std::string> columns_;
    std::vector<std::vector<Cell>> rows_;
};

// The names in the first line of a CSV file, of which this is the beginning. None when the file holds no text.
std::vector<std::string> ReadCsvHeader(std::string_view start);

}  // namespace nodes
