#include "api/workflows/workflow_lists.h"

#include <algorithm>

#include "accounts/accounts.h"
#include "accounts/projects/projects.h"
#include "api/frame/masking.h"
#include "api/frame/paging.h"
#include "api/frame/routes.h"
#include "api/workflows/trigger_url.h"
#include "chat/commands/command_lists.h"
#include "config/links.h"
#include "runs/history/archive.h"
#include "runs/history/relation_graph.h"
#include "triggers/daemons/daemons.h"
#include "triggers/listeners/listener_problems.h"
#include "triggers/listeners/sockets.h"
#include "triggers/schedules/crontab.h"
#include "workflows/bindings/published_apis.h"
#include "workflows/document/node_types.h"
#include "workflows/relations.h"
#include "workflows/workflows.h"
#include "workspace/voice/voice_assistant.h"

namespace api {

namespace {

using base::codes::kInternal;
using base::codes::kInvalidParams;
using base::codes::kPermissionDenied;

constexpr std::int64_t kMaxCounted = 10'000;

struct WorkflowListRequest : Paging {
    std::int64_t enabled = -1;  // 0: only those that are off, 1: on, -1: all
    std::string keyword;
    std::string beginTime;  // local times, between which it was created
    std::string endTime;
    std::vector<std::string> triggerApps;
    std::string engine;
};
BOOST_DESCRIBE_STRUCT(WorkflowListRequest, (Paging), (enabled, keyword, beginTime, endTime, triggerApps, engine))

struct ListedWorkflow {
    std::int64_t id = 0;
    std::string name;
    std::string user;
    std::string desc;
    bool enabled = false;
    bool agentEnabled = false;
    std::string triggerApp;
    std::string triggerToken;  // shows its address, too, or the words that start it
    std::string triggerUrl;
    std::string engine;
    std::string problem;        // why its start fails at the moment, though it is on
    bool paused = false;        // it is on, but its schedule is paused
    bool notInCluster = false;  // it is on, but a cluster doesn't run its script
    base::Time createAt;
    base::Time updateAt;
};
BOOST_DESCRIBE_STRUCT(ListedWorkflow, (),
                      (id, name, user, desc, enabled, agentEnabled, triggerApp, triggerToken, triggerUrl, engine,
                       problem, paused, notInCluster, createAt, updateAt))

struct WorkflowListAnswer {
    std::int64_t total = 0;
    std::vector<ListedWorkflow> list;
    std::string defaultProjectUuid;
    std::string defaultProjectName;
};
BOOST_DESCRIBE_STRUCT(WorkflowListAnswer, (), (total, list, defaultProjectUuid, defaultProjectName))

// `status` is "true", "false", or anything else for both.
struct ApiListRequest : Paging {
    std::string name;
    std::string module;
    std::string function;
    std::string status;
};
BOOST_DESCRIBE_STRUCT(ApiListRequest, (Paging), (name, module, function, status))

struct ListedApi {
    std::int64_t id = 0;
    std::int64_t workflowId = 0;
    bool enabled = false;
    std::string project;
    std::string name;
    std::string user;
    std::string module;
    std::string function;
    std::string method;
    std::string path;
    std::string url;
    std::string whitelistIps;
    base::Time createAt;
    base::Time updateAt;
};
BOOST_DESCRIBE_STRUCT(ListedApi, (),
                      (id, workflowId, enabled, project, name, user, module, function, method, path, url, whitelistIps,
                       createAt, updateAt))

struct SocketListRequest : Paging {
    std::string name;
    std::string host;
    std::string port;
};
BOOST_DESCRIBE_STRUCT(SocketListRequest, (Paging), (name, host, port))

struct CronListRequest : Paging {
    std::string name;
    std::string status;
};
BOOST_DESCRIBE_STRUCT(CronListRequest, (Paging), (name, status))

struct ListedCron {
    std::int64_t id = 0;
    std::int64_t workflowId = 0;
    bool enabled = false;
    bool paused = false;
    std::string name;
    std::string user;
    std::string cron;
    base::Time createAt;
    base::Time updateAt;
};
BOOST_DESCRIBE_STRUCT(ListedCron, (), (id, workflowId, enabled, paused, name, user, cron, createAt, updateAt))

struct Id {
    std::int64_t id = 0;
};
BOOST_DESCRIBE_STRUCT(Id, (), (id))

struct NodeCount {
    std::string instId;
    std::string name;
    std::int64_t count = 0;
};
BOOST_DESCRIBE_STRUCT(NodeCount, (), (instId, name, count))

struct WorkflowCounts {
    std::int64_t workflow = 0;
    std::int64_t workflowSuccess = 0;
    std::int64_t workflowError = 0;
    std::vector<NodeCount> appInsts;
};
BOOST_DESCRIBE_STRUCT(WorkflowCounts, (), (workflow, workflowSuccess, workflowError, appInsts))

struct ExecutionUid {
    std::string executionUid;
    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(ExecutionUid, (), (executionUid))

struct Person {
    std::string name;
};
BOOST_DESCRIBE_STRUCT(Person, (), (name))

struct LeavingPerson : Person {
    bool isDeleted = false;  // with the account go its own projects
};
BOOST_DESCRIBE_STRUCT(LeavingPerson, (Person), (isDeleted))

// Runs `work` for a route that tells its caller only that it failed; the details go into the cause.
template <class Work>
auto WithoutErrorMessage(const Work& work) {
    try {
        return work();
    } catch (const base::Error& error) {
        throw base::Error(kInternal, std::string(kInternal), std::string(error.what()) + " " + error.Cause());
    }
}

std::optional<bool> IsEnabled(const std::string& status) {
    if (status != "true" && status != "false") return std::nullopt;
    return status == "true";
}

}  // namespace

void WorkflowListsApi::Register(Routes& routes) {
    RegisterLists(routes);
    RegisterRelations(routes);
}

void WorkflowListsApi::RegisterLists(Routes& routes) {
    routes.Post("/workflow/list", Right::Read, [this](const Caller& caller, const WorkflowListRequest& request) {
        auto page = workflows_.GetWorkflowList(
            {.project = caller.project,
             .keyword = request.keyword,
             .created = {request.beginTime, request.endTime},
             .enabled = request.enabled == -1 ? std::nullopt : std::optional(request.enabled != 0),
             .triggerApps = request.triggerApps,
             .engine = request.engine,
             .limit = request.limit,
             .offset = request.offset});
        std::vector<std::int64_t> ids;
        for (const workflows::WorkflowItem& item : page.list) ids.push_back(item.id);
        auto commands = voice_assistant_.GetCommands(ids);
        commands.merge(bot_commands_.GetKeywords(ids));
        const bool are_paused = accounts::IsDeserted(databases_, caller.project);
        WorkflowListAnswer answer{.total = std::min(page.total, kMaxCounted)};
        for (workflows::WorkflowItem& item : page.list) {
            // The address of an API is no secret; any other token admits whoever knows it.
            if (!caller.MayWrite() && !types_.Traits(item.triggerApp).api) Mask(item.triggerToken);
            const std::string url =
                TriggerUrl(settings_, forms_, types_.Traits(item.triggerApp), item.id, item.triggerToken);
            answer.list.push_back({.id = item.id,
                                   .name = item.name,
                                   .user = item.user,
                                   .desc = item.desc,
                                   .enabled = item.enabled,
                                   .agentEnabled = item.agentEnabled,
                                   .triggerApp = item.triggerApp,
                                   .triggerToken = url.empty() ? commands[item.id] : url,
                                   .triggerUrl = url,
                                   .engine = item.engine,
                                   .problem = item.enabled ? ProblemOfStart(item.triggerApp, item.id) : "",
                                   .paused = are_paused && item.enabled && triggers::StartsByTheClock(item.triggerApp),
                                   .notInCluster = item.enabled && IsNotInCluster(item.triggerApp),
                                   .createAt = item.createAt,
                                   .updateAt = item.updateAt});
        }
        const auto project = caller.project.empty() ? accounts_.projects.GetDefaultProject(caller.user)
                                                    : accounts_.projects.GetProjectByUuid(caller.project);
        if (project) {
            answer.defaultProjectUuid = project->uuid;
            answer.defaultProjectName = project->name;
        }
        return Ok(answer);
    });

    routes.Get("/workflow/start_problem/:id", Right::Read, [this](const Caller& caller, const Id& request) {
        const auto workflow = workflows_.GetWorkflowByProject(request.id, caller.project);
        if (!workflow) throw base::Error(base::codes::kNotExist);
        const auto next = triggers::NextStart(databases_, workflow->id);
        return Ok(json::Object{{"problem", workflow->enabled ? ProblemOfStart(workflow->triggerApp, workflow->id) : ""},
                               {"notInCluster", workflow->enabled && IsNotInCluster(workflow->triggerApp)},
                               {"nextStart", next ? base::Rfc3339(*next) : ""}});
    });

    routes.Post("/workflow/api_module_list", Right::Read, [this](const Caller& caller) {
        return Ok(json::Object{{"list", json::ToValue(published_apis_.GetAPIModuleList(caller.project))}});
    });

    routes.Post("/workflow/api_list", Right::Read, [this](const Caller& caller, const ApiListRequest& request) {
        const auto page = published_apis_.GetAPIListV2({.project = caller.project,
                                                        .name = request.name,
                                                        .module = request.module == "all" ? "" : request.module,
                                                        .function = request.function,
                                                        .enabled = IsEnabled(request.status),
                                                        .limit = request.limit,
                                                        .offset = request.offset});
        std::vector<ListedApi> list;
        for (const workflows::API& api : page.list) {
            const std::string path = "/v1/api/" + api.project + "/" + api.module + "/" + api.function;
            list.push_back({.id = api.id,
                            .workflowId = api.workflowId,
                            .enabled = api.enabled,
                            .project = api.project,
                            .name = api.name,
                            .user = api.user,
                            .module = api.module,
                            .function = api.function,
                            .method = api.method,
                            .path = path,
                            .url = ApiUrl(settings_, path),
                            .whitelistIps = api.whitelistIps,
                            .createAt = api.createAt,
                            .updateAt = api.updateAt});
        }
        return List(page.total, list);
    });

    routes.Post("/workflow/cron_list", Right::Read, [this](const Caller& caller, const CronListRequest& request) {
        const auto page = triggers::GetCrontabList(databases_, {.project = caller.project,
                                                                .name = request.name,
                                                                .enabled = IsEnabled(request.status),
                                                                .limit = request.limit,
                                                                .offset = request.offset});
        const bool are_paused = accounts::IsDeserted(databases_, caller.project);
        std::vector<ListedCron> list;
        for (const triggers::Crontab& row : page.list)
            list.push_back({.id = row.id,
                            .workflowId = row.workflowId,
                            .enabled = row.enabled,
                            .paused = are_paused && row.enabled,
                            .name = row.name,
                            .user = row.user,
                            .cron = row.cron,
                            .createAt = row.createAt,
                            .updateAt = row.updateAt});
        return List(page.total, list);
    });

    routes.Post("/workflow/socket_list", Right::Read, [this](const Caller& caller, const SocketListRequest& request) {
        if (settings_.isCloudQuenriftHost) throw base::Error(kPermissionDenied);
        auto page = triggers::GetSocketList(databases_, {.project = caller.project,
                                                         .name = request.name,
                                                         .host = request.host,
                                                         .port = request.port,
                                                         .limit = request.limit,
                                                         .offset = request.offset});
        for (triggers::Socket& socket : page.list) socket.type = socket.type == "udp" ? "UDP" : "TCP";
        return List(page.total, page.list);
    });
}

bool WorkflowListsApi::IsNotInCluster(const std::string& trigger_app) const {
    return settings_.IsCluster() && trigger_app == triggers::kDaemonNode;
}

// "" for a start at which nothing can fail between its messages.
std::string WorkflowListsApi::ProblemOfStart(const std::string& trigger_app, std::int64_t workflow_id) {
    if (!types_.Traits(trigger_app).stays || IsNotInCluster(trigger_app)) return {};
    return trigger_app == triggers::kDaemonNode ? triggers::GetDaemonProblem(databases_, workflow_id)
                                                : triggers::GetListenerProblem(cache_, workflow_id);
}

void WorkflowListsApi::RegisterRelations(Routes& routes) {
    routes.Get("/workflow/statistic/:id", Right::Read, [this](const Caller& caller, const Id& request) {
        if (request.id <= 0) throw caller.Refusal(kInvalidParams, "invalid_request_param");
        const auto document = WithoutErrorMessage([&] { return workflows_.GetWorkflowData(request.id); });
        if (!document) throw base::Error(kInternal);
        if (document->project != caller.project) throw base::Error(kPermissionDenied);

        runs::StatusCounts ended = archive_.runCounts.CountEverEnded(caller.project, request.id);
        WorkflowCounts counts;
        counts.workflowSuccess = ended[runs::Status::Done];
        counts.workflowError = ended[runs::Status::Error];
        counts.workflow = counts.workflowSuccess + counts.workflowError;
        std::vector<std::string> node_ids;
        for (const workflows::AppData& app : document->apps) node_ids.push_back(app.instId);
        const std::vector<std::int64_t> ran = archive_.nodeFigures.GetAppInstCnt(request.id, node_ids);
        for (std::size_t at = 0; at < node_ids.size(); ++at)
            counts.appInsts.push_back({node_ids[at], document->apps[at].name, ran[at]});
        return Ok(counts);
    });

    routes.Get("/workflow/relation_graph", Right::Read, [this](const Caller& caller) {
        if (caller.project.empty())
            throw caller.Refusal(kInvalidParams, "invalid_request_param", "project is required");
        return Ok(workflows::GetWorkflowRelationGraph(databases_, types_, caller.project));
    });

    routes.Post("/workflow/naming_person", Right::Read, [this](const Caller& caller, const Person& request) {
        json::Array list;
        for (const auto& [id, name] : workflows::GetWorkflowsNaming(databases_, types_, caller.project, request.name))
            list.push_back({{"id", id}, {"name", name}});
        return Ok(json::Object{{"list", std::move(list)}});
    });

    // Those of all projects. Whoever is no member of one learns only how many there are.
    routes.Post(
        "/workflow/naming_account", Right::Administrator, [this](const Caller& caller, const LeavingPerson& request) {
            const auto projects = databases_.Main().Read([&](storage::Connection& connection) {
                return connection.Select<accounts::Project>(
                    "where uuid in (select project from workflow) and (?=0 or `user`<>?) order by id",
                    request.isDeleted, request.name);
            });
            const std::string silenced = accounts::GetSilencedProjects(databases_, request.name);
            json::Array names;
            std::size_t others = 0;
            for (const accounts::Project& project : projects) {
                if (silenced.find(project.uuid) != std::string::npos) continue;
                const auto found = workflows::GetWorkflowsNaming(databases_, types_, project.uuid, request.name);
                if (!accounts_.projects.GetProjectMemberRow(project.uuid, caller.user)) others += found.size();
                else
                    for (const auto& workflow : found) names.push_back(json::Value(workflow.name));
            }
            return Ok(json::Object{{"names", std::move(names)}, {"others", others}});
        });

    routes.Get("/workflow/execution_relation", Right::Read, [this](const Caller& caller, const ExecutionUid& request) {
        if (request.executionUid.empty())
            throw caller.Refusal(kInvalidParams, "invalid_request_param", "execution_uid is required");
        return Ok(WithoutErrorMessage(
            [&] { return runs::GetExecutionRelationGraph(databases_, caller.project, request.executionUid); }));
    });
}

}  // namespace api
