#include "workspace/data_tables/import.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <optional>
#include <string>
#include <utility>

#include "base/error.h"
#include "base/reason.h"
#include "base/text/values.h"
#include "engine/number.h"
#include "workspace/data_tables/open_data_table.h"
#include "workspace/data_tables/sheet.h"

namespace workspace {
namespace {

constexpr std::size_t kRowsForType = 100;
// A double keeps this many digits of any whole number.
constexpr std::size_t kExactDigits = 15;

// Visits the filled cells of a column below its heading, until one fails the test.
template <class Test>
bool All(const Sheet& sheet, std::size_t column, std::size_t rows, Test&& test) {
    for (std::size_t row = 1; row < std::min(rows + 1, sheet.Rows()); ++row) {
        const std::string_view text = base::Trim(sheet.Cell(row, column));
        if (!text.empty() && !test(text)) return false;
    }
    return true;
}

bool IsSwitch(std::string_view text) {
    constexpr std::string_view kWords[] = {"true", "false", "1", "0", "yes", "no"};
    return std::ranges::any_of(kWords, [&](std::string_view word) { return base::SameIgnoringCase(text, word); });
}

// Postal codes, phone numbers and long ids look like numbers, and would lose digits as such.
bool LosesDigits(std::string_view text) {
    if (text.starts_with('+')) return true;
    if (text.starts_with('-')) text.remove_prefix(1);
    if (text.find_first_not_of("0123456789") != text.npos) return false;
    return text.size() > kExactDigits || (text.size() > 1 && text[0] == '0');
}

bool IsDate(std::string_view text) {
    static const RE2 pattern(R"(\d{4}[-/]\d{1,2}[-/]\d{1,2}(\s+\d{1,2}:\d{2}(:\d{2})?)?|\d{1,2}[-/]\d{1,2}[-/]\d{4})");
    return RE2::FullMatch(text, pattern);
}

std::string TypeOfColumn(const Sheet& sheet, std::size_t column) {
    const auto first_are = [&](auto&& test) { return All(sheet, column, kRowsForType, test); };
    if (first_are([](std::string_view) { return false; })) return "string";
    if (first_are(IsSwitch)) return "boolean";
    if (first_are([](std::string_view text) { return engine::ToNumber(text).has_value(); })) {
        const bool is_exact =
            All(sheet, column, sheet.Rows(), [](std::string_view text) { return !LosesDigits(text); });
        return is_exact ? "number" : "string";
    }
    return first_are(IsDate) ? "datetime" : "string";
}

// Where the file has a column of the table.
struct Source {
    int column = -1;  // -1: it lacks this one
    std::string type = {};
    bool unique = false;
    std::optional<bool> beginsWithDay = {};  // its dates, if they end with the year
    std::string made = {};                   // the latest cell, where it was converted
};

// Whether "2/3/2026" is in March, if another cell of the column tells.
std::optional<bool> BeginsWithDay(const Sheet& sheet, std::size_t column) {
    static const RE2 pattern(R"((\d{1,2})[-/](\d{1,2})[-/]\d{4})");
    constexpr int kMonths = 12;
    bool day_is_first = false;
    bool day_is_second = false;
    All(sheet, column, sheet.Rows(), [&](std::string_view text) {
        int first = 0;
        int second = 0;
        if (RE2::FullMatch(text, pattern, &first, &second)) {
            day_is_first |= first > kMonths;
            day_is_second |= second > kMonths;
        }
        return true;
    });
    return day_is_first == day_is_second ? std::nullopt : std::optional(day_is_first);
}

bool IsPlainDate(std::string_view text) { return text.size() == 10 && text[4] == '-' && text[7] == '-'; }

// "2026/3/2 9:05" becomes "2026-03-02 09:05", which the database can compare. What is no certain date stays as it is.
std::string PlainDate(std::string_view text, std::optional<bool> begins_with_day) {
    static const RE2 year_first(R"((\d{4})[-/](\d{1,2})[-/](\d{1,2})(?:\s+(\d{1,2})(:\d{2}(?::\d{2})?))?)");
    static const RE2 year_last(R"((\d{1,2})[-/](\d{1,2})[-/](\d{4}))");
    std::string year, month, day, hour, rest;
    if (begins_with_day && RE2::FullMatch(text, year_last, &day, &month, &year)) {
        if (!*begins_with_day) day.swap(month);
    } else if (!RE2::FullMatch(text, year_first, &year, &month, &day, &hour, &rest)) {
        return std::string(text);
    }
    std::string plain = fmt::format("{}-{:0>2}-{:0>2}", year, month, day);
    return rest.empty() ? plain : plain + fmt::format(" {:0>2}{}", hour, rest);
}

// What the table stores for a cell.
storage::Bound Converted(std::string_view text, Source& source) {
    const std::string_view word = base::Trim(text);
    // Two empty texts would be the same value twice.
    if (source.unique && word.empty()) return {};
    if (source.type == "datetime" && !IsPlainDate(text)) return source.made = PlainDate(word, source.beginsWithDay);
    if (source.type != "boolean") return text;
    if (base::SameIgnoringCase(word, "true") || base::SameIgnoringCase(word, "yes")) return "1";
    if (base::SameIgnoringCase(word, "false") || base::SameIgnoringCase(word, "no")) return "0";
    return text;
}

}  // namespace

void ImportDataTableRows(OpenDataTable& table, const Sheet& sheet, bool overwrite) {
    if (sheet.Rows() == 0) base::ThrowInvalid("empty file", base::OnPages("data_import.empty"));
    // Of two columns with one name, the first counts.
    const auto place_of = [&](std::string_view name) {
        for (std::size_t column = 0; column < sheet.Cells(0); ++column)
            if (base::SameIgnoringCase(base::Trim(sheet.Cell(0, column)), name)) return static_cast<int>(column);
        return -1;
    };

    bool has_columns = false;
    for (std::size_t column = 0; column < sheet.Cells(0); ++column) {
        const std::string name(base::Trim(sheet.Cell(0, column)));
        if (name.empty() || IsReservedColumn(name) || place_of(name) != static_cast<int>(column)) continue;
        has_columns = true;
        if (!table.FindColumn(name)) table.AddDataTableColumn({.name = name, .type = TypeOfColumn(sheet, column)});
    }
    if (!has_columns) base::ThrowInvalid("no valid columns found in file", base::OnPages("data_import.no_columns"));

    std::vector<Source> sources;
    for (const DataTableColumn& column : table.Columns()) {
        Source& source = sources.emplace_back(Source{place_of(column.name), column.type, column.unique});
        if (source.column >= 0 && source.type == "datetime") source.beginsWithDay = BeginsWithDay(sheet, source.column);
    }
    const auto is_filled = [&](std::size_t row) {
        return std::ranges::any_of(sources, [&](const Source& source) {
            return source.column >= 0 && !base::Trim(sheet.Cell(row, source.column)).empty();
        });
    };

    bool clears = overwrite;
    std::vector<storage::Bound> cells(sources.size());
    for (std::size_t row = 1; row < sheet.Rows(); ++row) {
        if (!is_filled(row)) continue;
        // A file without rows leaves the table as it is.
        if (std::exchange(clears, false)) table.ClearDataTableRows();
        for (std::size_t at = 0; at < sources.size(); ++at)
            if (Source& source = sources[at]; source.column >= 0)
                cells[at] = Converted(sheet.Cell(row, source.column), source);
        table.InsertRow(cells);
    }
}

}  // namespace workspace
