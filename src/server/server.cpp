/*
 * Builds the server from its parts, puts HTTP in front of them and takes them down in order.
 * Construction opens the databases, settles how scripts get system users, makes the first rows and
 * takes the port; Start then puts stored workflows in order, starts the services and lets requests
 * in. A request goes from http to api, which works on the services in assembly. The settings are
 * the caller's own object, so a port chosen here is seen there. The parts hold references to one
 * another, which makes the order of the members in Parts matter.
 */
#include "server/server.h"

#include <unistd.h>

#include <atomic>
#include <csignal>

#include "accounts/data_owners.h"
#include "accounts/users.h"
#include "api/api.h"
#include "api/frame/authentication/session_store.h"
#include "base/workers.h"
#include "config/secrets.h"
#include "http/server.h"
#include "runs/deleted_projects.h"
#include "runs/left_tests.h"
#include "scripts/runner.h"
#include "server/agent_api.h"
#include "server/assembly.h"
#include "state/locks.h"
#include "state/membership.h"
#include "state/unavailable.h"
#include "versions/early_versions.h"
#include "versions/version.h"
#include "workflows/workflow_saver.h"
#include "workspace/bundle.h"

namespace server {
namespace {

constexpr int kMaxWorkers = 256;
constexpr std::uint16_t kFirstPort = 9981;
constexpr std::uint16_t kLastPort = 10080;

// The functions keep a reference to the API, so it must outlive the HTTP server that gets these
// settings; Parts declares api before http for that. Without HTTPS both file names stay empty.
http::Settings HttpSettings(const config::CmdFlag& settings, const api::Api& api) {
    http::Settings http;
    if (settings.ServesHttps()) {
        http.certificateFile = settings.httpsCertFile;
        http.keyFile = settings.httpsKeyFile;
    }
    http.allowsLargeBody = [&api](const http::Request& head) { return api.AllowsLargeBody(head); };
    http.readsInPlace = [&api](const http::Request& head) { return api.ReadsInPlace(head); };
    http.takesBody = [&api](const http::Request& head) { return api.TakesBody(head); };
    http.lost = api::Api::Lost;
    return http;
}

// What the rows say of other living processes is still true.
void ResetWorkflowsIfAlone(Assembly& assembly) {
    if (assembly.state->membership->IsAlone()) assembly.workflows.store.ResetAllWorkflow();
}

// Throws what has ended a start. An outage names the address to see to.
[[noreturn]] void Fail(const config::CmdFlag& settings) try { throw; } catch (const storage::Unavailable& outage) {
    // The bare throw above needs an exception that is being handled, so this function may be
    // called only from a catch block. Whatever is neither kind of outage passes through unchanged.
    throw FailureOf(outage, settings);
} catch (const state::Unavailable& outage) {
    throw FailureOf(outage, settings);
}

}  // namespace

struct Server::Parts {
    // Expects the working folder to be the program's folder already, since it hands current_path
    // to the assembly. The databases are opened first and then passed to WithSecrets, so the
    // secrets are settled before the assembly is built.
    Parts(config::CmdFlag& flag, const std::string& program_folder, const std::string& launch_folder)
        : settings(flag),
          assembly(flag, WithSecrets(OpenDatabases(flag), flag, program_folder), std::filesystem::current_path(),
                   {config::SecretsFile(launch_folder)}) {
        assembly.scripts.runner.MoveEarlierFolders();
        // Must come before Seed: a first start is recognised by a database without users, and Seed
        // makes the first accounts.
        SettleScriptUser(program_folder);
        // Processes that start together on an empty database would each make the first rows.
        const state::LockHandle seeding =
            flag.HasSchedulingRole() ? assembly.state->locks->WaitForLock("Seed") : nullptr;
        // The lock taken above is held to the end of this constructor, so it covers the product
        // version as well. Without the scheduling role the handle is null and nothing is waited
        // for.
        assembly.accounts.Seed();
        if (flag.HasSchedulingRole()) versions::InitProductVersion(*assembly.databases);
        assembly.upgrade.OnRestart([this] {
            // Set before the signal is sent: Run wakes up from the signal and asks WantsRestart
            // straight away, and would otherwise take this for a plain end.
            wantsRestart = true;
            ::kill(::getpid(), SIGTERM);
        });
        agentApi.Open(api);
        assembly.agents.api = &agentApi;
    }

    void SettleScriptUser(const std::string& program_folder) {
        const bool is_root = ::geteuid() == 0;
        // The tests stand in this order so that the database is asked only for a standalone server
        // that runs as root.
        const bool is_first_start = is_root && !settings.IsCluster() && !accounts::HasUsers(assembly.databases->Main());
        config::SettleScriptUser(settings, program_folder, is_first_start,
                                 [this] { return assembly.scripts.runner.CanSwitchUsers(); });
        // With the setting off the start goes on with warnings at most; with it on, a server
        // without root refuses to start.
        if (!settings.enableScriptUser) return WarnOfScripts(is_root);
        // Scripts that were to be kept apart must not share the server's system user unnoticed.
        if (!is_root)
            base::ThrowInternal(
                "EnableScriptUser is on in conf/app.conf, but only a server that runs as root can give scripts system "
                "users of their own: remove that line, or start the server as root. See docs/operating.md");
    }

    void WarnOfScripts(bool is_root) {
        if (settings.enableDocker)
            base::log::Warning(
                "EnableDocker is on without EnableScriptUser: scripts that have no container, such as those in Lua, "
                "may reach the container engine, and through it the whole machine. See docs/operating.md");
        // Root can't be shut out by paths: it reaches the service manager, for one.
        if (is_root)
            base::log::Warning(
                "People's scripts run as root: whoever has an account can take over this machine. Set EnableScriptUser "
                "= true in conf/app.conf, or run the server as another system user. See docs/operating.md");
    }

    void Listen() {
        const auto wanted = static_cast<std::uint16_t>(settings.port);
        // A cloud host gets a range of just the wanted port, so there is no other to fall back on.
        // Elsewhere the range is 9981 to 10080, which is 100 ports.
        const auto port = settings.isCloudQuenriftHost ? http.Listen(wanted, wanted, wanted)
                                                       : http.Listen(wanted, kFirstPort, kLastPort);
        if (port == wanted) return;
        // If 8080 was wanted and Listen returns 9981, the settings now say 9981 and the public
        // address is made again from that. Run prints this address and opens the browser with it.
        settings.port = port;
        settings.UpdatePublicHost();
    }

    // A reference to the object that Run owns, which must outlive the server.
    config::CmdFlag& settings;
    // Declared before assembly and so destroyed after it, because assembly.agents keeps a pointer
    // to it.
    AgentApi agentApi;
    Assembly assembly;
    // Both periodic tasks use the assembly, so they are declared after it and end before it.
    base::PeriodicTask deletedProjects{
        "stop fast runs of deleted projects", std::chrono::seconds(2),
        [this](const std::stop_token&) { assembly.runs.deletedProjects.StopFastRuns(); }};
    base::PeriodicTask leftTests{"stop the tests of former members", std::chrono::seconds(2),
                                 [this](const std::stop_token&) { assembly.runs.leftTests.StopHere(); }};
    // A cluster keeps sessions in the state's cache, a standalone server in the folder "session"
    // below the working folder. The API refers to this object, so it has to come first.
    std::unique_ptr<api::SessionStore> sessions =
        settings.IsCluster() ? api::CachedSessions(*assembly.state->cache) : api::FileSessions("session");
    api::Api api{{.settings = settings,
                  .catalogues = assembly.catalogues,
                  .databases = *assembly.databases,
                  .state = *assembly.state,
                  .client = assembly.client,
                  .accounts = assembly.accounts,
                  .scripts = assembly.scripts,
                  .workflows = assembly.workflows,
                  .runs = assembly.runs,
                  .workspace = assembly.workspace,
                  .ai = assembly.ai,
                  .agents = assembly.agents,
                  .chat = assembly.chat,
                  .upgrade = assembly.upgrade,
                  .sessions = *sessions,
                  .version = versions::CurrentVersion()}};
    // Atomic because the restart callback may run on another thread than the one that reads this
    // in Run.
    std::atomic<bool> wantsRestart = false;
    base::Workers workers{"http", kMaxWorkers};
    // Declared last, so it is destroyed first, while the workers and the API that it refers to
    // still exist.
    http::Server http{HttpSettings(settings, api), workers, [this](http::Request request, http::Answer answer) {
                          api.Handle(std::move(request), std::move(answer));
                      }};
};

Server::Server(config::CmdFlag& settings, const std::string& program_folder, const std::string& launch_folder) try
    : parts_(std::make_unique<Parts>(settings, program_folder, launch_folder)) {
    parts_->Listen();
} catch (...) {
    // The members are gone once a constructor's handler runs, so only the parameter may be used
    // here, not parts_. The destructor doesn't run for a failed construction either.
    Fail(settings);
}

// The body runs while all parts still exist, HTTP among them, so waiting callers can get their
// answers. Only afterwards do the parts go, in reverse order of declaration.
Server::~Server() {
    parts_->assembly.engine.Drain();
    parts_->assembly.runs.live.AnswerCallers();
    // Their tools call the API.
    parts_->assembly.agents.Stop();
    parts_->agentApi.Close();
    parts_->assembly.scripts.runner.StopAll();
    // Comes after the runs are drained and the scripts stopped, so that the rows are reset when
    // this process has finished with them.
    ResetWorkflowsIfAlone(parts_->assembly);
}

void Server::Start() try {
    Assembly& assembly = parts_->assembly;
    ResetWorkflowsIfAlone(assembly);
    assembly.workflows.saver.DisableOrphans();  // before their schedules catch up on missed times
    assembly.workflows.saver.KeepEarlierStarts();
    assembly.workflows.store.MendStoreInDb();
    assembly.Start();
    assembly.accounts.dataOwners.Follow();
    // The port has been taken since the constructor, but requests are answered only from here,
    // when the services have started.
    parts_->http.Start();
} catch (...) {
    Fail(parts_->settings);
}

bool Server::WantsRestart() const { return parts_->wantsRestart; }

bool Server::HasInitialPassword() try {
    const auto administrator = parts_->assembly.accounts.users.GetUser(accounts::kBuiltInAdministrator);
    // Without a built-in administrator the answer is false, as there is no password to warn about.
    return administrator && parts_->assembly.accounts.users.HasInitialPassword(*administrator);
} catch (const base::Error& error) {
    // The server is in use by now, and outlives an outage of its database.
    base::log::Warning("The administrator's password can't be checked: {} {}", error.what(), error.Cause());
    // False only keeps the notice from being printed; the server goes on.
    return false;
}

}  // namespace server
