#include "workspace/sheets/sheet.h"

#include <algorithm>
#include <vector>

#include "base/reason.h"
#include "base/text/values.h"
#include "engine/number.h"

namespace workspace {
namespace {

enum class Kind { Blank, Text, Year, Value };  // a year is also the name of a column

Kind KindOf(std::string_view cell) {
    const std::string_view text = base::Trim(cell);
    if (text.empty()) return Kind::Blank;
    if (!engine::ToNumber(text) && text.find_first_not_of("0123456789-/.,: ") != text.npos) return Kind::Text;
    return text.size() == 4 && (text.starts_with("19") || text.starts_with("20")) ? Kind::Year : Kind::Value;
}

std::vector<std::size_t> FilledCells(const Sheet& sheet, std::size_t row) {
    std::vector<std::size_t> filled;
    for (std::size_t column = 0; column < sheet.Cells(row); ++column)
        if (KindOf(sheet.Cell(row, column)) != Kind::Blank) filled.push_back(column);
    return filled;
}

constexpr std::size_t kRowsToCompare = 20;

// Whether a text, or a year, stands above nothing but numbers and dates until the row `end`.
bool StandsAboveValues(const Sheet& sheet, std::size_t row, std::size_t column, std::size_t end) {
    const bool is_year = KindOf(sheet.Cell(row, column)) == Kind::Year;
    bool has_values = false;
    for (std::size_t below = row + 1; below < std::min(row + 1 + kRowsToCompare, end); ++below) {
        const Kind kind = KindOf(sheet.Cell(below, column));
        if (kind == Kind::Text || (is_year && kind == Kind::Year)) return false;
        has_values |= kind != Kind::Blank;
    }
    return has_values;
}

// Empty lines of a CSV file and of a workbook are no rows.
bool FollowsGap(const Sheet& sheet, std::size_t row) {
    const std::vector<std::size_t> above = FilledCells(sheet, row - 1);
    std::size_t next_line = sheet.Line(row - 1) + 1;
    for (const std::size_t column : above) next_line += std::ranges::count(sheet.Cell(row - 1, column), '\n');
    return above.empty() || sheet.Line(row) > next_line;
}

// Whether a row with these cells can only be the heading of a table that begins below a title. It could also belong to
// a list of which the first column alone has a name, and then people would lose the rows above it.
bool BeginsTable(const Sheet& sheet, std::size_t row, const std::vector<std::size_t>& cells) {
    int years = 0;
    bool has_text_above_values = false;
    for (const std::size_t column : cells) {
        const Kind kind = KindOf(sheet.Cell(row, column));
        if (kind == Kind::Value) return false;
        if (!StandsAboveValues(sheet, row, column, sheet.Rows())) continue;
        has_text_above_values |= kind == Kind::Text;
        years += kind == Kind::Year;
    }
    // It names every column, and most rows fill several of them.
    std::size_t rows = 0;
    std::size_t long_rows = 0;
    for (std::size_t below = row + 1; below < std::min(row + 1 + kRowsToCompare, sheet.Rows()); ++below) {
        const std::vector<std::size_t> filled = FilledCells(sheet, below);
        if (!std::ranges::includes(cells, filled)) return false;
        rows += !filled.empty();
        long_rows += filled.size() > 1;
    }
    return 2 * long_rows > rows && (has_text_above_values || years > 1 || FollowsGap(sheet, row));
}

}  // namespace

std::size_t HeadingRow(const Sheet& sheet) {
    constexpr std::size_t kMaxTitleRows = 20;
    std::size_t first = 0;
    while (first < sheet.Rows() && FilledCells(sheet, first).empty()) ++first;
    if (first == sheet.Rows()) return 0;
    // A title fills one cell, above the first column, and the names below it several.
    const std::vector<std::size_t> title = FilledCells(sheet, first);
    if (title.size() > 1) return first;
    for (std::size_t row = first + 1; row < std::min(first + kMaxTitleRows, sheet.Rows()); ++row) {
        const std::vector<std::size_t> cells = FilledCells(sheet, row);
        if (cells.size() > 1) return cells[0] == title[0] && BeginsTable(sheet, row, cells) ? row : first;
    }
    return first;
}

std::optional<std::size_t> NextHeadingRow(const Sheet& sheet, std::size_t row) {
    if (row == 0 || !FollowsGap(sheet, row)) return {};
    const std::size_t names = FilledCells(sheet, row).size() == 1 ? row + 1 : row;
    if (names >= sheet.Rows()) return {};
    std::size_t end = names + 1;
    while (end < std::min(names + 1 + kRowsToCompare, sheet.Rows()) && !FollowsGap(sheet, end)) ++end;
    const std::vector<std::size_t> cells = FilledCells(sheet, names);
    if (cells.size() < 2) return {};
    // An article whose price is "on request" may be the first of its group.
    if (sheet.Cell(names, cells[0]).find_first_of("0123456789") != std::string_view::npos) return {};
    const auto is_value = [&](std::size_t column) { return KindOf(sheet.Cell(names, column)) == Kind::Value; };
    const auto is_name = [&](std::size_t column) { return StandsAboveValues(sheet, names, column, end); };
    if (std::ranges::any_of(cells, is_value) || std::ranges::none_of(cells, is_name)) return {};
    return names;
}

Sheet ReadSheet(std::string_view filename, std::string_view content) {
    const std::string name = base::Lower(filename);
    if (name.ends_with(".csv")) return ReadCsv(content);
    if (name.ends_with(".xlsx")) return ReadXlsx(content);
    base::ThrowInvalid("unsupported file format", base::OnPages("data_import.wrong_kind"));
}

}  // namespace workspace
