/*
 * Works out which type fits a column of a file, and turns its cells into what a table stores.
 * TypeOfColumn tries switches, numbers and dates in that order; for the latter two it may build a
 * trial FileColumn and read the cells through it. A FileColumn gathers evidence from its cells
 * when constructed, Follow then settles in which way they are written, and Cell converts them.
 * Follow has to come before Cell, or a column whose own cells don't tell is converted from its raw
 * text.
 */
#include "workspace/data_tables/file_column.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <utility>

#include "base/reason.h"
#include "base/text/values.h"
#include "engine/number.h"
#include "workspace/data_tables/cells.h"

namespace workspace {
namespace {

// A double keeps this many digits of any whole number.
constexpr std::size_t kExactDigits = 15;

bool IsSwitch(std::string_view text) {
    constexpr std::string_view kWords[] = {"true", "false", "1", "0", "yes", "no"};
    return std::ranges::any_of(kWords, [&](std::string_view word) { return base::SameIgnoringCase(text, word); });
}

// As postal codes and phone numbers often do.
bool BeginsWithZero(std::string_view text) {
    return text.size() > 1 && text[0] == '0' && text.find_first_not_of("0123456789") == text.npos;
}

// Programs put a sign or a point into a number with an exponent.
bool IsCodeWithE(std::string_view text) {
    static const RE2 pattern(R"(\d+[Ee]\d+)");
    return text.find_first_of("Ee") != text.npos && RE2::FullMatch(text, pattern);
}

// Postal codes, phone numbers, long ids and "1E5" look like numbers, and would lose digits as such.
bool IsPlainNumber(std::string_view text) {
    if (!engine::ToNumber(text) || text.starts_with('+') || IsCodeWithE(text)) return false;
    if (text.starts_with('-')) text.remove_prefix(1);
    // The limit on digits holds for whole numbers alone: "1234567890123456" has 16 and is refused,
    // while "0.5" returns here. A minus has been dropped by now, so "-007" fails like "007".
    if (text.find_first_not_of("0123456789") != text.npos) return true;
    return text.size() <= kExactDigits && !BeginsWithZero(text);
}

bool IsDate(std::string_view text) {
    // Checks the form and no ranges, so "2024-13-45" matches; AreDates therefore reads each cell
    // through Cell as well.
    static const RE2 pattern(R"(\d{4}[-/]\d{1,2}[-/]\d{1,2}(\s+\d{1,2}:\d{2}(:\d{2})?)?|\d{1,2}[-/]\d{1,2}[-/]\d{4})");
    return RE2::FullMatch(text, pattern);
}

// Groups of three digits that aren't thousands.
bool IsPhoneOrAddress(std::string_view text) {
    static const RE2 pattern(R"(\d{3}( \d{3}){2}|\d{1,3}(\.[12]\d\d){3})");
    return RE2::FullMatch(text, pattern);
}

// "CAD-1001" is the name of a thing rather than a debt in dollars.
bool IsArticle(std::string_view text) {
    static const RE2 pattern(R"([A-Z]{3}-\d+)");
    return RE2::FullMatch(text, pattern);
}

// So may be "CHF1" and "COP 26", unless the column is known to hold numbers.
bool MayBeName(std::string_view text) {
    static const RE2 pattern(R"([A-Z]{3}[- ]?\d+)");
    return RE2::FullMatch(text, pattern);
}

// Whether all filled cells are amounts in the same currency. Numbers have no place for several.
bool HasOneCurrency(const FileRows& file, std::size_t column) {
    // The first amount that names a currency sets it for the rest. It stays empty when no cell is
    // filled, for which All is true as well, so the result needs a test for that.
    std::string common;
    const auto is_same = [&](std::string_view text) {
        const std::optional<Amount> amount = ReadAmount(text);
        if (amount && common.empty()) common = amount->currency;
        return amount && amount->currency == common;
    };
    return file.All(column, is_same) && !common.empty() && !file.All(column, IsArticle);
}

bool AreNumbers(const FileRows& file, std::size_t column, const Notation& notation) {
    if (notation.decimal.empty()) return file.All(column, IsPlainNumber);
    const auto begins_so = [](std::string_view text) { return text.find_first_of("0123456789+-.,") == 0; };
    const bool are_amounts = HasOneCurrency(file, column) && !file.All(column, MayBeName);
    // A column of cells like "CHF1" isn't taken for amounts, and then fails here because they
    // begin with a letter.
    if (!are_amounts && (!file.All(column, begins_so) || file.All(column, IsPhoneOrAddress))) return false;
    FileColumn numbers(file, column, {.name = "", .type = NameOf(ColumnType::Number)}, notation);
    numbers.Follow({});
    if (numbers.Found().of_first && numbers.Found().of_second) return false;
    // Plain falls back to the raw text, so a cell that neither way can read is tested as it
    // stands.
    for (std::size_t row = file.FirstRow(); row < file.EndRow(); ++row)
        if (const std::string text(base::Trim(numbers.Plain(row))); !text.empty() && !IsPlainNumber(text)) return false;
    return true;
}

bool AreDates(const FileRows& file, std::size_t column, const Notation& notation) {
    const auto is_date = [&](std::string_view text) {
        if (notation.dates.empty()) return IsDate(text);
        // A number would count seconds.
        return text.find_first_of("0123456789") == 0 && !engine::ToNumber(text);
    };
    if (!file.All(column, is_date)) return false;
    FileColumn dates(file, column, {.name = "", .type = NameOf(ColumnType::Datetime)}, notation);
    dates.Follow({});
    if (dates.Found().of_first && dates.Found().of_second) return false;
    try {
        for (std::size_t row = file.FirstRow(); row < file.EndRow(); ++row) dates.Cell(row);
        return true;
    } catch (const base::Failure&) {
        return false;
    }
}

}  // namespace

FileColumn::FileColumn(const FileRows& file, std::optional<std::size_t> place, DataTableColumn column,
                       const Notation& notation)
    : file_(file), place_(place), column_(std::move(column)) {
    const auto* const convention = std::ranges::find(kConventions, column_.Type(), &Convention::type);
    if (!place_ || convention == std::end(kConventions)) return;
    // chosen_ and has_currency_ must be set before the loop, since Plain reads both.
    chosen_ = convention->WayIn(notation);
    has_currency_ = chosen_ && column_.Type() == ColumnType::Number && HasOneCurrency(file_, *place_);
    for (std::size_t row = file_.FirstRow(); row < file_.EndRow(); ++row) {
        const std::string first = Plain(row, true);
        const std::string second = Plain(row, false);
        // Equal readings tell nothing. A cell that only one way can read is evidence for that way;
        // of those that both read differently, the first is remembered as unclear.
        if (first == second) continue;
        if (second.empty()) evidence_.of_first = true;
        else if (first.empty()) evidence_.of_second = true;
        else if (!unclear_row_) unclear_row_ = row;
    }
    way_ = evidence_.Way();
}

// The first way is believed as soon as the others show it. The second isn't where the notation has
// chosen the first and the unclear cell has a point: with "12.500" here and "2.5" elsewhere, the
// column stays with the notation, and AskForNotation asks about it.
bool FileColumn::IsToldBy(const Evidence& others) const {
    // Versions and days have points, too: beside "2.5", whoever writes commas may still mean thousands by "12.500".
    const bool may_be_thousands = column_.Type() == ColumnType::Number && chosen_ == true && unclear_row_ &&
                                  Text(*unclear_row_).find('.') != std::string_view::npos;
    return others.Way() && (*others.Way() || !may_be_thousands);
}

// The column's own evidence wins over that of the others, and theirs over the notation. Without a
// choice by the notation, way_ is left as it is.
void FileColumn::Follow(const Evidence& others) {
    if (chosen_ && !way_) way_ = IsToldBy(others) ? others.Way() : chosen_;
}

std::string FileColumn::Plain(std::size_t row, bool way) const {
    const std::string_view text = base::Trim(Text(row));
    // The test for an empty text comes first because Text gives "" when the column isn't in the
    // file, and place_ holds nothing then.
    if (text.empty() || file_.IsValue(row, *place_)) return {};
    if (has_currency_) return PlainNumber(ReadAmount(text)->number, way);
    switch (column_.Type()) {
        case ColumnType::Number: return chosen_ ? PlainNumber(text, way) : std::string();
        case ColumnType::Datetime:
            return chosen_ || text.find_first_of(".:") == text.npos ? PlainDate(text, way) : std::string();
        case ColumnType::String:
        case ColumnType::Boolean: break;
    }
    return {};
}

std::string FileColumn::Plain(std::size_t row) const {
    std::string plain = way_ ? Plain(row, *way_) : std::string();
    if (way_ && plain.empty()) plain = Plain(row, !*way_);
    return plain.empty() ? std::string(Text(row)) : plain;
}

storage::Bound FileColumn::Cell(std::size_t row) {
    if (!place_) return {};
    // Looks at the raw text, because the plain one may have lost the zeros already. Once set, it
    // stays set.
    loses_zeros_ = loses_zeros_ || (column_.Type() == ColumnType::Number && BeginsWithZero(base::Trim(Text(row))));
    if (!way_) return ToCell(column_, Text(row), made_);
    made_ = Plain(row);
    return ToCell(column_, std::string_view(made_), made_);
}

ColumnType TypeOfColumn(const FileRows& file, std::size_t column, const Notation& notation) {
    // All is true for a column without filled cells, which would otherwise come out as numbers or
    // dates.
    if (file.IsEmpty(column)) return ColumnType::String;
    // "NO" alone may be Norway.
    if (file.All(column, IsSwitch) && !file.All(column, [](std::string_view text) { return text == "NO"; }))
        return ColumnType::Boolean;
    if (AreNumbers(file, column, notation)) return ColumnType::Number;
    return AreDates(file, column, notation) ? ColumnType::Datetime : ColumnType::String;
}

}  // namespace workspace
