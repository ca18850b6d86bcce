/*
 * Brings the dates of feeds into one form. Read takes the text apart with one of two patterns,
 * ZoneText settles the offset, and FeedDate checks the ranges and puts the parts together. The
 * time isn't converted to another zone.
 */
#include "triggers/feeds/feed_date.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <optional>

#include "base/text/values.h"

namespace triggers {
namespace {

struct Parts {
    int year = 0;
    int month = 0;
    int day = 0;
    int hour = 0;
    int minute = 0;
    int second = 0;
    std::string zone;  // "+01:00", "-0500", "EST" or ""
};

// Expects three letters, as the pattern in Read delivers. "Mar" is found at 6, which gives 6 / 3 +
// 1 = 3; a match across two names, such as "anf" at 1, gives 0, and FeedDate then refuses the
// date.
int MonthOf(std::string_view name) {
    constexpr std::string_view kNames = "janfebmaraprmayjunjulaugsepoctnovdec";
    const auto at = kNames.find(base::Lower(name));
    return at == kNames.npos || at % 3 != 0 ? 0 : static_cast<int>(at / 3) + 1;
}

// 0 when the text has left it out.
int Number(const std::string& digits) {
    int number = 0;
    std::from_chars(digits.data(), digits.data() + digits.size(), number);
    return number;
}

// Two digits are of this century until 2049.
int FullYear(int year) { return year < 50 ? year + 2000 : year < 100 ? year + 1900 : year; }

std::optional<Parts> Read(std::string_view text) {
    static const RE2 kIso(
        R"((\d{4})-(\d{1,2})-(\d{1,2})(?:[Tt ]+(\d{1,2}):(\d{2})(?::(\d{2})(?:[.,]\d+)?)?)?\s*([+-]\d{2}:?\d{2}|[A-Za-z]*))");
    static const RE2 kMail(
        R"((?:[^\d,]*,)?\s*(\d{1,2})[ -]+([A-Za-z]{3})[a-z.]*[ -]+(\d{2,4})(?:,?\s+(\d{1,2}):(\d{2})(?::(\d{2})(?:\.\d+)?)?)?\s*([+-]\d{2}:?\d{2}|[A-Za-z]*).*)");
    Parts parts;
    std::string month;
    // The time is optional, and RE2 fails the whole match when an empty group should become an
    // int. So these are matched as strings and converted by Number.
    std::string hour;
    std::string minute;
    std::string second;
    if (!RE2::FullMatch(text, kIso, &parts.year, &parts.month, &parts.day, &hour, &minute, &second, &parts.zone)) {
        if (!RE2::FullMatch(text, kMail, &parts.day, &month, &parts.year, &hour, &minute, &second, &parts.zone))
            return std::nullopt;
        parts.month = MonthOf(month);
        // Only the mail form may have a short year: 26 becomes 2026 and 99 becomes 1999.
        parts.year = FullYear(parts.year);
    }
    parts.hour = Number(hour);
    parts.minute = Number(minute);
    parts.second = Number(second);
    return parts;
}

std::string ZoneText(std::string_view zone) {
    constexpr std::pair<std::string_view, std::string_view> kNames[] = {
        {"EST", "-05:00"}, {"EDT", "-04:00"}, {"CST", "-06:00"}, {"CDT", "-05:00"}, {"MST", "-07:00"},
        {"MDT", "-06:00"}, {"PST", "-08:00"}, {"PDT", "-07:00"}, {"CET", "+01:00"}, {"CEST", "+02:00"},
        {"BST", "+01:00"}, {"MSK", "+03:00"}, {"JST", "+09:00"}};
    for (const auto& [name, offset] : kNames)
        if (base::SameIgnoringCase(name, zone)) return std::string(offset);
    if (zone.empty() || (zone[0] != '+' && zone[0] != '-')) return "Z";
    // The patterns allow an offset with or without the colon: "-0500" gives "-05" and "00", hence
    // "-05:00".
    const std::string offset = fmt::format("{}:{}", zone.substr(0, 3), zone.substr(zone.size() - 2));
    return offset.substr(1) == "00:00" ? "Z" : offset;
}

}  // namespace

std::string FeedDate(std::string_view text) {
    const auto parts = Read(base::Trim(text));
    if (!parts) return {};
    const std::chrono::year_month_day day(std::chrono::year(parts->year), std::chrono::month(parts->month),
                                          std::chrono::day(parts->day));
    // A leap second exists.
    if (!day.ok() || parts->hour > 23 || parts->minute > 59 || parts->second > 60) return {};
    // "Mon, 02 Mar 26 09:05 EST" becomes "2026-03-02T09:05:00-05:00". The part before the zone has
    // 19 characters, which WithoutZone in feed_reader.cpp relies on. Second 60 is written as 59.
    return fmt::format("{:04}-{:02}-{:02}T{:02}:{:02}:{:02}{}", parts->year, parts->month, parts->day, parts->hour,
                       parts->minute, std::min(parts->second, 59), ZoneText(parts->zone));
}

}  // namespace triggers
