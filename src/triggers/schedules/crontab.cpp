/*
 * Handles workflows that start by a crontab expression: checks what an author typed, reads it from
 * the start node, lists the stored rows and tells when a workflow starts next. Expressions have
 * five fields, or six with the seconds in front. The check brings both to six, so that one table
 * of patterns and the schedule parser serve them. Queries share a condition that ignores rows
 * whose workflow now starts in another way.
 */
#include "triggers/schedules/crontab.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/split.hpp>

#include <vector>

#include "accounts/projects/projects.h"
#include "base/reason.h"
#include "base/text/values.h"
#include "triggers/schedules/schedule.h"
#include "workflows/document/live_start.h"

namespace triggers {
namespace {

// To be joined with "and" to the condition of a query on Crontab rows, whose `workflow_id` it
// refers to.
constexpr std::string_view kByCrontab =
    "exists (select 1 from workflow w where w.id=workflow_id and w.trigger_app='crontab')";

// Trimmed first, because the split would otherwise make empty fields at the ends. Blank text gives
// no fields at all.
std::vector<std::string> Fields(std::string_view expression) {
    std::vector<std::string> fields;
    const std::string_view text = base::Trim(expression);
    if (!text.empty()) boost::split(fields, text, boost::is_space(), boost::token_compress_on);
    return fields;
}

// A list of "*", values and ranges, each with a step if need be.
struct FieldForm {
    FieldForm(std::string_view field_name, std::string_view value)
        : name(field_name),
          form(fmt::format(R"({0}(,{0})*)", fmt::format(R"((\*|({0})(-({0}))?)(/[1-9][0-9]*)?)", value))) {}
    std::string_view name;
    RE2 form;
};

}  // namespace

void CheckCrontab(std::string_view expression) {
    // In the order of the six fields, as they are matched by position. Static, so the patterns are
    // compiled only once.
    static const FieldForm forms[] = {{"second", "[1-5]?[0-9]"},  {"minute", "[1-5]?[0-9]"},
                                      {"hour", "1?[0-9]|2[0-3]"}, {"monthday", "[1-9]|[12][0-9]|3[01]"},
                                      {"month", "[1-9]|1[0-2]"},  {"weekday", "[0-6]"}};
    auto fields = Fields(expression);
    if (fields.size() != 5 && fields.size() != 6)
        base::ThrowInvalid(fmt::format("Expected 5/6 fields(second minute hour day month week), found {}: {}",
                                       fields.size(), expression),
                           base::OnPages("error.schedule"));
    if (fields.size() == 5) fields.insert(fields.begin(), "0");
    for (std::size_t at = 0; at < fields.size(); ++at)
        if (!RE2::FullMatch(fields[at], forms[at].form))
            base::ThrowInvalid(fmt::format("{} field({}) invalid", forms[at].name, fields[at]),
                               base::OnPages("error.schedule"));
    // What is well-formed may still run backwards: 30-10.
    ParseSchedule(fmt::format("{}", fmt::join(fields, " ")));
}

bool StartsByTheClock(std::string_view kind) { return kind == "crontab" || kind == "rss-trigger"; }

std::string GetCrontabExpression(const workflows::Workflow& workflow, const workflows::WorkflowData& document) {
    const workflows::AppData* const start = workflows::LiveStart(document, workflow.triggerApp);
    if (!start) base::ThrowInvalid("can not find crontab app");
    const json::Value* expression = start->parameters.if_contains("expr");
    if (!expression || !expression->is_string())
        base::ThrowInvalid("invalid crontab expr", base::OnPages("mend.incomplete"));
    std::string text(expression->get_string());
    // With five fields the workflow's id supplies the second, which spreads workflows with the
    // same expression over the minute: number 125 starts at second 5. An expression with six
    // fields keeps its own.
    return Fields(text).size() == 5 ? fmt::format("{} {}", workflow.id % 60, text) : text;
}

accounts::Page<Crontab> GetCrontabList(storage::Databases& databases, const CrontabFilter& filter) {
    const std::string where = "where project=? and lower(name) like lower(?) escape '!' and (?=-1 or enabled=?) and " +
                              std::string(kByCrontab);
    const std::string name = storage::Containing(filter.name);
    // -1 switches this filter off. The value is passed twice, for the test against -1 and for the
    // comparison.
    const int enabled = filter.enabled ? *filter.enabled : -1;
    // `total` counts all matches while `list` holds one page, so both must use the same condition
    // and the same values.
    return databases.Main().Read([&](storage::Connection& connection) {
        return accounts::Page<Crontab>{
            .total = connection.Count<Crontab>(where, filter.project, name, enabled, enabled),
            .list = connection.Select<Crontab>(where + " order by id desc limit ? offset ?", filter.project, name,
                                               enabled, enabled, accounts::PageLimit(filter.limit),
                                               accounts::PageOffset(filter.offset))};
    });
}

// Nothing for a workflow that is switched off, has no crontab row, starts in another way or
// belongs to a deserted project.
std::optional<base::Time> NextStart(storage::Databases& databases, std::int64_t workflow_id) {
    const auto row = databases.Main().Read([&](storage::Connection& connection) {
        return connection.Find<Crontab>("where workflow_id=? and enabled=? and " + std::string(kByCrontab), workflow_id,
                                        true);
    });
    if (!row || accounts::IsDeserted(databases, row->project)) return std::nullopt;
    // The stored expression is read, not the one in the document. Schedules reckon in whole
    // seconds, so the current time is rounded down.
    return NextDue(ParseSchedule(row->cron), std::chrono::floor<std::chrono::seconds>(base::Now()), LocalZone);
}

}  // namespace triggers
