/*
 * Turns moments and uids into ISO weeks, kept as one number such as 202501.
 */
#include "runs/records/week.h"

#include <charconv>
#include <ctime>

#include "base/uid.h"

namespace runs {

Week Week::Of(base::Time moment, int weeks_later) {
    const std::time_t seconds = std::chrono::system_clock::to_time_t(moment);
    std::tm parts{};
    localtime_r(&seconds, &parts);
    // By the calendar: a week in which the clocks are changed doesn't have 168 hours.
    parts.tm_mday += 7 * weeks_later;
    // Called for its side effect: it brings the day into range and recomputes the weekday and day
    // of the year, which strftime needs. January 4 less 7 is day -3, which becomes December 28.
    if (weeks_later != 0) timegm(&parts);
    char text[16];
    const std::size_t length = std::strftime(text, sizeof text, "%G%V", &parts);
    return Parse({text, length}).value();
}

Week Week::OfRun(std::string_view execution_uid) { return Of(base::SnowflakeUidToTime(execution_uid)); }

std::optional<Week> Week::Parse(std::string_view text) {
    int number = 0;
    const char* end = text.data() + text.size();
    // The lower bound refuses "-20250" and "000000", which are six characters long and parse as
    // numbers; 0 would mean the base tables.
    if (text.size() != kLength || std::from_chars(text.data(), end, number).ptr != end || number < 100'000)
        return std::nullopt;
    return Week(number);
}

}  // namespace runs
