/*
 * Converts values on their way into the cells of data tables and back to what is shown. ToCell()
 * checks a value against its column's type and either returns what is to be bound or throws;
 * ShownCell() is lenient and leaves what it can't read as it is. Times take the longest path:
 * StoredTime() tries the strict form, then the looser ones, then a count since 1970, and all three
 * end in ShownTime(), which alone decides on the final spelling. The functions at the end deal
 * with the times of row changes and with comparing times.
 */
#include "workspace/data_tables/cells.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <limits>

#include "base/reason.h"
#include "base/text/characters.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "engine/date_time.h"
#include "engine/number.h"
#include "engine/parameters/path.h"

namespace workspace {
namespace {

// Also the index of the character between date and time, which several functions here overwrite.
constexpr std::size_t kDateLength = std::string_view("2026-03-02").size();
// Beyond it, a number of seconds would lie 30,000 years ahead: it counts milliseconds.
constexpr double kMaxSeconds = 1e12;
constexpr double kMaxMilliseconds = 253402300799999;  // the end of the year 9999

// A '0' in the pattern stands for any digit, other characters for themselves: "09:05" fits
// "00:00", "9:05" doesn't.
bool Fits(std::string_view text, std::string_view pattern) {
    if (text.size() != pattern.size()) return false;
    for (std::size_t at = 0; at < text.size(); ++at)
        if (pattern[at] == '0' ? text[at] < '0' || text[at] > '9' : text[at] != pattern[at]) return false;
    return true;
}

// Takes the front off the caller's view and returns it. A length beyond the end takes what is
// left.
std::string_view Cut(std::string_view& text, std::size_t length) {
    const std::string_view front = text.substr(0, length);
    text.remove_prefix(front.size());
    return front;
}

// "2026-03-02 09:05:07.120+01:00" and its shorter forms become "2026-03-02T09:05:07.12+01:00". Without an offset it is
// UTC. Empty when the text is no time.
std::string ShownTime(std::string_view text) {
    // The date is cut off unchecked; ParseDateTime() judges it below, together with the time of
    // day.
    std::string shown(Cut(text, kDateLength));
    if (text.empty()) text = " 00:00";
    if (const char separator = Cut(text, 1)[0]; separator != ' ' && separator != 'T') return {};
    const std::string_view minutes = Cut(text, 5);
    if (!Fits(minutes, "00:00")) return {};
    shown.append(" ").append(minutes);
    // Seconds are optional: "09:05" becomes "09:05:00". A broken rest such as ":7" stays in `text`
    // and is refused at the end, as it is no offset.
    if (Fits(text.substr(0, 3), ":00")) shown += Cut(text, 3);
    else shown += ":00";
    if (!engine::ParseDateTime(shown)) return {};  // such as "2026-02-30"
    shown[kDateLength] = 'T';
    if (text.starts_with('.')) {
        // Without a further character after the digits the search finds nothing, and the fraction
        // reaches to the end.
        const std::size_t end = std::min(text.find_first_not_of("0123456789", 1), text.size());
        // Trailing zeros go, and then a point left alone: ".120" becomes ".12", ".000" disappears.
        // So equal times don't differ in their zeros.
        std::string_view fraction = Cut(text, end);
        while (fraction.ends_with('0') || fraction == ".") fraction.remove_suffix(1);
        shown += fraction;
    }
    if (text.empty() || text == "Z" || text == "+00:00") return shown + 'Z';
    constexpr std::string_view kFurthestZone = "14:00";
    // Both sides have two digits in each place, so comparing them as text compares them as times:
    // "+14:00" passes, "+14:30" doesn't.
    const bool is_offset = (Fits(text, "+00:00") || Fits(text, "-00:00")) && text.substr(1) <= kFurthestZone;
    return is_offset ? shown.append(text) : std::string();
}

// "2026-03-02 09:05:07.120"
std::string UtcText(base::Time time) {
    // Rounds down, not towards zero, so that the clock is never negative: one millisecond before
    // 1970 is 23:59:59.999 on 1969-12-31.
    const auto days = std::chrono::floor<std::chrono::days>(time);
    const std::chrono::year_month_day date(days);
    const std::chrono::hh_mm_ss clock(time - days);
    return fmt::format("{:04}-{:02}-{:02} {:02}:{:02}:{:02}.{:03}", int(date.year()), unsigned(date.month()),
                       unsigned(date.day()), clock.hours().count(), clock.minutes().count(), clock.seconds().count(),
                       clock.subseconds().count());
}

// 1772409600 is taken as seconds and 1772409600000 as milliseconds; both give
// "2026-03-02T00:00:00Z". Seconds that lead to a year of five digits come out empty, because the
// date then no longer ends where ShownTime() expects its separator.
std::string ShownTime(double since_1970) {
    if (std::abs(since_1970) > kMaxMilliseconds) return {};
    const bool in_seconds = std::abs(since_1970) <= kMaxSeconds;
    return ShownTime(
        UtcText(base::Time(std::chrono::milliseconds(std::llround(in_seconds ? since_1970 * 1000 : since_1970)))));
}

// A time that spreadsheets, databases or people write: "2026/3/2 9:05", "2026年3月2日", "2026-03-02 09:05+01".
std::string PlainTime(std::string_view text) {
    static const RE2 kPattern(
        R"((\d{4})[-/年](\d{1,2})[-/月](\d{1,2})日?(?:(?:[Tt]|\s+)(\d{1,2}):(\d{2})(?::(\d{2}(?:\.\d+)?))?)"
        R"(\s*(?:[Zz]|UTC|([-+]\d{2}):?(\d{2})?)?)?)");
    std::string year, month, day, hour, minute, second, zone_hours, zone_minutes;
    if (!RE2::FullMatch(text, kPattern, &year, &month, &day, &hour, &minute, &second, &zone_hours, &zone_minutes))
        return {};
    std::string plain = fmt::format("{}-{:0>2}-{:0>2}", year, month, day);
    // A part that didn't match is an empty string, which the padding widens to "00": "9:05"
    // becomes " 09:05:00", and below, the offset "+01" becomes "+01:00".
    if (!hour.empty()) plain += fmt::format(" {:0>2}:{}:{:0>2}", hour, minute, second);
    if (!zone_hours.empty()) plain += fmt::format("{}:{:0>2}", zone_hours, zone_minutes);
    // The pattern only knows digits; whether the day exists and the offset is within range is
    // checked there.
    return ShownTime(plain);
}

// A smaller number is more likely a year, or a date without its dashes.
constexpr double kMinSeconds = 100'000'000;

// Empty when the text is no time.
std::string StoredTime(std::string_view text) {
    // The number comes last, so a text that can be read as a date is never taken for a count.
    std::string time = ShownTime(text);
    if (time.empty()) time = PlainTime(text);
    if (!time.empty()) return time;
    const auto since_1970 = engine::ToNumber(text);
    return since_1970 && std::abs(*since_1970) >= kMinSeconds ? ShownTime(*since_1970) : std::string();
}

// The pages show a switch in each of their languages.
std::optional<std::int64_t> ToSwitch(std::string_view text) {
    // The text is compared in lower case, so new words must be added in lower case, too.
    constexpr std::string_view kOn[] = {"1", "true", "yes", "t", "ja", "sim", "да", "是"};
    constexpr std::string_view kOff[] = {"0", "false", "no", "f", "nein", "não", "нет", "否"};
    const std::string word = base::LowerUnicode(text);
    if (std::ranges::find(kOn, word) != std::end(kOn)) return 1;
    if (std::ranges::find(kOff, word) != std::end(kOff)) return 0;
    return std::nullopt;
}

// Whether it is a whole number of which a double would lose digits, such as a long id.
bool LosesDigits(std::string_view digits, double number) {
    if (digits.starts_with('-') || digits.starts_with('+')) digits.remove_prefix(1);
    // Leading zeros don't count as digits. Of "000" nothing remains, which passes as short enough.
    digits.remove_prefix(std::min(digits.find_first_not_of('0'), digits.size()));
    // A double keeps every whole number of up to 15 digits.
    if (digits.size() <= std::numeric_limits<double>::digits10) return false;
    // With a point or an exponent it is no plain whole number, and rounding is accepted.
    if (digits.find_first_not_of("0123456789") != digits.npos) return false;
    // What the column shows may also be written back, though it stands for a number next to it.
    const double size = std::abs(number);
    // "9007199254740993" is refused: the nearest double prints as 9007199254740992.
    return fmt::format("{:.0f}", size) != digits && json::Text(size) != digits;
}

}  // namespace

storage::Bound ToCell(const DataTableColumn& column, std::string_view text, std::string& made) {
    const std::string_view word = base::Trim(text);
    const ColumnType type = column.Type();
    // A blank text becomes null, except in a text column that allows duplicates, where even its
    // spaces are kept. In a unique column, null lets several rows go without a value.
    if (word.empty() && (column.unique || type != ColumnType::String)) return {};
    // Always throws; the cases below rely on it when they dereference their optional right after.
    // The message shortens a long value, the reason carries it whole.
    const auto refuse = [&](std::string_view why, base::Reason reason) {
        constexpr std::size_t kMaxCharacters = 200;
        base::ThrowInvalid(
            fmt::format("column '{}': '{}' {}", column.name, base::FirstCharacters(word, kMaxCharacters), why),
            std::move(reason).With("column", column.name).With("value", word));
    };
    switch (type) {
        case ColumnType::String: break;
        case ColumnType::Number: {
            const auto number = engine::ToNumber(word);
            if (!number) refuse("is no number", base::Because("no_number").OnPages("data_tables.no_number"));
            if (LosesDigits(word, *number))
                refuse("has more digits than a number column keeps: use a text column",
                       base::Because("long_number").OnPages("data_tables.long_number"));
            return *number;
        }
        case ColumnType::Boolean: {
            const auto is_on = ToSwitch(word);
            if (!is_on)
                refuse("is neither true nor false", base::Because("no_boolean").OnPages("data_tables.no_switch"));
            return *is_on;
        }
        case ColumnType::Datetime: {
            std::string time = StoredTime(word);
            if (time.empty())
                refuse("isn't written like 2026-01-31 18:00:00",
                       base::Because("no_date").OnPages("data_tables.no_date"));
            made = std::move(time);  // only now: it may hold the text itself
            return std::string_view(made);
        }
    }
    // The text as it came, not the trimmed word: only the checks ignore the spaces around it.
    return text;
}

storage::Bound ToCell(const DataTableColumn& column, const json::Value& value, std::string& made) {
    if (value.is_null()) return {};
    if (value.is_string()) return ToCell(column, std::string_view(value.get_string()), made);
    if (value.is_structured())
        base::ThrowInternal(fmt::format("column '{}' takes no {}", column.name, value.is_array() ? "list" : "object"));
    // A boolean becomes a digit that number columns and switches both accept.
    made = value.is_bool() ? (value.get_bool() ? "1" : "0") : engine::TextOf(value);
    // Here `text` looks into `made` itself, so the other overload must have finished reading
    // before it overwrites `made`.
    return ToCell(column, std::string_view(made), made);
}

// SQLite has turned every text that is a number into one where the column's type asks for it, so the text alone tells
// how the cell is stored.
json::Value ShownCell(const storage::Rows& rows, int column, ColumnType type) {
    if (rows.IsNull(column)) return nullptr;
    std::string text = rows.Text(column);
    switch (type) {
        case ColumnType::String:
        case ColumnType::Boolean: break;
        case ColumnType::Number:
            // Printed from the stored double, so that equal numbers look alike; a text that is no
            // number is shown unchanged.
            if (engine::ToNumber(text)) text = json::Text(rows.Real(column));
            break;
        case ColumnType::Datetime:
            if (std::string time = StoredTime(text); !time.empty()) text = std::move(time);
            break;
    }
    return json::Value(text);
}

// "2026-03-02T09:05:00Z" is stored as "2026-03-02 09:05:00+00:00": a space in the middle, and UTC
// written as an offset like any other.
std::string RowTime(base::Time time) {
    std::string text = base::Rfc3339(time);
    text[kDateLength] = ' ';
    if (text.ends_with('Z')) text.replace(text.size() - 1, 1, "+00:00");
    return text;
}

// Puts back only the 'T'; the offset stays as stored. A text no longer than a date is returned
// unchanged.
std::string ShownRowTime(std::string stored) {
    if (stored.size() > kDateLength) stored[kDateLength] = 'T';
    return stored;
}

// Takes only the strict form. For anything else ShownTime() returns an empty text, so callers
// should pass what was stored or shown as a time.
base::Time TimeOfCell(std::string_view text) { return base::TimeFromRfc3339(ShownTime(text)); }

std::string UtcSeconds(std::string_view text) {
    // A trailing 'Z' means the text is in UTC already and only needs cutting; any other goes
    // through its offset first: "2026-03-02T09:05:00+01:00" becomes "2026-03-02 08:05:00".
    std::string utc = text.ends_with('Z') ? std::string(text) : UtcText(TimeOfCell(text));
    // Drops the fraction and the 'Z', so times within the same second compare as equal.
    utc.resize(std::string_view("2026-03-02 08:05:00").size());
    utc[kDateLength] = ' ';
    return utc;
}

}  // namespace workspace
