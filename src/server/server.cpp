#include "server/server.h"

#include "accounts/accounts.h"
#include "accounts/schema.h"
#include "api/api.h"
#include "api/session_store.h"
#include "base/log.h"
#include "base/workers.h"
#include "config/catalogues.h"
#include "config/secrets.h"
#include "http/server.h"
#include "state/cache.h"
#include "state/limits.h"
#include "storage/database.h"

namespace server {
namespace {

using namespace std::chrono_literals;

constexpr int kMostWorkers = 256;
constexpr std::uint16_t kFirstPort = 9981;
constexpr std::uint16_t kLastPort = 10080;

std::unique_ptr<storage::Database> OpenDatabase(const config::CmdFlag& settings) try {
    auto database = settings.IsSqlite() ? storage::OpenSqlite("quenrift.db")
                                        : storage::OpenMysql({.host = settings.mysqlHost,
                                                              .port = settings.mysqlPort,
                                                              .database = settings.mysqlDb,
                                                              .user = settings.mysqlUser,
                                                              .password = settings.mysqlPassword});
    database->Prepare(accounts::Tables());
    return database;
} catch (const base::Error& error) {
    throw DatabaseFailure(error.Code(), error.what(), error.Cause());
}

http::Settings HttpSettings(const config::CmdFlag& settings) {
    http::Settings http;
    if (settings.enableHttps) {
        http.certificateFile = settings.httpsCertFile;
        http.keyFile = settings.httpsKeyFile;
    }
    http.lost = api::Api::Lost;
    return http;
}

}  // namespace

struct Server::Parts {
    Parts(config::CmdFlag& flag, const std::string& program_folder)
        : settings(flag), databases(OpenDatabase(flag)), accounts(databases, *cache, flag) {
        config::CompleteSecrets(flag, program_folder, accounts.users.HasUsers());
        accounts.rateLimits.RefreshRateLimiter();
        if (flag.HasSchedulingRole()) {
            accounts.users.InitAdministratorPwd();
            accounts.menus.InitRBACData();
        }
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

    config::CmdFlag& settings;
    config::Catalogues catalogues;
    std::unique_ptr<state::Cache> cache = state::MemoryCache();
    state::Limits limits;
    storage::Databases databases;
    accounts::Accounts accounts;
    std::unique_ptr<api::SessionStore> sessions = api::FileSessions("session");
    api::Api api{{.settings = settings,
                  .catalogues = catalogues,
                  .cache = *cache,
                  .limits = limits,
                  .accounts = accounts,
                  .sessions = *sessions,
                  .version = QUENRIFT_VERSION}};
    base::Workers workers{"http", kMostWorkers};
    http::Server http{HttpSettings(settings), workers, [this](http::Request request, http::Answer answer) {
                          api.Handle(std::move(request), std::move(answer));
                      }};
    std::vector<base::Every> jobs;
};

Server::Server(config::CmdFlag& settings, const std::string& program_folder)
    : parts_(std::make_unique<Parts>(settings, program_folder)) {
    parts_->Listen();
}

Server::~Server() = default;

void Server::Start() {
    parts_->http.Start();
    parts_->jobs.emplace_back(3min, [this](std::stop_token) { parts_->accounts.rateLimits.RefreshRateLimiter(); });
    if (parts_->settings.HasSchedulingRole())
        parts_->jobs.emplace_back(
            30s, [this](std::stop_token stop) { parts_->accounts.usage.UpdateFileAndSnippetInfoMng(stop); });
}

bool Server::HasInitialPassword() {
    const std::string& first = parts_->settings.initPassword;
    const auto administrator = parts_->accounts.users.GetUser(accounts::kBuiltInAdministrator);
    return !first.empty() && administrator && parts_->accounts.users.HasPassword(*administrator, first);
}

}  // namespace server
