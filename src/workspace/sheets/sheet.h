#pragma once

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "workspace/sheets/text_list.h"

namespace workspace {

// What a file of rows holds, all of it text. Filled cell by cell; throws Error when the file is too large.
class Sheet {
public:
    explicit Sheet(std::size_t expected_bytes = 0) { cells_.Reserve(expected_bytes); }

    // SQLite takes as many columns in a table.
    static constexpr std::size_t kMaxColumns = 2000;

    std::size_t Rows() const { return row_ends_.size(); }
    std::size_t Cells(std::size_t row) const { return row_ends_[row] - RowBegin(row); }
    // Empty beyond the row's last cell.
    std::string_view Cell(std::size_t row, std::size_t column) const {
        return column < Cells(row) ? cells_[RowBegin(row) + column] : std::string_view();
    }

    // Whether the file has a number or a date there, and no text that people may have written in their own way.
    bool IsValue(std::size_t row, std::size_t column) const {
        return column < Cells(row) && values_[RowBegin(row) + column];
    }

    std::size_t Line(std::size_t row) const { return lines_[row]; }

    void AddCell(std::string_view text, bool is_value = false) {
        if (OpenCells() >= kMaxColumns) base::ThrowInvalid("the file has more than 2000 columns");
        cells_.Add(text);
        values_.push_back(is_value);
    }
    void ExtendCell(std::string_view text) { cells_.Extend(text); }  // the latest
    // In place of its result, which the file lacks.
    void AddFormula(std::string_view text) {
        AddCell(text);
        formulaEnds.resize(std::max(formulaEnds.size(), OpenCells()));
        formulaEnds[OpenCells() - 1] = Rows() + 1;
    }
    // `line` is where people find the row in the file.
    void EndRow(std::size_t line) {
        row_ends_.push_back(static_cast<std::uint32_t>(cells_.Size()));
        lines_.push_back(static_cast<std::uint32_t>(line));
    }
    // Those added since the last row ended.
    std::size_t OpenCells() const { return cells_.Size() - RowBegin(Rows()); }

    // The names of the workbook's other sheets that hold something.
    std::vector<std::string> others;
    // For each column, the end of the rows that have such a formula there.
    std::vector<std::size_t> formulaEnds;
    // Between the cells of a CSV file.
    char separator = '\0';

private:
    std::size_t RowBegin(std::size_t row) const { return row == 0 ? 0 : row_ends_[row - 1]; }

    TextList cells_;
    std::vector<bool> values_;             // whether each cell is one
    std::vector<std::uint32_t> row_ends_;  // among the cells
    std::vector<std::uint32_t> lines_;
};

// The file's form follows from its name: ".csv" or ".xlsx". Throws Error for another one, and for a broken file.
Sheet ReadSheet(std::string_view filename, std::string_view content);

// Which row names the columns: the first, unless it is the title of a table that begins below it. 0 for an empty sheet.
std::size_t HeadingRow(const Sheet& sheet);
// Which row names the columns of another table that begins with this row, below an empty line. It may have a title.
std::optional<std::size_t> NextHeadingRow(const Sheet& sheet, std::size_t row);

// All that a workbook stores, or what people see in it: no hidden sheets and columns, nothing that is struck out, and
// 0.125 as "12.5%" where it looks so. Hidden rows are there, since a filter hides them only for a moment.
// `Marked` is what is stored, with kStruck around what is struck out.
enum class Content { Stored, Shown, Marked };
inline constexpr std::string_view kStruck = "~~";

// Commas, semicolons or tabs separate the cells, quotes surround those that hold such a sign, quotes or line breaks.
// Each row has as many cells as the one that names the columns. Whoever only shows the file gets rows of any length,
// and cells such as: 5" lamp.
Sheet ReadCsv(std::string_view content, Content wanted = Content::Stored);
// The first sheet of a workbook, and the names of others. Dates, which are numbers there, become text:
// "2026-03-02 09:05:00".
Sheet ReadXlsx(std::string_view content, std::size_t max_unpacked = std::size_t(512) << 20);
struct NamedSheet {
    std::string name;
    Sheet sheet;
};
std::vector<NamedSheet> ReadAllSheets(std::string_view content, std::size_t max_unpacked,
                                      Content wanted = Content::Stored);

}  // namespace workspace
