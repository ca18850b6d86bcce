/*
 * Tells from a workbook's number format what kind of value a cell shows, and writes the number
 * that way. Both KindOfFormat functions give a NumberKind, one from a format's number and one from
 * its code, and ShownNumber takes it along with the number and the year from which the workbook
 * counts. MinDigitsOf reads the code on its own, for numbers with leading zeros.
 */
#include "workspace/sheets/number_format.h"

#include <fmt/format.h>

#include <chrono>
#include <cmath>

#include "base/json/json.h"
#include "base/text/values.h"

namespace workspace {
namespace {

constexpr std::int64_t kSecondsOfDay = 24 * 60 * 60;
constexpr double kDaysUntilYear10000 = 2'958'466;

// `days` counts from 1970-01-01, as sys_days does, not from the workbook's first day.
std::string ShownDate(std::int64_t days) {
    const std::chrono::year_month_day date{std::chrono::sys_days(std::chrono::days(days))};
    return fmt::format("{:04}-{:02}-{:02}", int(date.year()), unsigned(date.month()), unsigned(date.day()));
}

// Whether it begins with "[h]", "[mm]" and the like; "[Magenta]" and "[$-409]" say nothing about the value.
bool CountsBeyondDay(std::string_view code) {
    // `code` begins with the bracket. If that is never closed, the rest of the code is the word.
    const std::string word = base::Lower(code.substr(1, std::min(code.find(']'), code.size()) - 1));
    return word.find_first_of("hms") == 0 && word.find_first_not_of(word[0]) == word.npos;
}

}  // namespace

NumberKind KindOfFormat(std::int64_t id) {
    const auto is_within = [id](int first, int last) { return id >= first && id <= last; };
    constexpr std::int64_t kHoursBeyondDay = 46;
    // Has to come before the times, whose range from 45 to 47 includes it.
    if (id == kHoursBeyondDay) return NumberKind::Duration;
    if (is_within(9, 10)) return NumberKind::Percentage;
    if (is_within(18, 21) || is_within(45, 47)) return NumberKind::Time;
    // Those from 27 on are the dates of East Asian languages.
    if (is_within(14, 17) || id == 22 || is_within(27, 36) || is_within(50, 58)) return NumberKind::Date;
    return NumberKind::Plain;
}

// A day or a year settles it at once, while an hour only suggests a time, since a date may follow.
// An "m" means months unless an hour came before: "mmm" is a date, "h:mm" stays a time, and in
// "mm:ss" the seconds turn the date into a time.
NumberKind KindOfFormat(std::string_view code) {
    NumberKind kind = NumberKind::Plain;
    for (std::size_t at = 0; at < code.size(); ++at) {
        const char character = base::Lower(code.substr(at, 1))[0];
        if (character == ';') break;  // the rest is for negative numbers
        // Quoted text is skipped, so the letters of "days" make no date. Without a closing quote
        // the loop ends here.
        if (character == '"') at = std::min(code.find('"', at + 1), code.size());
        else if (character == '\\' || character == '_' || character == '*') ++at;
        else if (character == '[' && CountsBeyondDay(code.substr(at))) return NumberKind::Duration;
        else if (character == '[') at = std::min(code.find(']', at), code.size());
        else if (character == 'd' || character == 'y') return NumberKind::Date;
        else if (character == 'h' || character == 's') kind = NumberKind::Time;
        else if (character == 'm' && kind == NumberKind::Plain) kind = NumberKind::Date;
        else if (character == '%' && kind == NumberKind::Plain) kind = NumberKind::Percentage;
    }
    return kind;
}

std::size_t MinDigitsOf(std::string_view code) {
    // A language may stand in front of it.
    if (code.starts_with("[$")) code.remove_prefix(std::min(code.find(']'), code.size() - 1) + 1);
    constexpr std::size_t kMaxDigits = 15;  // of any number in a workbook
    // "00000" gives 5 and "0.00" gives 0, as does a code of which nothing is left.
    return code.find_first_not_of('0') == code.npos ? std::min(code.size(), kMaxDigits) : 0;
}

std::string ShownNumber(double number, NumberKind kind, bool counts_from_1904) {
    // Workbooks hold 0.1 as 0.10000000000000001, but show 15 digits at most.
    if (kind == NumberKind::Plain || kind == NumberKind::Percentage || !(number >= 0 && number < kDaysUntilYear10000))
        return std::isfinite(number) ? json::Text(std::stod(fmt::format("{:.15g}", number))) : std::string();
    // The whole number is rounded before it is split, so that a carry reaches the minutes, hours
    // and days. 46083.378472222219 ends just below 32,700 seconds, which would be 09:04:59 if cut
    // off, but is 09:05:00.
    const std::int64_t seconds = std::llround(number * kSecondsOfDay);
    const std::int64_t hours = kind == NumberKind::Duration ? seconds / 3600 : seconds / 3600 % 24;
    const std::string clock = fmt::format("{:02}:{:02}:{:02}", hours, seconds / 60 % 60, seconds % 60);
    if (kind == NumberKind::Duration) return clock;
    const std::int64_t days = seconds / kSecondsOfDay;
    if (kind == NumberKind::Time && days == 0) return clock;
    // The days before March 1900 are one off, because the first spreadsheets took that year for a leap year.
    constexpr std::int64_t kFirstOfMarch1900 = 61;
    // Day 1 is 1899-12-31 plus 1, thus 1900-01-01, and day 61 is 1899-12-30 plus 61, thus
    // 1900-03-01.
    const std::chrono::sys_days zero = counts_from_1904
                                           ? std::chrono::year(1904) / 1 / 1
                                           : std::chrono::year(1899) / 12 / (days < kFirstOfMarch1900 ? 31 : 30);
    const std::string date = ShownDate(zero.time_since_epoch().count() + days);
    return seconds % kSecondsOfDay == 0 ? date : date + ' ' + clock;
}

}  // namespace workspace
