#include "workspace/data_tables/sheet.h"

#include <algorithm>

#include "base/reason.h"
#include "base/text/values.h"
#include "engine/number.h"

namespace workspace {
namespace {

struct Filled {
    int cells = 0;
    int values = 0;  // among them, numbers and dates
    int years = 0;   // among these; they are also names of columns
};
Filled FilledCells(const Sheet& sheet, std::size_t row) {
    Filled filled;
    for (std::size_t column = 0; column < sheet.Cells(row); ++column) {
        const std::string_view text = base::Trim(sheet.Cell(row, column));
        if (text.empty()) continue;
        ++filled.cells;
        const bool is_value = engine::ToNumber(text) || text.find_first_not_of("0123456789-/.: ") == text.npos;
        filled.values += is_value;
        filled.years += is_value && text.size() == 4 && (text.starts_with("19") || text.starts_with("20"));
    }
    return filled;
}

}  // namespace

std::size_t HeadingRow(const Sheet& sheet) {
    constexpr std::size_t kMaxTitleRows = 20;
    std::size_t first = 0;
    while (first < sheet.Rows() && FilledCells(sheet, first).cells == 0) ++first;
    if (first == sheet.Rows()) return 0;
    // A title fills one cell, and the names below it several. Two of them may also be the values of a row that has more
    // than its heading says, unless a number or a date follows them.
    for (std::size_t row = first; row < std::min(first + kMaxTitleRows, sheet.Rows()); ++row) {
        const Filled filled = FilledCells(sheet, row);
        if (filled.cells < 2) continue;
        const bool begins_table =
            filled.cells > 2 || (row + 1 < sheet.Rows() && FilledCells(sheet, row + 1).values > 0);
        return filled.values == filled.years && begins_table ? row : first;
    }
    return first;
}

Sheet ReadSheet(std::string_view filename, std::string_view content) {
    const std::string name = base::Lower(filename);
    if (name.ends_with(".csv")) return ReadCsv(content);
    if (name.ends_with(".xlsx")) return ReadXlsx(content);
    base::ThrowInvalid("unsupported file format", base::OnPages("data_import.wrong_kind"));
}

}  // namespace workspace
