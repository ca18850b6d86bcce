/*
 * Puts a schedule into a sentence of the user's language. Describe picks a catalogue text by the
 * kind of schedule, and the helper class fills its places with times, numbers and lists of days
 * that come from the catalogues as well. Values go in by position, so each translation must keep
 * the places in the order in which the values are passed.
 */
#include "triggers/schedules/calendar_words.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <initializer_list>

#include "base/time.h"
#include "config/catalogues.h"

namespace triggers {
namespace {

// Keeps a reference and a view, so it must not outlive the catalogues or the language name it was
// given.
class Words {
public:
    Words(const config::Catalogues& catalogues, std::string_view lang) : catalogues_(catalogues), lang_(lang) {}

    // The text with the values in its places, each of which is "%s" or "%d".
    std::string Text(std::string_view key, std::initializer_list<std::string> values = {}) const {
        std::string text(catalogues_.Text(lang_, key));
        std::size_t at = 0;
        for (const std::string& value : values) {
            // Whichever place comes first. A kind that isn't found gives npos, the largest value,
            // so the other one wins.
            at = std::min(text.find("%s", at), text.find("%d", at));
            // Values for which the text has no place are dropped.
            if (at == text.npos) break;
            text.replace(at, 2, value);
            // Goes on behind the inserted value, so that a "%s" inside it isn't taken for a place.
            at += value.size();
        }
        return text;
    }
    std::string Text(std::string_view key, std::int64_t value) const { return Text(key, {std::to_string(value)}); }

    // `name` chooses how a number is worded, so that weekdays and days of the month share the
    // joining.
    std::string List(const std::vector<int>& values, std::string (Words::*name)(int) const) const {
        std::vector<std::string> names;
        for (const int value : values) names.push_back((this->*name)(value));
        return fmt::format("{}", fmt::join(names, lang_.starts_with("zh") ? "、" : ", "));
    }
    std::string Weekday(int day) const { return Text("schedule_weekday_" + std::to_string(day)); }
    std::string MonthDay(int day) const {
        return day == -1 ? Text("schedule_last_day") : Text("schedule_day_of_month", day);
    }

private:
    const config::Catalogues& catalogues_;
    const std::string_view lang_;
};

}  // namespace

std::string Describe(const CalendarSpec& spec, const config::Catalogues& catalogues, std::string_view lang) {
    const Words words(catalogues, lang);
    const std::string time = fmt::format("{:02}:{:02}", spec.hour, spec.minute);
    switch (spec.kind) {
        case CalendarSpec::Kind::Once:
            // Cuts the seconds off: "2030-01-02 08:00:00" becomes "2030-01-02 08:00".
            return words.Text("schedule_rule_once", {base::TimeText(spec.runAt.value_or(Moment())).substr(0, 16)});
        case CalendarSpec::Kind::Interval: {
            const std::int64_t seconds = spec.interval.count();
            // The largest unit that divides evenly: 7200 is 2 hours, 5400 is 90 minutes, 90 stays
            // in seconds.
            if (seconds % 3600 == 0) return words.Text("schedule_interval_hours", seconds / 3600);
            if (seconds % 60 == 0) return words.Text("schedule_interval_minutes", seconds / 60);
            return words.Text("schedule_interval_seconds", seconds);
        }
        case CalendarSpec::Kind::Daily:
            if (spec.weekdays.empty()) return words.Text("schedule_rule_daily", {time});
            // The time goes before the days here, the other way round than in the weekly and
            // monthly sentences.
            return words.Text("schedule_rule_daily_weekdays", {time, words.List(spec.weekdays, &Words::Weekday)});
        case CalendarSpec::Kind::Weekly:
            return words.Text("schedule_rule_weekly", {words.List(spec.weekdays, &Words::Weekday), time});
        case CalendarSpec::Kind::Monthly:
            return words.Text("schedule_rule_monthly", {words.List(spec.monthDays, &Words::MonthDay), time});
    }
    return {};
}

}  // namespace triggers
