/*
 * Converts moments to and from two text forms, the stored one in local time and the one of JSON
 * with an offset. ReadDateAndTime reads what both have in common, as if it were UTC. TimeFromText
 * then takes off the local offset with FromLocal, and TimeFromRfc3339 the one that is written.
 * Readers return Time{} for what they can't read, and writers have a text of their own for it.
 */
#include "base/time.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <ctime>

namespace base {
namespace {

using std::chrono::milliseconds;
using std::chrono::seconds;

std::tm Local(std::time_t moment) {
    std::tm parts{};
    // POSIX doesn't require localtime_r to look at TZ again, so a changed zone is sure to count
    // only after tzset.
    localtime_r(&moment, &parts);
    return parts;
}

// Converts a local time, given as if it were UTC in `shown`, to a real moment. std::mktime can do this as well, but
// each call of it checks the time zone file, and lists convert thousands of times.
std::time_t FromLocal(std::time_t shown) {
    // The first offset may come from the wrong side of a clock change, so it's looked up again. In
    // Berlin, 01:59:59 on 2026-03-29 taken as UTC lies after the change and gives +2. That leads
    // to 23:59:59 UTC, where +1 holds, and so to 00:59:59 UTC.
    const std::time_t nearly = shown - Local(shown).tm_gmtoff;
    return shown - Local(nearly).tm_gmtoff;
}

// Reads `count` digits and moves past them; false when they aren't all digits.
bool Digits(std::string_view& text, int count, int& value) {
    if (text.size() < static_cast<std::size_t>(count)) return false;
    const char* end = text.data() + count;
    const auto read = std::from_chars(text.data(), end, value);
    // std::from_chars stops at the first other character without an error: "5:" gives 5. Only the
    // comparison with the end finds this.
    if (read.ec != std::errc() || read.ptr != end || value < 0) return false;
    text.remove_prefix(count);
    return true;
}

// Leaves the text as it is when the character isn't there, so callers can also try optional ones
// with it, such as '.', 'Z' and '-'.
bool Skip(std::string_view& text, char expected) {
    if (text.empty() || text.front() != expected) return false;
    text.remove_prefix(1);
    return true;
}

// "2026-03-02 09:05:07" with the given separator, and a fraction if there is one. `shown` is what it means in UTC.
bool ReadDateAndTime(std::string_view& text, char separator, std::time_t& shown, int& millisecond) {
    int year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0;
    if (!Digits(text, 4, year) || !Skip(text, '-') || !Digits(text, 2, month) || !Skip(text, '-') ||
        !Digits(text, 2, day) || !Skip(text, separator) || !Digits(text, 2, hour) || !Skip(text, ':') ||
        !Digits(text, 2, minute) || !Skip(text, ':') || !Digits(text, 2, second))
        return false;
    const std::chrono::year_month_day date{std::chrono::year(year), std::chrono::month(month), std::chrono::day(day)};
    // A leap second, 60, is allowed and counts as the first second of the next minute.
    if (!date.ok() || hour > 23 || minute > 59 || second > 60) return false;
    const auto days = std::chrono::sys_days(date).time_since_epoch();
    shown = seconds(days).count() + hour * 3600 + minute * 60 + second;
    if (Skip(text, '.')) {
        // ".5" gives 500 and ".1239" gives 123: after three digits the scale is 0, so further ones
        // are read but add nothing. The sum needs a `millisecond` that starts at 0.
        int scale = 100;
        while (!text.empty() && text.front() >= '0' && text.front() <= '9') {
            millisecond += (text.front() - '0') * scale;
            scale /= 10;
            text.remove_prefix(1);
        }
    }
    return true;
}

}  // namespace

Time Now() { return std::chrono::time_point_cast<milliseconds>(std::chrono::system_clock::now()); }

std::string TimeText(Time time) {
    if (time == Time{}) return {};
    // Rounds down also before 1970, so that the milliseconds left over are never negative: -1 ms
    // is second -1 and 999 ms. A negative rest would give characters that aren't digits.
    const auto whole = std::chrono::floor<seconds>(time);
    const std::tm parts = Local(whole.time_since_epoch().count());
    // Formatted by hand for speed: every step of every run writes several times.
    std::string text = "0000-00-00 00:00:00.000";
    // Fills a field from its last digit to its first, so small values keep the zeros in front.
    const auto write = [&](std::size_t begin, std::size_t end, std::int64_t value) {
        for (; end > begin; value /= 10) text[--end] = static_cast<char>('0' + value % 10);
    };
    write(0, 4, parts.tm_year + 1900);
    write(5, 7, parts.tm_mon + 1);
    write(8, 10, parts.tm_mday);
    write(11, 13, parts.tm_hour);
    write(14, 16, parts.tm_min);
    write(17, 19, parts.tm_sec);
    write(20, 23, (time - whole).count());
    return text;
}

std::string SecondsText(Time time) { return TimeText(time).substr(0, 19); }

Time TimeFromText(std::string_view text) {
    std::time_t shown = 0;
    int millisecond = 0;
    if (!ReadDateAndTime(text, ' ', shown, millisecond) || !text.empty()) return {};
    return Time(seconds(FromLocal(shown)) + milliseconds(millisecond));
}

// Which of the two moments FromLocal finds depends on the zone, so this works out the other one,
// its twin, and lets `since` decide.
Time RepeatedSince(Time time, Time since) {
    if (time == Time{}) return time;
    constexpr std::chrono::hours kAround{3};
    const auto offset = [](Time moment) {
        return seconds(Local(std::chrono::floor<seconds>(moment).time_since_epoch().count()).tm_gmtoff);
    };
    const seconds own = offset(time);
    for (const seconds other : {offset(time - kAround), offset(time + kAround)}) {
        // The twin shows the same clock time with the offset from the other side of a change. It
        // counts only if that offset really holds there. For 03:10+01:00 in Berlin's autumn it
        // would be 01:10 UTC, where +2 is over, so there is none.
        const Time twin = time + own - other;
        if (other != own && offset(twin) == other)
            return std::min(time, twin) >= since ? std::min(time, twin) : std::max(time, twin);
    }
    return time;
}

std::string Rfc3339(Time time) {
    if (time == Time{}) return "0001-01-01T00:00:00Z";
    std::string text = TimeText(time);
    text[10] = 'T';
    const long offset = Local(std::chrono::floor<seconds>(time).time_since_epoch().count()).tm_gmtoff / 60;
    if (offset == 0) return text + "Z";
    // The sign is written apart, as -270 minutes would otherwise give -4 and -30 instead of
    // "-04:30".
    return text + fmt::format("{}{:02}:{:02}", offset < 0 ? '-' : '+', std::abs(offset) / 60, std::abs(offset) % 60);
}

Time TimeFromRfc3339(std::string_view text) {
    std::time_t shown = 0;
    int millisecond = 0;
    // The text for never set is also a valid date in year 1, so it's compared before reading.
    if (text == "0001-01-01T00:00:00Z" || !ReadDateAndTime(text, 'T', shown, millisecond)) return {};
    int offset = 0;
    if (!Skip(text, 'Z')) {
        const bool west = Skip(text, '-');
        int hours = 0;
        int minutes = 0;
        if ((!west && !Skip(text, '+')) || !Digits(text, 2, hours) || !Skip(text, ':') || !Digits(text, 2, minutes))
            return {};
        // "-04:30" gives -16200 seconds. Subtracting it below moves 03:35:07 on to 08:05:07 UTC.
        offset = (hours * 60 + minutes) * (west ? -60 : 60);
    }
    if (!text.empty()) return {};
    return Time(seconds(shown - offset) + milliseconds(millisecond));
}

}  // namespace base
