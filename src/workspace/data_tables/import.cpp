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
#include "workspace/data_tables/cells.h"
#include "workspace/data_tables/open_data_table.h"
#include "workspace/data_tables/row_batch.h"
#include "workspace/sheets/sheet.h"

namespace workspace {
namespace {

// A double keeps this many digits of any whole number.
constexpr std::size_t kExactDigits = 15;

// A file's rows below the names of its columns.
class FileRows {
public:
    explicit FileRows(const Sheet& sheet) : sheet_(sheet), heading_(HeadingRow(sheet)) {}

    std::size_t Columns() const { return columns_; }
    std::string_view Name(std::size_t column) const { return base::Trim(sheet_.Cell(heading_, column)); }
    std::size_t FirstRow() const { return heading_ + 1; }
    std::size_t EndRow() const { return sheet_.Rows(); }
    std::size_t Line(std::size_t row) const { return sheet_.Line(row); }
    std::string_view Cell(std::size_t row, std::size_t column) const { return sheet_.Cell(row, column); }

    // The filled lines above the heading.
    std::vector<std::int64_t> LinesAbove() const {
        std::vector<std::int64_t> lines;
        for (std::size_t row = 0; row < heading_; ++row)
            for (std::size_t column = 0; column < sheet_.Cells(row); ++column)
                if (!base::Trim(Cell(row, column)).empty()) {
                    lines.push_back(static_cast<std::int64_t>(Line(row)));
                    break;
                }
        return lines;
    }

    // The first column of this name, in whatever letter case.
    std::optional<std::size_t> Find(std::string_view name) const {
        for (std::size_t column = 0; column < columns_; ++column)
            if (base::SameIgnoringCase(Name(column), name)) return column;
        return std::nullopt;
    }

    // Visits the filled cells of a column, until one fails the test.
    template <class Test>
    bool All(std::size_t column, Test&& test) const {
        for (std::size_t row = FirstRow(); row < EndRow(); ++row) {
            const std::string_view text = base::Trim(Cell(row, column));
            if (!text.empty() && !test(text)) return false;
        }
        return true;
    }
    bool IsEmpty(std::size_t column) const {
        return All(column, [](std::string_view) { return false; });
    }

private:
    std::size_t LongestRow() const {
        std::size_t longest = 0;
        for (std::size_t row = heading_; row < sheet_.Rows(); ++row) longest = std::max(longest, sheet_.Cells(row));
        return longest;
    }

    const Sheet& sheet_;
    const std::size_t heading_;
    const std::size_t columns_ = LongestRow();
};

bool IsSwitch(std::string_view text) {
    constexpr std::string_view kWords[] = {"true", "false", "1", "0", "yes", "no"};
    return std::ranges::any_of(kWords, [&](std::string_view word) { return base::SameIgnoringCase(text, word); });
}

// As postal codes and phone numbers often do.
bool BeginsWithZero(std::string_view text) {
    return text.size() > 1 && text[0] == '0' && text.find_first_not_of("0123456789") == text.npos;
}

// Postal codes, phone numbers and long ids look like numbers, and would lose digits as such.
bool IsPlainNumber(std::string_view text) {
    if (!engine::ToNumber(text) || text.starts_with('+')) return false;
    if (text.starts_with('-')) text.remove_prefix(1);
    if (text.find_first_not_of("0123456789") != text.npos) return true;
    return text.size() <= kExactDigits && !BeginsWithZero(text);
}

bool IsDate(std::string_view text) {
    static const RE2 pattern(R"(\d{4}[-/]\d{1,2}[-/]\d{1,2}(\s+\d{1,2}:\d{2}(:\d{2})?)?|\d{1,2}[-/]\d{1,2}[-/]\d{4})");
    return RE2::FullMatch(text, pattern);
}

// Whether "2/3/2026" is in March, if another cell of the column tells.
std::optional<bool> BeginsWithDay(const FileRows& file, std::size_t column) {
    static const RE2 pattern(R"((\d{1,2})[-/](\d{1,2})[-/]\d{4})");
    constexpr int kMonths = 12;
    bool day_is_first = false;
    bool day_is_second = false;
    file.All(column, [&](std::string_view text) {
        const bool begins_with_year = text.size() == 10 && text[4] == '-';  // as most do, which saves the match
        int first = 0;
        int second = 0;
        if (!begins_with_year && RE2::FullMatch(text, pattern, &first, &second)) {
            day_is_first |= first > kMonths;
            day_is_second |= second > kMonths;
        }
        return true;
    });
    return day_is_first == day_is_second ? std::nullopt : std::optional(day_is_first);
}

// Where the cells of a column come from.
class Source {
public:
    Source(const FileRows& file, std::optional<std::size_t> place, DataTableColumn column)
        : file_(file), place_(place), column_(std::move(column)) {
        if (place_ && column_.type == "datetime") begins_with_day_ = BeginsWithDay(file_, *place_);
    }

    std::string_view Text(std::size_t row) const { return place_ ? file_.Cell(row, *place_) : std::string_view(); }
    // What the table stores, until the next call. Throws Failure for what the column can't take.
    storage::Bound Cell(std::size_t row) {
        if (!place_) return {};
        loses_zeros_ = loses_zeros_ || (column_.type == "number" && BeginsWithZero(base::Trim(Text(row))));
        return ToCell(column_, Plain(Text(row)), made_);
    }

    const std::string& Name() const { return column_.name; }
    bool LosesZeros() const { return loses_zeros_; }

private:
    // With the year in front. Where the column doesn't tell the day from the month, such a date stays as it is.
    std::string_view Plain(std::string_view text) {
        static const RE2 year_last(R"(\s*(\d{1,2})[-/](\d{1,2})[-/](\d{4})\s*)");
        std::string day, month, year;
        if (!begins_with_day_ || !RE2::FullMatch(text, year_last, &day, &month, &year)) return text;
        if (!*begins_with_day_) day.swap(month);
        return made_ = fmt::format("{}-{:0>2}-{:0>2}", year, month, day);
    }

    const FileRows& file_;
    std::optional<std::size_t> place_;  // nothing: the file has no such column
    DataTableColumn column_;
    std::optional<bool> begins_with_day_;  // of dates that end with the year
    std::string made_;
    bool loses_zeros_ = false;
};

bool AreDates(const FileRows& file, std::size_t column) {
    if (!file.All(column, IsDate)) return false;
    Source source(file, column, {.name = "", .type = "datetime"});
    try {
        for (std::size_t row = file.FirstRow(); row < file.EndRow(); ++row) source.Cell(row);
        return true;
    } catch (const base::Failure&) {
        return false;
    }
}

std::string TypeOfColumn(const FileRows& file, std::size_t column) {
    if (file.IsEmpty(column)) return "string";
    if (file.All(column, IsSwitch)) return "boolean";
    if (file.All(column, IsPlainNumber)) return "number";
    return AreDates(file, column) ? "datetime" : "string";
}

// Adds the columns that the table lacks, and returns those of the file that it doesn't take.
std::vector<LeftOutColumn> TakeColumns(OpenDataTable& table, const FileRows& file) {
    std::vector<LeftOutColumn> left_out;
    std::vector<DataTableColumn> lacking;
    bool has_columns = false;
    for (std::size_t column = 0; column < file.Columns(); ++column) {
        const std::string name(file.Name(column));
        std::string_view reason;
        if (name.empty()) reason = "unnamed";
        else if (IsReservedColumn(name)) reason = "reserved";
        else if (file.Find(name) != column) reason = "repeated";
        if (reason.empty()) {
            has_columns = true;
            if (!table.FindColumn(name)) lacking.push_back({.name = name, .type = TypeOfColumn(file, column)});
        } else if (!file.IsEmpty(column)) {
            left_out.push_back({name, static_cast<std::int64_t>(column) + 1, std::string(reason)});
        }
    }
    if (!has_columns) base::ThrowInvalid("no valid columns found in file", base::OnPages("data_import.no_columns"));
    if (!lacking.empty()) table.AddDataTableColumns(lacking);
    return left_out;
}

// Says in which line of the file a cell was refused.
[[noreturn]] void RefuseLine(std::size_t line, std::string_view text, const base::Failure& failure) {
    const base::Reason& why = failure.Why();
    base::Reason reason = why.page == "data_tables.taken"         ? base::OnPages("data_import.taken")
                          : why.page == "data_tables.long_number" ? base::OnPages("data_import.long_number")
                                                                  : base::OnPages("data_import.misfit");
    base::ThrowInternal(fmt::format("line {}: {}", line, failure.what()), std::move(reason)
                                                                              .With("line", std::to_string(line))
                                                                              .With("column", why.values.at("column"))
                                                                              .With("value", text));
}

}  // namespace

LeftOut ImportDataTableRows(OpenDataTable& table, const Sheet& sheet, bool overwrite) {
    if (sheet.Rows() == 0) base::ThrowInvalid("empty file", base::OnPages("data_import.empty"));
    table.TakeTurn();
    const FileRows file(sheet);
    LeftOut left_out{.columns = TakeColumns(table, file), .lines = file.LinesAbove(), .sheets = sheet.others};

    std::vector<Source> sources;
    for (const DataTableColumn& column : table.Columns()) sources.emplace_back(file, file.Find(column.name), column);
    const auto is_filled = [&](std::size_t row) {
        return std::ranges::any_of(sources,
                                   [&](const Source& source) { return !base::Trim(source.Text(row)).empty(); });
    };

    const auto name_line = [&](std::size_t row, const auto& work) {
        try {
            work();
        } catch (const base::Failure& failure) {
            const auto column = failure.Why().values.find("column");
            if (column == failure.Why().values.end()) throw;
            const auto place = file.Find(column->second);
            RefuseLine(file.Line(row), place ? file.Cell(row, *place) : std::string_view(), failure);
        }
    };

    RowBatch batch(sources.size());
    std::vector<std::size_t> batched;  // their rows in the file
    const auto insert = [&] {
        if (batched.empty()) return;
        try {
            table.InsertRows(batch);
        } catch (const base::Failure&) {
            // Which of them was it?
            for (std::size_t at = 0; at < batched.size(); ++at)
                name_line(batched[at], [&] { table.InsertRow(batch.Row(at)); });
        }
        batch.Clear();
        batched.clear();
    };

    bool clears = overwrite;
    std::vector<storage::Bound> cells(sources.size());
    for (std::size_t row = file.FirstRow(); row < file.EndRow(); ++row) {
        if (!is_filled(row)) continue;
        // A file without rows leaves the table as it is.
        if (std::exchange(clears, false)) table.ClearDataTableRows();
        name_line(row, [&] {
            for (std::size_t at = 0; at < sources.size(); ++at) cells[at] = sources[at].Cell(row);
        });
        batch.Add(cells);
        batched.push_back(row);
        if (batch.IsFull()) insert();
    }
    insert();
    for (const Source& source : sources)
        if (source.LosesZeros()) left_out.zeros.push_back(source.Name());
    return left_out;
}

}  // namespace workspace
