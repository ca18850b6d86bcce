#include "api/api.h"

#include <fmt/ranges.h>
#include <sys/stat.h>

#include "accounts/accounts.h"
#include "api/accounts/account.h"
#include "api/accounts/credentials.h"
#include "api/accounts/own_account.h"
#include "api/accounts/project.h"
#include "api/accounts/role.h"
#include "api/accounts/variables.h"
#include "api/frame/cross_origin.h"
#include "api/frame/frame.h"
#include "api/frame/web_front.h"
#include "api/runs/analytics.h"
#include "api/runs/execution.h"
#include "api/runs/history.h"
#include "api/runs/webhook.h"
#include "api/workflows/mcp.h"
#include "api/workflows/published.h"
#include "api/workflows/workflow.h"
#include "api/workflows/workflow_lists.h"
#include "api/workflows/workflow_versions.h"
#include "api/workspace/snippets.h"
#include "base/log.h"

std::span<const base::EmbeddedFile> EditorFiles();

namespace api {

namespace {

// Differs for every build and every replaced program file.
std::string ProgramMark(const std::string& version) {
    struct stat program;
    if (stat("/proc/self/exe", &program) != 0) return version;
    return version + "|" + std::to_string(program.st_size) + "|" + std::to_string(program.st_mtime);
}

}  // namespace

struct Api::State {
    explicit State(const Services& given) : services(given) {
        ownAccount.Register(routes);
        accounts.Register(routes);
        roles.Register(routes);
        projects.Register(routes);
        workflows.Register(routes);
        workflowLists.Register(routes);
        workflowVersions.Register(routes);
        variables.Register(routes);
        credentials.Register(routes);
        executions.Register(routes);
        history.Register(routes);
        analytics.Register(routes);
        webHooks.Register(routes);
        published.Register(routes);
        mcp.Register(routes);
        snippets.Register(routes);
    }

    Services services;
    WebFront front{EditorFiles(), ProgramMark(services.version), services.settings};
    Sessions sessions{services.sessions, services.accounts.users};
    Frame frame{services, sessions};
    Routes routes;

    OwnAccountApi ownAccount{services.settings, services.accounts, sessions};
    AccountApi accounts{services.settings, services.accounts, sessions};
    RoleApi roles{services.accounts.roles, services.accounts.menus};
    ProjectApi projects{services.settings, services.accounts.projects, services.cache};
    PublishedApi published{services.settings, services.triggerTokens, services.runs};
    WorkflowApi workflows{services.settings,  services.catalogues, services.accounts, services.nodeTypes,
                          services.workflows, services.saver,      services.runs,     published};
    WorkflowListsApi workflowLists{services.settings,  services.databases,     services.accounts,
                                   services.workflows, services.publishedApis, services.archive};
    WorkflowVersionsApi workflowVersions{services.workflows, services.saver};
    VariableApi variables{services.accounts.envVars, services.localVariables, services.workflows};
    CredentialApi credentials{services.accounts.credentials};
    ExecutionApi executions{services.runs};
    HistoryApi history{services.settings, services.accounts.configs, services.archive, services.runs};
    AnalyticsApi analytics{services.workflows, services.archive};
    WebHookApi webHooks{services.runs};
    McpApi mcp{services.settings, services.triggerTokens, services.mcpServers, services.runs};
    SnippetApi snippets{services.settings,  services.snippets,       services.snippetUses,
                        services.workflows, services.accounts.usage, services.scripts};
};

Api::Api(const Services& services) : state_(std::make_unique<State>(services)) {
    base::log::Info("public routes: {}", fmt::join(state_->routes.PublicRoutes(), ", "));
}

Api::~Api() = default;

void Api::Handle(http::Request request, http::Answer answer) {
    if (auto preflight = AnswerPreflight(request)) return answer.Send(std::move(*preflight));
    http::Headers headers = CrossOriginHeaders(request);

    if (!WebFront::Owns(request.path))
        if (auto match = state_->routes.Find(request.method, request.path))
            return state_->frame.Serve(std::move(*match), std::move(request), std::move(answer), std::move(headers));

    http::Response response;
    if (WebFront::Owns(request.path)) response = state_->front.Answer(request);
    else response.status = 404;
    for (const auto& [name, value] : headers.Fields()) response.headers.Add(name, value);
    answer.Send(std::move(response));
}

bool Api::AllowsLargeBody(const http::Request& head) const {
    const auto match = state_->routes.Find(head.method, head.path);
    return match && (match->route.right != Right::Public || match->route.flags.largeBody);
}

http::Response Api::Lost() {
    http::Response response;
    response.headers.Add("Content-Type", "application/json; charset=utf-8");
    response.body = ErrorBody(base::codes::kInternal, base::codes::kInternal);
    return response;
}

}  // namespace api
