#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "accounts/page.h"
#include "storage/database.h"
#include "workflows/document/document.h"
#include "workflows/workflow.h"

namespace triggers {

// The schedule of a workflow that starts by the clock. Moments are in unix seconds, since a local time may come twice.
struct Crontab {
    std::int64_t id = 0;
    std::int64_t workflowId = -1;
    std::string name;
    std::string project;
    std::string user;
    bool enabled = false;
    std::string cron;
    std::int64_t since = 0;  // when it came into force: only later due times count
    bool pauseTold = false;  // see PausedSchedules
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(Crontab, (),
                      (id, workflowId, name, project, user, enabled, cron, since, pauseTold, createAt, updateAt))

// A due time that was dealt with. There is one row for each, so that none starts two runs.
struct CrontabLog {
    std::int64_t id = 0;
    std::int64_t workflowId = -1;
    std::int64_t due = 0;
    std::string executionUid;  // "" when an open run kept the next one from starting
    std::string cron;
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(CrontabLog, (), (id, workflowId, due, executionUid, cron, createAt))

// Refuses what people can't mean as a schedule: throws Error (invalidParams) that names the field.
void CheckCrontab(std::string_view expression);

// Whether this kind of node starts its workflow at the times of its setting "expr".
bool StartsByTheClock(std::string_view kind);

// The schedule of a workflow that starts by the clock, as the scheduler reads it. Five fields begin with the minute;
// the second comes from the workflow's id, so that workflows spread over the minute.
std::string GetCrontabExpression(const workflows::Workflow& workflow, const workflows::WorkflowData& document);

// Which schedules a list shows; an empty member doesn't narrow it.
struct CrontabFilter {
    std::string project;  // required
    std::string name;     // contained in the workflow's name
    std::optional<bool> enabled;
    std::int64_t limit = 0;
    std::int64_t offset = 0;
};
// Those of the kind "crontab", newest first: a feed's schedule belongs to its feeds.
accounts::Page<Crontab> GetCrontabList(storage::Databases& databases, const CrontabFilter& filter);

// When such a workflow starts next. Nothing for one that is off or in a deserted project, or that something else
// starts.
std::optional<base::Time> NextStart(storage::Databases& databases, std::int64_t workflow_id);

}  // namespace triggers
