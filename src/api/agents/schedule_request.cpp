/*
 * Turns the texts of a request into a CalendarSpec. The kind decides whether runAt,
 * intervalSeconds or dayTime is read; weekdays, month days, start and end are read for each kind,
 * and triggers::Validate judges the whole at the end.
 */
#include "api/agents/schedule_request.h"

#include "base/error.h"
#include "base/text/values.h"
#include "base/time.h"

namespace api {
namespace {

using triggers::CalendarSpec;
using triggers::Moment;

// Nothing for a blank text.
std::optional<Moment> ParseFlexibleTime(std::string_view text, const char* refusal) {
    text = base::Trim(text);
    if (text.empty()) return std::nullopt;
    base::Time time = base::TimeFromText(text);
    // An empty Time means that the text did not fit. "2030-01-01 08:00" fails above and fits here
    // as "2030-01-01 08:00:00"; RFC 3339 comes last.
    if (time == base::Time()) time = base::TimeFromText(std::string(text) + ":00");
    if (time == base::Time()) time = base::TimeFromRfc3339(text);
    if (time == base::Time()) base::ThrowInvalid(refusal);
    return std::chrono::floor<std::chrono::seconds>(time);
}

}  // namespace

CalendarSpec BuildSpecFromRequest(const ScheduleRequest& request, Moment now) {
    CalendarSpec spec{.kind = triggers::ParseKind(request.scheduleType)};
    switch (spec.kind) {
        case CalendarSpec::Kind::Once:
            spec.runAt = ParseFlexibleTime(request.runAt, "schedule_invalid_time");
            // The present second counts as past, too. A blank runAt gets by here and is left to
            // Validate.
            if (spec.runAt && *spec.runAt <= now) base::ThrowInvalid("schedule_run_at_past");
            break;
        case CalendarSpec::Kind::Interval: spec.interval = std::chrono::seconds(request.intervalSeconds); break;
        case CalendarSpec::Kind::Daily:
        case CalendarSpec::Kind::Weekly:
        case CalendarSpec::Kind::Monthly:
            if (base::Trim(request.dayTime).empty()) base::ThrowInvalid("schedule_day_time_required");
            // Writes what it finds straight into the spec.
            triggers::ParseDayTime(request.dayTime, spec);
    }
    spec.weekdays = triggers::NormalizeWeekdays(request.weekdays);
    spec.monthDays = triggers::NormalizeMonthDays(request.monthDays);
    spec.startAt = ParseFlexibleTime(request.startAt, "schedule_invalid_start_at");
    spec.endAt = ParseFlexibleTime(request.endAt, "schedule_invalid_end_at");
    spec.anchor = now;
    triggers::Validate(spec);
    return spec;
}

}  // namespace api
