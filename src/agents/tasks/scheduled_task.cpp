/*
 * Translates between the flat fields of a stored task and the CalendarSpec from which due times
 * are worked out. BuildSpec parses and validates, so broken fields show up there; StoreSpec writes
 * the same form back. The anchor goes one way: it is read from the task, and StoreSpec leaves it
 * as it is.
 */
#include "agents/tasks/scheduled_task.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <charconv>

#include "base/text/values.h"

namespace agents {

using triggers::CalendarSpec;
using triggers::Moment;

namespace {

std::optional<Moment> MomentOf(std::int64_t seconds) {
    return seconds ? std::optional(Moment(std::chrono::seconds(seconds))) : std::nullopt;
}
std::int64_t SecondsOf(const std::optional<Moment>& moment) { return moment ? moment->time_since_epoch().count() : 0; }

}  // namespace

std::vector<int> ParseCSVInts(std::string_view text) {
    std::vector<int> values;
    while (!text.empty()) {
        const auto comma = std::min(text.find(','), text.size());
        const std::string_view piece = base::Trim(text.substr(0, comma));
        // The last piece has no comma: for "3", comma is 1, and comma + 1 would reach past the
        // end.
        text.remove_prefix(std::min(comma + 1, text.size()));
        int value = 0;
        const auto read = std::from_chars(piece.data(), piece.data() + piece.size(), value);
        // The number must fill the whole piece, so "1,3a,,15" gives 1 and 15.
        if (read.ec == std::errc() && read.ptr == piece.data() + piece.size()) values.push_back(value);
    }
    return values;
}

CalendarSpec BuildSpec(const AgentScheduledTask& task) {
    CalendarSpec spec{.kind = triggers::ParseKind(task.scheduleType),
                      .runAt = MomentOf(task.runAt),
                      .interval = std::chrono::seconds(task.intervalSeconds),
                      .weekdays = triggers::NormalizeWeekdays(ParseCSVInts(task.weekdays)),
                      .monthDays = triggers::NormalizeMonthDays(ParseCSVInts(task.monthDays)),
                      .startAt = MomentOf(task.startAt),
                      .endAt = MomentOf(task.endAt),
                      .anchor = MomentOf(task.anchorAt)};
    if (!task.dayTime.empty()) triggers::ParseDayTime(task.dayTime, spec);
    // Comes last, since it needs the time of day as well.
    triggers::Validate(spec);
    return spec;
}

void StoreSpec(const CalendarSpec& spec, AgentScheduledTask& task) {
    using Kind = CalendarSpec::Kind;
    // These two kinds have no time of day. Storing "00:00" for them would look like a chosen hour.
    const bool has_time = spec.kind != Kind::Once && spec.kind != Kind::Interval;
    task.scheduleType = triggers::NameOf(spec.kind);
    task.runAt = SecondsOf(spec.runAt);
    task.intervalSeconds = spec.interval.count();
    task.dayTime = has_time ? fmt::format("{:02}:{:02}", spec.hour, spec.minute) : "";
    task.weekdays = fmt::format("{}", fmt::join(spec.weekdays, ","));
    task.monthDays = fmt::format("{}", fmt::join(spec.monthDays, ","));
    task.startAt = SecondsOf(spec.startAt);
    task.endAt = SecondsOf(spec.endAt);
}

}  // namespace agents
