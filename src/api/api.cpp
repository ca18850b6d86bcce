/*
 * Owns the objects behind the HTTP interface and decides who answers a request. State builds the
 * route groups from the given services and lets each enter its handlers in one route table. Handle
 * serves requests from outside: it settles cross-origin questions, passes a matched route to the
 * frame, and otherwise answers with an editor file, the health check or a 404. Call takes requests
 * from within the program through the same table and frame, and waits for the answer. The
 * remaining queries look up a request's head in the table to tell how its body is to be treated.
 */
#include "api/api.h"

#include <fmt/ranges.h>
#include <sys/stat.h>

#include "accounts/accounts.h"
#include "agents/bundle.h"
#include "ai/bundle.h"
#include "api/accounts/account.h"
#include "api/accounts/asking_runs.h"
#include "api/accounts/belongings.h"
#include "api/accounts/credentials.h"
#include "api/accounts/github.h"
#include "api/accounts/messages.h"
#include "api/accounts/own_account.h"
#include "api/accounts/project.h"
#include "api/accounts/role.h"
#include "api/accounts/variables.h"
#include "api/agents/card_exchange.h"
#include "api/agents/cards.h"
#include "api/agents/chat.h"
#include "api/agents/external_mcp.h"
#include "api/agents/sessions.h"
#include "api/agents/skills.h"
#include "api/agents/tasks.h"
#include "api/agents/traces.h"
#include "api/ai/chat_history.h"
#include "api/ai/knowledge.h"
#include "api/ai/models.h"
#include "api/ai/web_search.h"
#include "api/chat/alerts.h"
#include "api/chat/callbacks.h"
#include "api/chat/chatbots.h"
#include "api/chat/kefu.h"
#include "api/chat/telegram.h"
#include "api/frame/authentication/cross_origin.h"
#include "api/frame/frame.h"
#include "api/frame/trials.h"
#include "api/frame/web_front.h"
#include "api/runs/analytics.h"
#include "api/runs/callers.h"
#include "api/runs/execution.h"
#include "api/runs/history.h"
#include "api/runs/repetitions.h"
#include "api/runs/webhook.h"
#include "api/system/system.h"
#include "api/workflows/custom_apps.h"
#include "api/workflows/daemons.h"
#include "api/workflows/go_plugins.h"
#include "api/workflows/lost_tools.h"
#include "api/workflows/mcp.h"
#include "api/workflows/published.h"
#include "api/workflows/templates.h"
#include "api/workflows/workflow.h"
#include "api/workflows/workflow_lists.h"
#include "api/workflows/workflow_versions.h"
#include "api/workspace/approvals.h"
#include "api/workspace/data_tables.h"
#include "api/workspace/files.h"
#include "api/workspace/forms.h"
#include "api/workspace/snippets.h"
#include "api/workspace/uploads.h"
#include "api/workspace/voice.h"
#include "base/log/log.h"
#include "chat/bundle.h"
#include "config/settings.h"
#include "http/local_answer.h"
#include "runs/bundle.h"
#include "runs/history/archive.h"
#include "scripts/bundle.h"
#include "state/bundle.h"
#include "workflows/bundle.h"
#include "workspace/bundle.h"

// Declared outside the namespace because it is defined there; inside `api` this line would name a
// different function, and linking would fail.
std::span<const base::EmbeddedFile> EditorFiles();

namespace api {

namespace {

// Differs for every build and every replaced program file.
std::string ProgramMark(const std::string& version) {
    // Size and time of change are added to the version, so version "1.4" with 1000 bytes changed
    // at second 1700000000 gives "1.4|1000|1700000000". If the file can't be examined, the version
    // alone has to do.
    struct stat program;
    if (stat("/proc/self/exe", &program) != 0) return version;
    return version + "|" + std::to_string(program.st_size) + "|" + std::to_string(program.st_mtime);
}

// In a cluster a proxy serves the editor, and asks "/" as a health check.
http::Response AnswerWithoutEditor(const http::Request& request) {
    http::Response response;
    // The method isn't looked at, so any kind of request for "/" counts as a health check.
    if (request.path == "/") {
        response.headers.Add("Content-Type", "text/plain; charset=utf-8");
        response.body = "OK";
    } else {
        response.status = 404;
    }
    return response;
}

}  // namespace

// The order of the members is the order of their construction, and each may use only those above
// it. They are destroyed from the bottom up, so a route group goes before the trials, the routes,
// the sessions and the services that it was built with.
struct Api::State {
    explicit State(const Services& given) : services(given) {
        // By now every member below is built, so the order of these calls needn't follow that of
        // the declarations. Handlers may keep a pointer to their group, which holds because State
        // stays at one place on the heap. A group that isn't registered here has no reachable
        // routes.
        ownAccount.Register(routes);
        github.Register(routes);
        accounts.Register(routes);
        belongings.Register(routes);
        roles.Register(routes);
        projects.Register(routes);
        workflows.Register(routes);
        goPlugins.Register(routes);
        workflowLists.Register(routes);
        workflowVersions.Register(routes);
        customApps.Register(routes);
        daemons.Register(routes);
        templates.Register(routes);
        variables.Register(routes);
        credentials.Register(routes);
        executions.Register(routes);
        history.Register(routes);
        repetitions.Register(routes);
        analytics.Register(routes);
        callers.Register(routes);
        webHooks.Register(routes);
        published.Register(routes);
        mcp.Register(routes);
        approvals.Register(routes);
        snippets.Register(routes);
        dataTables.Register(routes);
        messages.Register(routes);
        knowledge.Register(routes);
        webSearch.Register(routes);
        chatHistory.Register(routes);
        alerts.Register(routes);
        telegram.Register(routes);
        chatCallbacks.Register(routes);
        kefu.Register(routes);
        chatbots.Register(routes);
        models.Register(routes);
        agentChat.Register(routes);
        agentSessions.Register(routes);
        skills.Register(routes);
        agentExchange.Register(routes);
        scheduledTasks.Register(routes);
        agentCards.Register(routes);
        externalMcp.Register(routes);
        agentTraces.Register(routes);
        files.Register(routes);
        uploads.Register(routes);
        forms.Register(routes);
        voice.Register(routes);
        system.Register(routes);
    }

    // First, since nearly every member below is initialized from it. It is this member that they
    // use, not the constructor's parameter.
    Services services;
    // The mark is computed once, at construction, so replacing the program file has no effect on
    // it until a restart.
    WebFront front{EditorFiles(), ProgramMark(services.version), services.settings};
    // One object for the frame, which serves the requests, and for the three groups on accounts
    // that are handed it, so that they all work on the same sessions.
    Sessions sessions{services.sessions, services.accounts.users};
    Frame frame{services, sessions};
    // Empty until the constructor's body runs; afterwards Handle, Call and the queries on bodies
    // search it.
    Routes routes;
    // Shared by the groups that let people try something out: Go plugins, custom apps, snippets
    // and web search.
    Trials trials{services.accounts.membersAtWork};

    OwnAccountApi ownAccount{services.settings, services.accounts, sessions};
    GithubApi github{services.settings, services.client, services.accounts.users, sessions};
    AccountApi accounts{services.settings, services.accounts, sessions};
    // Passed as one structure with named fields, as so many references in a row would be easy to
    // mix up. The names must keep the order in which the structure declares them.
    BelongingsApi belongings{{.settings = services.settings,
                              .databases = services.databases,
                              .accounts = services.accounts,
                              .runs = services.runs.archive.runCounts,
                              .forms = services.workspace.forms,
                              .dataTables = services.workspace.dataTables,
                              .knowledge = services.ai.knowledgeBases}};
    RoleApi roles{services.accounts.roles, services.accounts.menus};
    // The cache is dereferenced here, and so is the node list for `system`, so both pointers must
    // be set before State is built.
    ProjectApi projects{services.settings, services.accounts.projects, services.accounts.membersAtWork,
                        services.accounts.dataOwners, *services.state.cache};
    // Stands above `workflows`, which receives it.
    PublishedApi published{services.settings, services.workflows.types, services.workflows.triggerTokens,
                           services.runs.live, services.runs.callerPlaces};
    // Needs `trials` from above and is itself handed to `workflows`, so it has to stay between the
    // two.
    GoPluginApi goPlugins{services.settings, services.workflows.types, services.scripts.goPlugins, trials};
    // A helper without routes of its own, hence missing in the constructor's list. Both
    // `workflows` and `workflowVersions` get it, so it must precede them.
    LostTools lostTools{services.databases, services.workflows.types, services.workflows.mcpServers,
                        services.agents.cards};
    WorkflowApi workflows{services.settings,
                          services.catalogues,
                          services.accounts,
                          services.workflows.types,
                          services.workflows.customApps,
                          services.workflows.store,
                          services.workflows.saver,
                          services.runs.live,
                          published,
                          services.workspace.forms,
                          services.workspace.deployments,
                          goPlugins,
                          lostTools,
                          services.agents.places,
                          services.chat.runChats};
    WorkflowListsApi workflowLists{services.settings,
                                   services.databases,
                                   *services.state.cache,
                                   services.accounts,
                                   services.workflows.types,
                                   services.workflows.store,
                                   services.workflows.publishedApis,
                                   services.runs.archive,
                                   services.workspace.forms,
                                   services.workspace.voiceAssistant,
                                   services.chat.commandLists};
    WorkflowVersionsApi workflowVersions{services.workflows.types, services.workflows.store, services.workflows.saver,
                                         lostTools};
    CustomAppApi customApps{services.accounts.projects,    services.accounts.envVars, services.workflows.types,
                            services.workflows.customApps, services.scripts.runner,   trials};
    DaemonApi daemons{services.settings, services.databases, services.accounts.projects, services.workflows.saver};
    TemplateApi templates{services.settings, services.catalogues, services.workflows};
    VariableApi variables{services.accounts.envVars, services.runs.localVariables, services.workflows.store};
    CredentialApi credentials{services.accounts.credentials};
    ExecutionApi executions{services.workflows.types, services.runs.live};
    HistoryApi history{services.settings, services.runs.archive, services.runs.live, services.agents.traces};
    RepetitionApi repetitions{services.workflows.types, services.runs.archive, services.runs.live};
    AnalyticsApi analytics{services.workflows.store, services.runs.archive};
    CallersApi callers{services.accounts.messages, services.workflows.store, services.runs.archive.runCounts,
                       services.runs.callerPlaces};
    WebHookApi webHooks{services.settings, services.runs.live, services.workspace.emailApprovals,
                        services.workspace.emailApprovalPages};
    McpApi mcp{services.settings, services.workflows.triggerTokens, services.workflows.mcpServers, services.runs.live,
               services.runs.callerPlaces};
    // Another helper without routes, handed to approvals, messages and forms, which all have to
    // come after it. It gets only a reader of the live runs, not the runs themselves.
    AskingRuns askingRuns{services.accounts, services.workflows.types, services.workflows.store,
                          services.runs.live.Reader(), services.workspace.formTasks};
    ApprovalApi approvals{services.accounts.projects, services.workspace.approvals, askingRuns};
    SnippetApi snippets{services.settings,
                        services.workspace.snippets,
                        services.workspace.snippetUses,
                        services.workflows.store,
                        services.accounts.usage,
                        services.scripts.runner,
                        trials};
    DataTableApi dataTables{services.workspace.dataTables, services.ai.documents};
    MessageApi messages{services.accounts.messages, services.accounts.projects, askingRuns};
    // As State is destroyed, this member's destructor requests a stop before its own pool of
    // indexing workers is taken down, while the services are still there.
    KnowledgeApi knowledge{services.databases, services.workflows.types, services.ai.knowledgeBases,
                           services.agents.cards};
    WebSearchApi webSearch{services.ai.webSearch, trials};
    ChatHistoryApi chatHistory{services.ai.chatHistory};
    AlertApi alerts{services.chat.alertSettings, services.chat.alertSenders};
    TelegramApi telegram{services.chat.telegram};
    // Named fields again, in the order of their declaration, to keep the four chat services apart.
    ChatCallbackApi chatCallbacks{{.bots = services.chat.bots,
                                   .wecom = services.chat.wecomKefu,
                                   .customers = services.chat.kefuMessages,
                                   .officialAccounts = services.chat.officialAccounts}};
    KefuApi kefu{services.settings, services.chat.kefuAccounts, services.workflows.store};
    ChatbotApi chatbots{services.chat.bots,     services.chat.commandLists, services.chat.figures,
                        services.chat.problems, services.chat.kefuAccounts, services.workflows.saver};
    ModelApi models{services.accounts.credentials, services.ai.llmSettings, services.ai.modelLists,
                    services.ai.completions};
    AgentChatApi agentChat{services.agents, services.ai, services.accounts.projects};
    AgentSessionApi agentSessions{services.agents};
    SkillApi skills{services.settings, services.agents};
    AgentExchangeApi agentExchange{services.agents};
    ScheduledTaskApi scheduledTasks{services.agents, services.catalogues};
    AgentCardApi agentCards{services.agents, services.ai, services.workflows.store};
    ExternalMcpApi externalMcp{services.agents};
    AgentTraceApi agentTraces{services.agents, services.accounts.users};
    FileApi files{services.workspace.files, services.accounts.usage, services.chat.bots};
    UploadApi uploads{services.workspace.uploads, services.accounts.projects, services.accounts.usage};
    FormApi forms{services.settings,        services.accounts.projects,
                  services.workspace.forms, services.workspace.formTasks,
                  services.workflows.store, askingRuns};
    VoiceApi voice{services.settings, services.accounts.configs, services.workspace.voiceAssistant};
    SystemApi system{services.settings, services.databases, *services.state.nodeList, services.upgrade};
};

// The routes can be listed here because State's constructor has already registered them. The log
// then shows at each start what is declared public, where an unintended entry can be noticed.
Api::Api(const Services& services) : state_(std::make_unique<State>(services)) {
    base::log::Info("public routes: {}", fmt::join(state_->routes.PublicRoutes(), ", "));
}

// Defined here, where State is a complete type; a std::unique_ptr can't delete one that is only
// declared.
Api::~Api() = default;

// Takes the request and the answer by value, so it can hand both on to the frame. Every path
// either sends the answer itself or moves it to Serve.
void Api::Handle(http::Request request, http::Answer answer) {
    const bool asks = IsPreflight(request);
    // A preflight is looked up by the method it asks about: OPTIONS with POST in that header finds
    // the POST route, whose flags then decide the reply. Paths of the editor skip the table, so a
    // route under such a path would never be reached from outside.
    auto match = WebFront::Owns(request.path)
                     ? std::nullopt
                     : state_->routes.Find(asks ? request.headers.Get("Access-Control-Request-Method") : request.method,
                                           request.path);
    // False when no route matches, so unknown paths don't get the treatment of routes made for
    // pages.
    const bool for_pages = match && match->route.flags.forPages;
    // Comes before anything is moved out of the request, and before the route could be served.
    if (auto preflight = AnswerPreflight(request, for_pages)) return answer.Send(std::move(*preflight));
    // Collected before the request is moved, then given to the frame or copied into the response
    // below, so that refusals carry them too.
    http::Headers headers = CrossOriginHeaders(request, for_pages);
    // The editor's pages run scripts of this server, which an answer or a file with people's words must not become.
    if (!WebFront::Owns(request.path)) headers.Add("X-Content-Type-Options", "nosniff");
    // A preflight that wasn't answered above must not run the route it merely asked about; it goes
    // on to the answers below. Serve takes over all four objects, so nothing here may touch them
    // afterwards.
    if (match && !asks)
        return state_->frame.Serve(std::move(*match), std::move(request), std::move(answer), std::move(headers));

    http::Response response;
    // Asked first, so that a cluster's server never hands out editor files here, not even for
    // paths that the front owns.
    if (state_->services.settings.IsCluster()) response = AnswerWithoutEditor(request);
    else if (WebFront::Owns(request.path)) response = state_->front.Answer(request);
    else response.status = 404;
    for (const auto& [name, value] : headers.Fields()) response.headers.Add(name, value);
    answer.Send(std::move(response));
}

// Skips what concerns browsers, namely preflights, cross-origin headers and the editor, so a path
// without a route gets a 404 at once. The member is passed on to the frame, which Handle calls
// without one.
std::optional<http::Response> Api::Call(const Member* member, http::Request request,
                                        std::chrono::steady_clock::time_point deadline, const std::stop_token& stop) {
    // Shared, because the handler may still hold its side when the wait ends by the deadline or
    // the stop token.
    const auto answer = std::make_shared<http::LocalAnswer>();
    if (auto match = state_->routes.Find(request.method, request.path))
        state_->frame.Serve(std::move(*match), std::move(request), http::Answer(answer), {}, member);
    else answer->Send({.status = 404, .headers = {}, .body = {}});
    return answer->Wait(deadline, stop);
}

// Decided from the head alone. An unknown path gets no large body; neither does a public route,
// unless it has the largeBody flag. Routes that demand a right are allowed one without the flag.
bool Api::AllowsLargeBody(const http::Request& head) const {
    const auto match = state_->routes.Find(head.method, head.path);
    return match && (match->route.right != Right::Public || match->route.flags.largeBody);
}

// Says yes unless the route has its own largeBody check and that check turns the head down. An
// unknown path therefore gives true here but false in AllowsLargeBody, so the two answers can't
// stand in for each other.
bool Api::TakesBody(const http::Request& head) const {
    const auto match = state_->routes.Find(head.method, head.path);
    // The order matters: the match is tested before its flags are read, and the check is known to
    // be set before it is called.
    return !match || !match->route.flags.largeBody || match->route.flags.largeBody(head);
}

// True only for routes declared with Body::Files; an unknown path gives false.
bool Api::ReadsInPlace(const http::Request& head) const {
    const auto match = state_->routes.Find(head.method, head.path);
    return match && match->route.body == Body::Files;
}

// Uses nothing of State, so it doesn't depend on a route or a request. The status is left as it
// is, and the failure is told by the error code in the JSON body.
http::Response Api::Lost() {
    http::Response response;
    response.headers.Add("Content-Type", "application/json; charset=utf-8");
    response.body = ErrorBody(base::codes::kInternal, base::codes::kInternal);
    return response;
}

}  // namespace api
