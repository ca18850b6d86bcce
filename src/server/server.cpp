#include "server/server.h"

#include "accounts/accounts.h"
#include "accounts/credentials/credentials.h"
#include "accounts/languages.h"
#include "accounts/projects/env_vars.h"
#include "accounts/schema.h"
#include "api/api.h"
#include "api/frame/session_store.h"
#include "base/log.h"
#include "base/workers.h"
#include "config/catalogues.h"
#include "config/secrets.h"
#include "engine/engine.h"
#include "http/client.h"
#include "http/server.h"
#include "nodes/nodes.h"
#include "runs/history/archive.h"
#include "runs/live/local_variables.h"
#include "runs/live/runs.h"
#include "runs/live/seen_data.h"
#include "runs/schema.h"
#include "scripts/runner.h"
#include "scripts/schema.h"
#include "state/cache.h"
#include "state/limits.h"
#include "state/locks.h"
#include "storage/database.h"
#include "triggers/schedules.h"
#include "triggers/schema.h"
#include "workflows/bindings/mcp_servers.h"
#include "workflows/bindings/published_apis.h"
#include "workflows/bindings/trigger_tokens.h"
#include "workflows/schema.h"
#include "workflows/workflow_saver.h"
#include "workflows/workflows.h"
#include "workspace/schema.h"
#include "workspace/snippets.h"

namespace server {
namespace {

using namespace std::chrono_literals;

constexpr int kMaxWorkers = 256;
constexpr std::uint16_t kFirstPort = 9981;
constexpr std::uint16_t kLastPort = 10080;

std::unique_ptr<storage::Database> OpenDatabase(const config::CmdFlag& settings) try {
    auto database = settings.IsSqlite() ? storage::OpenSqlite("quenrift.db")
                                        : storage::OpenMysql({.host = settings.mysqlHost,
                                                              .port = settings.mysqlPort,
                                                              .database = settings.mysqlDb,
                                                              .user = settings.mysqlUser,
                                                              .password = settings.mysqlPassword});
    std::vector<storage::Table> tables;
    for (const auto& part : {accounts::Tables(), workflows::Tables(), runs::Tables(), triggers::Tables(),
                             scripts::Tables(), workspace::Tables()})
        tables.insert(tables.end(), part.begin(), part.end());
    database->Prepare(tables);
    return database;
} catch (const base::Error& error) {
    throw DatabaseFailure(error.Code(), error.what(), error.Cause());
}

http::Settings HttpSettings(const config::CmdFlag& settings, const api::Api& api) {
    http::Settings http;
    if (settings.enableHttps) {
        http.certificateFile = settings.httpsCertFile;
        http.keyFile = settings.httpsKeyFile;
    }
    http.allowsLargeBody = [&api](const http::Request& head) { return api.AllowsLargeBody(head); };
    http.lost = api::Api::Lost;
    return http;
}

}  // namespace

struct Server::Parts {
    Parts(config::CmdFlag& flag, const std::string& program_folder, const std::string& launch_folder)
        : settings(flag),
          launchSettingsFile(config::SecretsFile(launch_folder)),
          databases(OpenDatabase(flag)),
          accounts(databases, *cache, flag) {
        config::CompleteSecrets(flag, program_folder, accounts.users.HasUsers());
        accounts.rateLimits.RefreshRateLimiter();
        if (flag.HasSchedulingRole()) {
            accounts.users.InitAdministratorPwd();
            accounts.menus.InitRBACData();
        }
        nodes::AddNodes(factory, {.runs = runs,
                                  .seenData = seenData,
                                  .localVariables = localVariables,
                                  .workflows = workflows,
                                  .languages = accounts.languages,
                                  .texts = catalogues,
                                  .flag = settings,
                                  .environment = accounts.envVars,
                                  .credentials = accounts.credentials,
                                  .client = client,
                                  .scripts = scripts,
                                  .snippets = snippets});
        runs.SetDriver(engine);
        archive.Watch(runs);
        saver.Bind(publishedApis);
        saver.Bind(mcpServers);
        saver.Bind(triggerTokens);
        saver.Bind(schedules);
        saver.Bind(snippetUses);
    }

    void Listen() {
        const auto wanted = static_cast<std::uint16_t>(settings.port);
        const auto port = settings.isCloudQuenriftHost ? http.Listen(wanted, wanted, wanted)
                                                       : http.Listen(wanted, kFirstPort, kLastPort);
        if (port == wanted) return;
        if (wanted != 0) base::log::Warning("Port {} is in use, switching to port {}", wanted, port);
        settings.port = port;
        settings.UpdatePublicHost();
    }

    // A job that is left out while it is at work elsewhere.
    auto WithTryLock(std::string name, std::function<void(std::stop_token)> job) {
        return [this, name = std::move(name), job = std::move(job)](std::stop_token stop = {}) {
            if (const state::LockHandle held = locks->TryLock(name)) job(std::move(stop));
        };
    }

    config::CmdFlag& settings;
    const std::filesystem::path launchSettingsFile;
    config::Catalogues catalogues;
    std::unique_ptr<state::Cache> cache = state::MemoryCache();
    state::Limits limits;
    std::unique_ptr<state::Locks> locks = state::MemoryLocks();
    storage::Databases databases;
    accounts::Accounts accounts;
    http::Client client;
    scripts::Runner scripts{databases, settings, std::filesystem::current_path(), {launchSettingsFile}};
    workspace::SnippetUses snippetUses{databases};
    workspace::Snippets snippets{databases, snippetUses, std::filesystem::current_path()};
    workflows::NodeTypes nodeTypes{NodeTypeFiles()};
    workflows::Workflows workflows{databases};
    workflows::Definitions definitions{workflows, nodeTypes};
    workflows::PublishedApis publishedApis{databases, catalogues};
    workflows::McpServers mcpServers{databases, catalogues};
    workflows::TriggerTokens triggerTokens{databases};
    workflows::WorkflowSaver saver{databases, workflows, nodeTypes};
    runs::Archive archive{databases, definitions};
    runs::Runs runs{databases, workflows, definitions, settings};
    triggers::Schedules schedules{databases, runs};
    runs::SeenData seenData{databases};
    runs::LocalVariables localVariables{databases};
    engine::Factory factory{settings.isCloudQuenriftHost};
    engine::StandardEngine engine{runs, factory, accounts.envVars, *locks, settings};
    triggers::Scheduler scheduler;
    std::unique_ptr<api::SessionStore> sessions = api::FileSessions("session");
    api::Api api{{.settings = settings,
                  .catalogues = catalogues,
                  .cache = *cache,
                  .limits = limits,
                  .databases = databases,
                  .accounts = accounts,
                  .sessions = *sessions,
                  .nodeTypes = nodeTypes,
                  .workflows = workflows,
                  .saver = saver,
                  .publishedApis = publishedApis,
                  .triggerTokens = triggerTokens,
                  .mcpServers = mcpServers,
                  .localVariables = localVariables,
                  .runs = runs,
                  .archive = archive,
                  .scripts = scripts,
                  .snippets = snippets,
                  .snippetUses = snippetUses,
                  .version = QUENRIFT_VERSION}};
    base::Workers workers{"http", kMaxWorkers};
    http::Server http{HttpSettings(settings, api), workers, [this](http::Request request, http::Answer answer) {
                          api.Handle(std::move(request), std::move(answer));
                      }};
    std::vector<base::PeriodicTask> jobs;
};

Server::Server(config::CmdFlag& settings, const std::string& program_folder, const std::string& launch_folder)
    : parts_(std::make_unique<Parts>(settings, program_folder, launch_folder)) {
    parts_->Listen();
}

Server::~Server() { parts_->scripts.StopAll(); }

void Server::Start() {
    parts_->runs.Recover();
    parts_->archive.Start(parts_->settings.HasSchedulingRole());
    parts_->http.Start();
    parts_->jobs.emplace_back(3min, [this](std::stop_token) { parts_->accounts.rateLimits.RefreshRateLimiter(); });
    if (parts_->settings.HasSchedulingRole()) {
        parts_->schedules.Start(parts_->scheduler);
        parts_->jobs.emplace_back(10s, [this](std::stop_token) { parts_->schedules.Sync(); });
        const auto sync_snippets =
            parts_->WithTryLock("SyncCodeSnippet", [this](std::stop_token) { parts_->snippets.SyncCodeSnippet(); });
        parts_->workers.Post(sync_snippets);
        parts_->jobs.emplace_back(60s, sync_snippets);
        parts_->jobs.emplace_back(30s, parts_->WithTryLock("UpdateFileAndSnippetInfoMng", [this](std::stop_token stop) {
            parts_->accounts.usage.UpdateFileAndSnippetInfoMng(stop);
        }));
    }
}

bool Server::HasInitialPassword() {
    const std::string& first = parts_->settings.initPassword;
    const auto administrator = parts_->accounts.users.GetUser(accounts::kBuiltInAdministrator);
    return !first.empty() && administrator && parts_->accounts.users.HasPassword(*administrator, first);
}

}  // namespace server
