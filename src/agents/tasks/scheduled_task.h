#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "storage/record.h"
#include "triggers/schedules/calendar.h"

namespace agents {

// What an agent does for a person at certain times. Moments are in unix seconds, since a local time may come twice; 0
// stands for none.
struct AgentScheduledTask {
    std::int64_t id = 0;
    std::string uid;
    std::string project;
    std::string userId;
    std::string name;
    std::string description;
    std::string taskPrompt;
    bool enabled = true;
    std::string scheduleType;
    std::int64_t runAt = 0;
    std::int64_t intervalSeconds = 0;
    std::string dayTime;    // "09:05"
    std::string weekdays;   // "1,3"
    std::string monthDays;  // "1,15,-1"
    std::int64_t startAt = 0;
    std::int64_t endAt = 0;
    std::int64_t anchorAt = 0;  // when it was made, from which intervals count
    std::string lang;           // of its runs
    std::string timeZone;       // of its person, as base::DistanceFromUtc takes it; "": nobody knows it
    // The due time that comes next. Whoever replaces it by the one after carries out the run.
    std::int64_t nextRunAt = 0;
    std::int64_t lastRunAt = 0;
    std::string lastStatus;
    std::string lastError;
    std::string lastText;  // as in a run
    std::int64_t runCount = 0;
    std::string agentUid;
    std::string lastSessionUid;
    std::string folderUid;  // of its sessions
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
    // What a person's save leaves as it is.
    static constexpr std::string_view kStaying[] = {"uid",      "project",   "userId",         "enabled",
                                                    "anchorAt", "lastRunAt", "lastStatus",     "lastError",
                                                    "lastText", "runCount",  "lastSessionUid", "folderUid"};
};
BOOST_DESCRIBE_STRUCT(AgentScheduledTask, (),
                      (id, uid, project, userId, name, description, taskPrompt, enabled, scheduleType, runAt,
                       intervalSeconds, dayTime, weekdays, monthDays, startAt, endAt, anchorAt, lang, timeZone,
                       nextRunAt, lastRunAt, lastStatus, lastError, lastText, runCount, agentUid, lastSessionUid,
                       folderUid, createAt, updateAt))

// One run of a task, or a due time that was skipped.
struct AgentScheduledTaskRun {
    static constexpr std::string_view kRunning = "running";
    static constexpr std::string_view kSuccess = "success";
    static constexpr std::string_view kFailed = "failed";
    static constexpr std::string_view kSkipped = "skipped";
    static constexpr std::string_view kSchedule = "schedule";
    static constexpr std::string_view kManual = "manual";

    std::int64_t id = 0;
    std::string uid;
    std::string taskUid;
    std::string agentUid;
    std::string triggerType;
    std::string status{kRunning};
    std::string sessionUid;
    base::Time startedAt;
    base::Time finishedAt;
    std::int64_t durationMs = 0;
    // A key of the catalogues, or a key, " | " and what went wrong.
    std::string error;
    std::string text;        // json::PageText, which pages show in the place of the error; "": none
    std::int64_t owner = 0;  // the process that carries it out

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(AgentScheduledTaskRun, (),
                      (id, uid, taskUid, agentUid, triggerType, status, sessionUid, startedAt, finishedAt, durationMs,
                       error, text, owner))

// Throws Error (invalidParams) when the stored schedule can't be read.
triggers::CalendarSpec BuildSpec(const AgentScheduledTask& task);
void StoreSpec(const triggers::CalendarSpec& spec, AgentScheduledTask& task);

// The stored form of a list, "1,3". Whatever is no number is left out.
std::vector<int> ParseCSVInts(std::string_view text);

}  // namespace agents
