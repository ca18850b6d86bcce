#include "api/agents/tasks.h"

#include <map>

#include "agents/cards/agent_cards.h"
#include "agents/hosts/task_runs.h"
#include "agents/sessions/agent_sessions.h"
#include "agents/sessions/session_folders.h"
#include "api/agents/known_members.h"
#include "api/agents/schedule_request.h"
#include "api/frame/routes.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "base/time_zones.h"
#include "config/catalogues.h"
#include "triggers/schedules/calendar_words.h"

namespace api {

using agents::AgentCard;
using agents::AgentScheduledTask;
using agents::AgentScheduledTaskRun;
using triggers::Moment;

// All that people edit of a task; what is left out is reset.
struct AgentScheduledTaskRequest : ScheduleRequest {
    std::string taskUid;
    std::string name;
    std::string description;
    std::string agentUid;
    std::string taskPrompt;
    std::string timeZone;  // "Europe/Berlin", as the browser names it; "": as before
};
BOOST_DESCRIBE_STRUCT(AgentScheduledTaskRequest, (ScheduleRequest),
                      (taskUid, name, description, agentUid, taskPrompt, timeZone))

namespace {

constexpr std::size_t kMaxName = 200;
constexpr std::size_t kMaxLang = 20;  // people may send any word
constexpr int kPreviewed = 5;

struct TaskId {
    std::string taskUid;
};
BOOST_DESCRIBE_STRUCT(TaskId, (), (taskUid))

struct TaskList {
    std::int64_t page = 1;
    std::int64_t pageSize = 20;
    std::string keyword;
    std::string status;
    std::string agentUid;
};
BOOST_DESCRIBE_STRUCT(TaskList, (), (page, pageSize, keyword, status, agentUid))

struct RunList : TaskId {
    std::int64_t page = 1;
    std::int64_t pageSize = 20;
};
BOOST_DESCRIBE_STRUCT(RunList, (TaskId), (page, pageSize))

struct SchedulePreview : ScheduleRequest {
    std::string taskUid;  // that shall get this schedule; "": a new one
};
BOOST_DESCRIBE_STRUCT(SchedulePreview, (ScheduleRequest), (taskUid))

struct ScheduledTaskEnableRequest : TaskId {
    std::optional<bool> enabled;
};
BOOST_DESCRIBE_STRUCT(ScheduledTaskEnableRequest, (TaskId), (enabled))

void CheckTask(const Caller& caller, const http::Request& request) {
    std::vector<std::string> shown = json::KeysOf<AgentScheduledTask>();
    shown.insert(shown.end(), {"agentName", "scheduleText", "finished", "nextStart", "nextRunAtByUsersClock"});
    CheckMembers(caller, request, json::KeysOf<AgentScheduledTaskRequest>(), shown);
}

Moment Now() { return std::chrono::floor<std::chrono::seconds>(base::Now()); }

Moment MomentOf(std::int64_t seconds) { return Moment(std::chrono::seconds(seconds)); }

// By the server's clock.
std::string TextOf(Moment moment) { return base::SecondsText(moment); }
std::string TextOf(std::int64_t seconds) { return TextOf(MomentOf(seconds)); }

// Below this API, refusals are keys of the catalogues.
template <class Work>
auto Translated(const Caller& caller, const Work& work) {
    try {
        return work();
    } catch (const base::Error& error) {
        throw caller.Refusal(error.Code(), error.what(), error.Cause());
    }
}

AgentScheduledTask Need(agents::Bundle& agents, const Caller& caller, const std::string& uid) {
    auto task = agents.tasks.GetAgentScheduledTaskByUid(uid, caller.project, caller.user);
    if (!task) base::ThrowInvalid(caller.Text("schedule_task_not_found"), base::OnPages("error.not_exist"));
    return *std::move(task);
}

// A run's error is a key, which may be followed by what went wrong.
std::string TranslateStoredError(const Caller& caller, const std::string& error) {
    const auto end = std::min(error.find(" | "), error.size());
    return error.empty() ? "" : caller.Text(error.substr(0, end)) + error.substr(end);
}

// What pages show in its place, if the run has said that.
void AddText(json::Object& view, std::string_view key, const std::string& text) {
    view.erase(key);
    if (!text.empty()) view.emplace(key, json::Parse(text));
}

json::Object RunView(const Caller& caller, const AgentScheduledTaskRun& run) {
    json::Object view = json::ToValue(run).as_object();
    view.erase("owner");
    if (run.finishedAt == base::Time()) view["finishedAt"] = nullptr;
    view["error"] = TranslateStoredError(caller, run.error);
    AddText(view, "text", run.text);
    return view;
}

// What a save of it replaces.
json::Object ContentOf(const AgentScheduledTask& task) {
    return {{"name", task.name},
            {"description", task.description},
            {"agentUid", task.agentUid},
            {"taskPrompt", task.taskPrompt},
            {"scheduleType", task.scheduleType},
            {"runAt", task.runAt},
            {"dayTime", task.dayTime},
            {"weekdays", task.weekdays},
            {"monthDays", task.monthDays},
            {"intervalSeconds", task.intervalSeconds},
            {"startAt", task.startAt},
            {"endAt", task.endAt}};
}

void Fill(agents::Bundle& agents, const Caller& caller, const AgentScheduledTaskRequest& request,
          AgentScheduledTask& task) {
    const std::string_view name = base::Trim(request.name);
    if (name.empty()) base::ThrowInvalid("schedule_name_required");
    if (base::Trim(request.taskPrompt).empty()) base::ThrowInvalid("schedule_prompt_required");
    const std::string agent(base::Trim(request.agentUid));
    if (agent.empty()) base::ThrowInvalid("schedule_agent_required");
    const auto card = agents.cards.GetAgentByUid(agent);
    if (!card || card->userId != caller.user || !card->parentAgentUid.empty())
        base::ThrowInvalid("schedule_agent_not_exist");
    if (card->projectId != caller.project) base::ThrowInvalid("schedule_agent_not_in_project");

    task.name = base::FirstCharacters(name, kMaxName);
    task.description = request.description;
    task.taskPrompt = request.taskPrompt;
    task.agentUid = card->uid;
    task.lang = base::FirstCharacters(caller.lang, kMaxLang);
    if (base::DistanceFromUtc(request.timeZone, base::Now())) task.timeZone = request.timeZone;
    agents::StoreSpec(BuildSpecFromRequest(request, Now()), task);
}

void RenameFolder(agents::Bundle& agents, const AgentScheduledTask& former, const std::string& name) try {
    if (!former.folderUid.empty()) agents.folders.ReplaceName(former.folderUid, former.name, name);
} catch (const base::Error& error) {
    base::log::Warning("[agenttask] rename folder of task {} failed: {}", former.uid, error.what());
}

void DeleteEmptyFolder(agents::Bundle& agents, const AgentScheduledTask& task) try {
    if (!task.folderUid.empty() && agents.folders.SessionsIn(task.folderUid).empty())
        agents.folders.DeleteAgentSessionFolder(task.folderUid);
} catch (const base::Error& error) {
    base::log::Warning("[agenttask] delete empty folder of task {} failed: {}", task.uid, error.what());
}

}  // namespace

json::Object ScheduledTaskApi::ViewOf(const Caller& caller, const AgentScheduledTask& task,
                                      const std::string& agent_name) const {
    std::string schedule;
    try {
        schedule = Describe(agents::BuildSpec(task), catalogues_, caller.lang);
    } catch (const base::Error&) {
        // It can't be read, and so is never due.
    }
    json::Object view{{"uid", task.uid},
                      {"name", task.name},
                      {"description", task.description},
                      {"agentUid", task.agentUid},
                      {"agentName", agent_name},
                      {"taskPrompt", task.taskPrompt},
                      {"scheduleType", task.scheduleType},
                      {"scheduleText", schedule},
                      {"enabled", task.enabled},
                      {"finished", task.enabled && task.nextRunAt == 0},
                      {"runAt", TextOf(task.runAt)},
                      {"dayTime", task.dayTime},
                      {"weekdays", json::ToValue(agents::ParseCSVInts(task.weekdays))},
                      {"monthDays", json::ToValue(agents::ParseCSVInts(task.monthDays))},
                      {"intervalSeconds", task.intervalSeconds},
                      {"startAt", TextOf(task.startAt)},
                      {"endAt", TextOf(task.endAt)},
                      {"nextRunAt", TextOf(task.nextRunAt)},
                      {"nextStart", task.nextRunAt == 0 ? "" : base::Rfc3339(MomentOf(task.nextRunAt))},
                      {"lastRunAt", TextOf(task.lastRunAt)},
                      {"lastStatus", task.lastStatus},
                      {"lastError", TranslateStoredError(caller, task.lastError)},
                      {"runCount", task.runCount},
                      {"lastSessionUid", task.lastSessionUid},
                      {"createAt", base::SecondsText(task.createAt)}};
    AddText(view, "lastText", task.lastText);
    return view;
}

json::Object ScheduledTaskApi::ViewOf(const Caller& caller, const std::string& uid) const {
    const AgentScheduledTask task = Need(agents_, caller, uid);
    const auto card = agents_.cards.GetAgentByUid(task.agentUid);
    return WithVersion(ViewOf(caller, task, card ? card->name : ""), ContentOf(task));
}

// A person's tasks are their own, as their agents are, also of one who may only read the project.
void ScheduledTaskApi::Register(Routes& routes) {
    routes.Get("/agent/scheduled-tasks", Right::Read, [this](const Caller& caller, const TaskList& request) {
        const auto page =
            agents_.tasks.GetAgentScheduledTaskList({.project = caller.project,
                                                     .user = caller.user,
                                                     .keyword = std::string(base::Trim(request.keyword)),
                                                     .status = std::string(base::Trim(request.status)),
                                                     .agentUid = std::string(base::Trim(request.agentUid)),
                                                     .page = request.page,
                                                     .pageSize = request.pageSize});
        std::map<std::string, std::string> names;
        for (const AgentCard& card : agents_.cards.GetAgentList(caller.user, caller.project))
            names[card.uid] = card.name;
        json::Array list;
        for (const AgentScheduledTask& task : page.list) list.push_back(ViewOf(caller, task, names[task.agentUid]));
        return Ok(json::Object{
            {"list", std::move(list)}, {"total", page.total}, {"page", request.page}, {"pageSize", request.pageSize}});
    });

    routes.Get("/agent/scheduled-tasks/:taskUid", Right::Read,
               [this](const Caller& caller, const TaskId& request) { return Ok(ViewOf(caller, request.taskUid)); });

    routes.Post("/agent/scheduled-tasks", {Right::Read, Body::JsonWithCause},
                [this](const Caller& caller, const http::Request& http, const AgentScheduledTaskRequest& request) {
                    CheckTask(caller, http);
                    const std::string uid = Translated(caller, [&] {
                        AgentScheduledTask task{.project = caller.project, .userId = caller.user};
                        Fill(agents_, caller, request, task);
                        return agents_.tasks.CreateAgentScheduledTask(std::move(task), Now()).uid;
                    });
                    return Ok(ViewOf(caller, uid));
                });

    routes.Put("/agent/scheduled-tasks/:taskUid", {Right::Read, Body::JsonWithCause},
               [this](const Caller& caller, const http::Request& http, const AgentScheduledTaskRequest& request,
                      const VersionedSave& save) {
                   CheckTask(caller, http);
                   const AgentScheduledTask former = Need(agents_, caller, request.taskUid);
                   AgentScheduledTask task = former;
                   Translated(caller, [&] { Fill(agents_, caller, request, task); });
                   save.Replace(
                       "task/" + task.uid, ContentOf(task), [&] { return ContentOf(Need(agents_, caller, task.uid)); },
                       [&] { Translated(caller, [&] { agents_.tasks.UpdateAgentScheduledTask(task, Now()); }); });
                   RenameFolder(agents_, former, task.name);
                   return Ok(ViewOf(caller, task.uid));
               });

    routes.Delete("/agent/scheduled-tasks/:taskUid", Right::Read, [this](const Caller& caller, const TaskId& request) {
        const AgentScheduledTask task = Need(agents_, caller, request.taskUid);
        agents_.tasks.DeleteAgentScheduledTask(task.uid);
        DeleteEmptyFolder(agents_, task);
        return Ok();
    });

    routes.Put("/agent/scheduled-tasks/:taskUid/enable", {Right::Read, Body::JsonWithCause},
               [this](const Caller& caller, const ScheduledTaskEnableRequest& request) {
                   const std::string uid = Need(agents_, caller, request.taskUid).uid;
                   if (!request.enabled) base::ThrowInvalid("enabled is required");
                   agents_.tasks.SetAgentScheduledTaskEnabled(uid, *request.enabled, Now());
                   return Ok(ViewOf(caller, uid));
               });

    routes.Post("/agent/scheduled-tasks/:taskUid/run", {Right::Read, Body::FormOrJson},
                [this](const Caller& caller, const TaskId& request) {
                    const std::string uid = Need(agents_, caller, request.taskUid).uid;
                    const std::string session = Translated(caller, [&] { return agents_.taskRuns.RunNow(uid); });
                    return Ok(json::Object{{"sessionUid", session}});
                });

    routes.Get("/agent/scheduled-tasks/:taskUid/runs", Right::Read,
               [this](const Caller& caller, const RunList& request) {
                   const std::string uid = Need(agents_, caller, request.taskUid).uid;
                   const auto page = agents_.tasks.GetAgentScheduledTaskRuns(uid, request.page, request.pageSize);
                   json::Array list;
                   for (AgentScheduledTaskRun run : page.list) {
                       // Its conversation may be deleted.
                       if (!agents_.sessions.GetAgentSession(run.sessionUid)) run.sessionUid.clear();
                       list.push_back(RunView(caller, run));
                   }
                   return Ok(json::Object{{"list", std::move(list)},
                                          {"total", page.total},
                                          {"page", request.page},
                                          {"pageSize", request.pageSize}});
               });

    routes.Post("/agent/scheduled-tasks/preview", {Right::Read, Body::JsonWithCause},
                [this](const Caller& caller, const SchedulePreview& request) {
                    const Moment now = Now();
                    auto spec = Translated(caller, [&] { return BuildSpecFromRequest(request, now); });
                    if (!request.taskUid.empty())
                        spec.anchor = MomentOf(Need(agents_, caller, request.taskUid).anchorAt);
                    json::Array times;
                    json::Array starts;
                    for (const Moment time : triggers::Upcoming(spec, now, kPreviewed, triggers::LocalZone)) {
                        times.emplace_back(TextOf(time));
                        starts.emplace_back(base::Rfc3339(time));
                    }
                    return Ok(json::Object{{"scheduleText", Describe(spec, catalogues_, caller.lang)},
                                           {"nextRunTimes", std::move(times)},
                                           {"nextStarts", std::move(starts)}});
                });
}

}  // namespace api
