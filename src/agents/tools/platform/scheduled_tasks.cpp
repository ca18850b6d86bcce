/*
 * Builds the tools by which a model lists, reads, creates, replaces, switches, deletes and runs
 * scheduled tasks, each of them one HTTP request sent through the call. A request about one task
 * gets its path from PathOf, which checks the uid first. Task documents that go out carry the
 * person's time zone, and tasks that are listed, read, created or replaced come back with the next
 * run by the person's clock, too. A replacement also carries the version that the conversation
 * last saw, so the task has to be read before.
 */
#include <fmt/format.h>

#include <algorithm>

#include "agents/tools/platform/platform_tool.h"
#include "agents/tools/platform/seen_versions.h"
#include "base/text/values.h"
#include "base/time_zones.h"

namespace agents {
namespace {

using Call = PlatformCall;

constexpr const char* kTasks = "/v1/agent/scheduled-tasks";

// The uid becomes part of the path, so only digits pass: "12" with "/run" gives
// /v1/agent/scheduled-tasks/12/run, while "12/run" or an empty uid throws before a request is
// sent.
std::string PathOf(const Call& call, const char* what = "") {
    const std::string& uid = call.Text("uid");
    if (uid.empty() || uid.find_first_not_of("0123456789") != uid.npos) base::ThrowInvalid("invalid or missing uid");
    return kTasks + ("/" + uid) + what;
}

// Without a limit this is 20, and a limit of 500 comes down to 200.
std::string PageSize(const Call& call) { return std::to_string(std::min(call.Limit(20), std::int64_t{200})); }

// People hear by their own clock when it runs. All else is by the server's. False when both show the same.
bool AddUsersTime(const Call& call, json::Object& task) {
    const json::Value* const next = task.if_contains("nextRunAt");
    // A default time stands for none: a task whose nextRunAt is missing or isn't text is left as
    // it is.
    const base::Time moment = next && next->is_string() ? base::TimeFromText(next->get_string()) : base::Time();
    if (moment == base::Time()) return false;
    // Asked for the moment of the run and not for now, since daylight saving may begin or end in
    // between.
    const auto distance = base::DistanceFromUtc(call.Context().timeZone, moment);
    const std::string shown = distance ? base::SecondsTextAt(*distance, moment) : "";
    // The emplace comes last because it alone changes the task: nothing is added when the zone
    // gave no text or when both clocks read the same.
    return !shown.empty() && *next != json::Value(shown) && task.emplace("nextRunAtByUsersClock", shown).second;
}

std::string WithUsersTime(const Call& call, const std::string& answer) {
    json::Value task = ResultIn(answer);
    if (!task.is_object() || !AddUsersTime(call, task.get_object())) return answer;
    // The new member was appended at the end, but SeenVersions matches an answer only if its id
    // comes first and currentVersion last. That is why the text goes through WithVersionOf with
    // the uid.
    return WithVersionOf(json::Text({{"response", task}}), "uid", task.get_object()["uid"]);
}

// Its runs know the person's clock, too.
std::string WithZone(const Call& call, const std::string& document) {
    json::Object task = json::Parse(document).get_object();
    // Overwrites a time zone that the model may have written itself.
    task["timeZone"] = call.Context().timeZone;
    return json::Text(task);
}

std::string ModifyTask(const Call& call) {
    const std::string path = PathOf(call);
    const std::string& document = call.Document("task_json", {"name", "agentUid", "taskPrompt"});
    json::Object task = json::Parse(WithZone(call, document)).get_object();
    // Replaces whatever version the model sent. If it last saw task 12 with the digest "a1f", that
    // is sent; for a task it has not seen, the text "never seen" goes out, which can't equal a
    // hexadecimal digest.
    task["version"] = call.Context().seen->DigestOf(call.Text("uid"));
    return WithUsersTime(call, call.Send({.method = "PUT", .path = path, .body = json::Text(task)}));
}

}  // namespace

std::vector<PlatformTool> ScheduledTaskTools() {
    const Param uid = Needs("uid");
    const Param limit = Takes("limit", "Default 20, max 200.", kNumber);
    return {
        {kPlatformSkill,
         "list_scheduled_tasks",
         "List the scheduled tasks of agents.",
         {Takes("keyword"), Takes("status", "enabled, paused or finished."), Takes("agent_uid"), limit},
         [](const Call& call) {
             // The empty text is among them because the status may be left out.
             static constexpr std::string_view kStatuses[] = {"", "enabled", "paused", "finished"};
             const std::string& status = call.Text("status");
             if (std::ranges::find(kStatuses, status) == std::end(kStatuses))
                 base::ThrowInvalid(fmt::format("unknown status: {}. Use enabled, paused or finished", status));
             // Asks for the first page alone, so tasks beyond the page size are reached by
             // narrowing the keyword, status or agent.
             const std::string answer = call.Send({.method = "GET",
                                                   .path = kTasks,
                                                   .query = {{"page", "1"},
                                                             {"pageSize", PageSize(call)},
                                                             {"keyword", call.Text("keyword")},
                                                             {"status", status},
                                                             {"agentUid", call.Text("agent_uid")}}});
             return WithEachEntry(answer, [&](json::Object& task) { AddUsersTime(call, task); });
         }},
        {kPlatformSkill,
         "get_scheduled_task",
         "Get a scheduled task.",
         {Needs("uid")},
         [](const Call& call) { return WithUsersTime(call, call.Send({.method = "GET", .path = PathOf(call)})); }},
        {kPlatformSkill,
         "create_scheduled_task",
         "Create a scheduled task for an agent, which is on at once. Its times are by the server's clock. Read "
         "tasks.md of the platform skill first.",
         {Needs("task_json", "", kObject)},
         [](const Call& call) {
             return WithUsersTime(
                 call,
                 call.Send({.method = "POST",
                            .path = kTasks,
                            .body = WithZone(call, call.Document("task_json", {"name", "agentUid", "taskPrompt"}))}));
         }},
        {kPlatformSkill,
         "modify_scheduled_task",
         "Replace a scheduled task: call get_scheduled_task, change it, and send all of it. Members that you omit are "
         "reset. Then tell the user what has changed.",
         {uid, Needs("task_json", "", kObject)},
         ModifyTask},
        {kPlatformSkill,
         "enable_scheduled_task",
         "Switch a scheduled task on or off.",
         {uid, Needs("enabled", "", kBoolean)},
         [](const Call& call) {
             // Sends the switch alone and no version, so this works without having read the task.
             return call.Send({.method = "PUT",
                               .path = PathOf(call, "/enable"),
                               .body = json::Text({{"enabled", call.Flag("enabled")}})});
         }},
        {kPlatformSkill,
         "delete_scheduled_task",
         AfterConfirmation("Delete a scheduled task. Its sessions stay."),
         {uid},
         [](const Call& call) { return call.Send({.method = "DELETE", .path = PathOf(call)}); }},
        {kPlatformSkill,
         "run_scheduled_task",
         "Run a scheduled task now, beside its schedule. Returns at once, with the session of the run.",
         {uid},
         [](const Call& call) { return call.Send({.method = "POST", .path = PathOf(call, "/run")}); }},
        {kPlatformSkill,
         "list_scheduled_task_runs",
         "List the latest runs of a scheduled task with their errors.",
         {uid, limit},
         [](const Call& call) {
             return call.Send({.method = "GET",
                               .path = PathOf(call, "/runs"),
                               .query = {{"page", "1"}, {"pageSize", PageSize(call)}}});
         }},
    };
}

}  // namespace agents
