#include "api/workflows/workflow.h"

#include <algorithm>

#include "accounts/accounts.h"
#include "accounts/projects/configs.h"
#include "accounts/projects/projects.h"
#include "accounts/user.h"
#include "accounts/users.h"
#include "agents/places/node_folders.h"
#include "api/frame/routes.h"
#include "api/workflows/agent_input.h"
#include "api/workflows/go_plugins.h"
#include "api/workflows/lost_tools.h"
#include "api/workflows/published.h"
#include "api/workflows/read_document.h"
#include "api/workflows/secrets.h"
#include "api/workflows/source.h"
#include "api/workflows/trigger_url.h"
#include "base/log/log.h"
#include "base/text/characters.h"
#include "chat/messages/run_chats.h"
#include "config/settings.h"
#include "runs/runs.h"
#include "triggers/daemons/daemon.h"
#include "workflows/document/graph.h"
#include "workflows/document/live_start.h"
#include "workflows/document/verify.h"
#include "workflows/workflow_saver.h"
#include "workspace/serverless/deployments.h"

namespace api {

namespace {

using base::codes::kInvalidParams;
using base::codes::kNotExist;
using base::codes::kPermissionDenied;
using workflows::AppData;
using workflows::NodeTypes;
using workflows::Workflow;
using workflows::WorkflowData;

struct WorkflowId {
    std::int64_t id = 0;
};
BOOST_DESCRIBE_STRUCT(WorkflowId, (), (id))

struct WorkflowIds {
    std::vector<std::int64_t> ids;
};
BOOST_DESCRIBE_STRUCT(WorkflowIds, (), (ids))

// The hosted service's templates; here it has no effect.
struct PublishRequest {
    std::int64_t id = 0;
    std::string lang;
};
BOOST_DESCRIBE_STRUCT(PublishRequest, (), (id, lang))

struct RunRequest {
    std::int64_t id = 0;
    std::optional<std::string> data;  // an empty text is data, too
};
BOOST_DESCRIBE_STRUCT(RunRequest, (), (id, data))

// Beside a document: the `currentVersion` from which it comes with its `currentDigest`, and whether the workflow was on
// then.
struct Origin {
    std::optional<std::int64_t> version;
    std::optional<std::string> digest;
    std::optional<bool> wasEnabled;
};
BOOST_DESCRIBE_STRUCT(Origin, (), (version, digest, wasEnabled))

struct WantedState {
    std::int64_t id = 0;
    std::optional<bool> enabled;          // without it, the switch turns
    std::optional<std::int64_t> version;  // the `currentVersion` that the caller has seen
    std::optional<std::string> digest;    // its `currentDigest`
};
BOOST_DESCRIBE_STRUCT(WantedState, (), (id, enabled, version, digest))

struct Created {
    std::int64_t id = 0;
    bool enabled = false;
    std::string triggerUrl;
};
BOOST_DESCRIBE_STRUCT(Created, (), (id, enabled, triggerUrl))

struct Started {
    std::string uid;
};
BOOST_DESCRIBE_STRUCT(Started, (), (uid))

struct EngineChoice {
    std::string label;
    std::string value;
    std::string desc;
};
BOOST_DESCRIBE_STRUCT(EngineChoice, (), (label, value, desc))

// The kind that counts as the test's trigger. A test may name another start than the live one, to begin there.
std::string TestedTrigger(const WorkflowData& document, const NodeTypes& types) {
    const auto named = std::ranges::find(document.apps, document.startAppInstId, &AppData::instId);
    if (named != document.apps.end() && types.Traits(named->template_).starts) return named->template_;
    return workflows::LiveStart(document, types)->template_;
}

bool SuitsFast(const WorkflowData& document, const NodeTypes& types) {
    return std::ranges::all_of(document.apps, [&](const AppData& app) { return workflows::SuitsFast(app, types); });
}

Workflow GetOwn(workflows::Workflows& workflows, const Caller& caller, std::int64_t id) {
    auto workflow = workflows.GetWorkflow(id);
    if (!workflow) throw base::Error(kNotExist);
    if (workflow->project != caller.project) throw base::Error(kPermissionDenied);
    return *std::move(workflow);
}

// A call of the workflow's own address, as the caller would have sent it.
http::Request CallOf(const Workflow& workflow, const http::Request& request, const std::string& data) {
    const std::string_view token = workflow.triggerToken;
    const std::size_t blank = token.find(' ');
    http::Request call;
    call.method = token.substr(0, blank);
    call.path = token.substr(blank + 1);
    if (call.method == "POST") call.body = data;
    call.headers = request.headers;
    call.peer = request.peer;
    call.peerPort = request.peerPort;
    return call;
}

}  // namespace

void WorkflowApi::Register(Routes& routes) {
    RegisterChanges(routes);
    RegisterRuns(routes);
}

WorkflowData WorkflowApi::Read(const Caller& caller, const http::Request& request) const {
    WorkflowData document = ReadDocument(request.body, caller, types_, custom_apps_, catalogues_);
    document.name = base::Composed(document.name);
    if (!caller.IsPerson()) agents::CheckNodeFolders(places_, "", caller.project, document, {});
    return document;
}

Result WorkflowApi::Create(const Caller& caller, const http::Request& request) {
    WorkflowData document = Read(caller, request);
    const Workflow workflow = WithErrorMessage(
        [&] { return saver_.CreateWorkflow(caller.lang, caller.project, caller.user, std::move(document)); });
    json::Object answer = json::ToValue(Created{workflow.id, workflow.enabled,
                                                TriggerUrl(settings_, forms_, types_.Traits(workflow.triggerApp),
                                                           workflow.id, workflow.triggerToken)})
                              .as_object();
    // Agents remember the version, which they look for at the end.
    if (caller.IsAgent()) answer.emplace("currentVersion", workflow.currentVersion);
    else answer.emplace("currentDigest", workflow.md5);
    return Ok(answer);
}

void WorkflowApi::RegisterChanges(Routes& routes) {
    routes.Post("/workflow/create", Right::Write,
                [this](const Caller& caller, const http::Request& request) { return Create(caller, request); });

    routes.Post("/workflow/modify", Right::Write,
                [this](const Caller& caller, const http::Request& request, const Origin& origin, const Reply& reply) {
                    const WorkflowData document = Read(caller, request);
                    const auto tools = lost_tools_.ToolsOf(document.workflowId);
                    const Workflow saved = WithErrorMessage([&] {
                        return saver_.ModifyWorkflow(caller.lang, caller.project, caller.user, document,
                                                     {origin.version, origin.digest, origin.wasEnabled});
                    });
                    json::Object answer;
                    if (origin.version)
                        answer = {{"currentVersion", saved.currentVersion},
                                  {"currentDigest", saved.md5},
                                  {"enabled", saved.enabled}};
                    lost_tools_.AddTo(answer, caller, saved.id, tools);
                    go_plugins_.CompileAndUpdateGoPlugin(caller, document, reply, std::move(answer));
                });

    routes.Post("/workflow/get", Right::Read, [this](const Caller& caller, const WorkflowId& request) {
        const Workflow workflow = GetOwn(workflows_, caller, request.id);
        WorkflowData document;
        try {
            document = workflows::StoredDocument(workflow);
        } catch (const base::Error& error) {
            base::log::Error("The document of workflow {} can't be read: {}", request.id, error.what());
            throw base::Error(kNotExist);
        }
        if (document.engine.empty()) document.engine = runs::kFast;
        if (!caller.MayWrite()) MaskSettings(document, types_);
        json::Object answer = json::ToValue(document).as_object();
        answer["currentVersion"] = workflow.currentVersion;
        // With the digest, a reader could try out guesses of a masked password.
        if (caller.MayWrite() && !caller.IsAgent()) answer["currentDigest"] = workflow.md5;
        return Ok(answer);
    });

    routes.Post("/workflow/enabled", Right::Write, [this](const Caller& caller, const WantedState& request) {
        const std::string project = workflows_.GetWorkflowProjectById(request.id);
        if (project.empty())
            throw base::Failure(kPermissionDenied, std::string(kPermissionDenied), base::OnPages("error.not_exist"));
        if (project != caller.project) throw base::Error(kPermissionDenied);
        if (request.enabled)
            saver_.EnabledWorkflowWithStatus(caller.project, caller.user, request.id, *request.enabled,
                                             {.version = request.version, .digest = request.digest});
        else saver_.EnabledWorkflow(caller.project, caller.user, request.id);
        return Ok();
    });

    routes.Post("/workflow/delete", Right::Write, [this](const Caller& caller, const WorkflowIds& request) {
        saver_.DeleteWorkflow(caller.project, caller.user, request.ids);
        return Ok();
    });

    routes.Post("/workflow/publish", Right::Write, [this](const Caller&, const PublishRequest&) {
        if (settings_.isCloudQuenriftHost) throw base::Error(kPermissionDenied);
        return Ok();
    });

    // Adds an example to the administrator's own project, whichever one the request works in.
    routes.Post("/workflow/import_examples", [this](const Caller& caller, const http::Request& request) {
        if (settings_.isCloudQuenriftHost) return Ok();
        if (accounts_.configs.HasExamplesImported()) throw base::Error(kPermissionDenied);
        const auto project = accounts_.projects.GetDefaultProject(accounts::kBuiltInAdministrator);
        if (!project) throw base::Error(kNotExist);
        const auto membership = accounts_.projects.GetProjectMemberRow(project->uuid, caller.user);
        Caller there = caller;
        there.project = project->uuid;
        there.projectOwner = project->user;
        there.projectPermission = membership ? membership->permission : "";
        if (!there.MayWrite()) throw caller.Refusal(kPermissionDenied, "notice_permission_deny");
        return Create(there, request);
    });

    routes.Get("/workflow/engines", Right::Read, [](const Caller&) {
        static const std::vector<EngineChoice> kEngines = {
            {"Fast Workflow", "fast",
             "Fast workflow is suitable for fast, high-volume, short-term tasks without storage"},
            {"Standard Workflow", "standard",
             "The standard workflow is suitable for long-running, persistently auditable tasks"}};
        return Ok(json::Object{{"list", json::ToValue(kEngines)}});
    });
}

// Runs the editor's document as it stands, without saving it.
void WorkflowApi::Test(const Caller& caller, const http::Request& request, const Reply& reply) {
    WorkflowData document = Read(caller, request);
    const workflows::Graph graph(document.apps);
    for (std::size_t at = 0; at < document.apps.size(); ++at) {
        document.apps[at].isInLoop = graph.inLoop[at];
        document.apps[at].exprNodeList = workflows::GetAppDataExprNodeList(document.apps[at]);
    }
    const std::string trigger = TestedTrigger(document, types_);
    if (types_.Traits(trigger).callerWaits)
        document.engine = SuitsFast(document, types_) ? runs::kFast : runs::kStandard;
    if (document.engine.empty()) document.engine = runs::kStandard;
    // The run counts for the workflow only where the caller may say so.
    if (workflows_.GetWorkflowProjectById(document.workflowId) != caller.project) document.workflowId = 0;
    runs::StartRequest start{.kind = runs::StartKind::Test,
                             .workflow = {.id = document.workflowId,
                                          .name = document.name,
                                          .project = caller.project,
                                          .owner = caller.user,
                                          .triggerApp = trigger,
                                          .engine = document.engine,
                                          .document = workflows::DocumentText(document)},
                             .executor = caller.user,
                             .byStranger = caller.byStranger,
                             .begunBy = StarterOf(caller, request.headers),
                             .startNode = document.startAppInstId,
                             .endNode = document.endAppInstId};
    if (!deployments_.Concerns(document)) return reply.Send(Ok(Started{runs_.CreateExecution(std::move(start))}));

    // Its code must first get to the cloud, which takes some seconds.
    document.project = caller.project;
    document.user = caller.user;
    document.mode = runs::kTest;
    deployments_.Deploy(std::move(document),
                        [&runs = runs_, start = std::move(start), reply](std::exception_ptr failure) {
                            try {
                                if (failure) WithErrorMessage([&] { std::rethrow_exception(failure); });
                                reply.Send(Ok(Started{runs.CreateExecution(start)}));
                            } catch (...) {
                                reply.Fail(std::current_exception());
                            }
                        });
}

void WorkflowApi::RegisterRuns(Routes& routes) {
    routes.Post("/workflow/test", Right::Write,
                [this](const Caller& caller, const http::Request& request, const Reply& reply) {
                    Test(caller, request, reply);
                });

    // Starts a stored workflow by hand. With data it starts as if its trigger had brought them.
    routes.Post("/workflow/run", Right::Write,
                [this](const Caller& caller, const http::Request& request, const RunRequest& run, const Reply& reply) {
                    const Workflow workflow = GetOwn(workflows_, caller, run.id);
                    if (!run.data) {
                        runs_.CreateExecution({.kind = runs::StartKind::ByHand,
                                               .workflow = runs::StoredWorkflow(workflow),
                                               .executor = caller.user,
                                               .byStranger = caller.byStranger,
                                               .begunBy = StarterOf(caller, request.headers)});
                        return reply.Send(Ok());
                    }
                    if (workflow.triggerApp == triggers::kDaemonNode)
                        base::ThrowInvalid(
                            "this workflow keeps a script running for as long as it is switched on: there is nothing "
                            "to start");
                    if (!workflow.enabled) throw base::Error(kNotEnabled, "workflow is disabled");
                    if (const auto& start = types_.Traits(workflow.triggerApp); !start.api || !start.callerWaits)
                        return reply.Send(Ok(Started{WithErrorMessage([&] {
                            const runs::ParentRun source = SourceOf(request.headers);
                            std::string data =
                                start.api && caller.IsAgent() ? StartDataFromAgent(*run.data) : *run.data;
                            if (caller.byStranger.value_or(false))
                                data = chats_.WithRealSender(caller.project, source.uid, workflow.triggerApp, data);
                            return runs_.CreateExecution({.kind = runs::StartKind::Trigger,
                                                          .workflow = runs::StoredWorkflow(workflow),
                                                          .data = std::move(data),
                                                          .byStranger = caller.byStranger,
                                                          .begunBy = StarterOf(caller, request.headers),
                                                          .parent = source});
                        })}));

                    // An agent looks for the steps that have failed.
                    const auto answer = [reply, names_run = caller.IsAgent()](const http::Response& told,
                                                                              const std::string& uid) {
                        json::Object result{{"sync", true}, {"body", told.body}};
                        if (names_run) result.emplace("uid", uid);
                        reply.Send(Ok(result));
                    };
                    try {
                        const std::string body = caller.IsAgent() ? BodyFromAgent(*run.data) : *run.data;
                        published_.Call(workflow, CallOf(workflow, request, body), caller, answer);
                    } catch (const base::Error& error) {
                        answer({.body = ErrorBody(error.Code(), error.what())}, "");
                    }
                });
}

}  // namespace api
