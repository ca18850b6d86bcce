/*
 * Runs the whole life of the server process, from its arguments to its exit code. Before a server
 * start, main deals with --version and offers the arguments to the helper roles; then it records
 * in Restart how the process was launched and calls Run. Run builds one settings object from file,
 * environment and, for standalone SQLite, the command line, and the Server completes that same
 * object. Run then waits for a signal and leaves its locals to be destroyed. Failures reach main
 * as exceptions or codes, and kRestart makes it start the program anew.
 */
#include <fmt/format.h>
#include <sys/resource.h>
#include <sys/utsname.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <filesystem>

#include "ai/knowledge/document_text.h"
#include "base/allocator.h"
#include "base/error.h"
#include "base/files/files.h"
#include "base/log/log.h"
#include "config/secrets.h"
#include "nodes/html/html_search.h"
#include "nodes/sql/sql_server_driver.h"
#include "scripts/interpreters/interpreter.h"
#include "server/browser.h"
#include "server/command_line.h"
#include "server/databases.h"
#include "server/file_modes.h"
#include "server/folder_lock.h"
#include "server/panic.h"
#include "server/restart.h"
#include "server/server.h"
#include "server/shared_state.h"
#include "server/signals.h"
#include "triggers/feeds/feed_reader.h"
#include "versions/manifest.h"
#include "versions/version.h"

namespace {

// The exit codes other than 0.
constexpr int kFailedStart = 1;
constexpr int kNoHttpsFile = 255;
// Main tests for this before it could become an exit status, where -1 would be cut to eight bits
// and read as 255, the same as kNoHttpsFile.
constexpr int kRestart = -1;  // no exit: the program that lies in the folder by now takes over

// An unset variable and an empty one look the same to the caller.
std::string Variable(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

// The settings of the folder from which the server is started come before those beside the program.
std::string SettingsPath(const std::filesystem::path& launched_in, const std::string& program_folder) {
    const std::filesystem::path there = launched_in / "conf/app.conf";
    return base::ReadFile(there) ? there.native() : config::SecretsFile(program_folder);
}

// Shows the settings as they are by then, not the raw arguments: without a domain it says
// localhost, and the HTTPS paths are absolute already.
void LogCommandLine(const config::CmdFlag& settings) {
    base::log::Warning("Get cmd port:{}", settings.port);
    base::log::Warning("Get cmd domain:{}", settings.domain);
    base::log::Warning("Get cmd enable https:{}", settings.enableHttps);
    base::log::Warning("Get cmd https key file:{}", settings.httpsKeyFile);
    base::log::Warning("Get cmd https cert file:{}", settings.httpsCertFile);
}

void LogSystem() {
    utsname system{};
    uname(&system);
    base::log::Info("ARCH=>{}", system.machine);
    base::log::Info("OS=>{}", system.sysname);
    base::log::Info("PID=>{}", getpid());
}

// Every waiting caller is an open file, and the usual limit of 1024 is soon reached.
void AllowManyFiles() {
    rlimit limit{};
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
    // Raising the soft limit as far as the hard one needs no privileges.
    limit.rlim_cur = limit.rlim_max;
    setrlimit(RLIMIT_NOFILE, &limit);
}

int Fail(int code, const std::string& what) {
    base::log::Error("{}", what);
    return code;
}

int Fail(int code, const base::Error& error) {
    // An error "can't open" with the cause "no such file" is logged as "can't open: no such file";
    // without a cause the colon is left out too.
    return Fail(code, error.Cause().empty() ? error.what() : std::string(error.what()) + ": " + error.Cause());
}

int Run(std::span<const char* const> arguments, const server::Restart& restart) {
    // Whoever reads the output may go first, and not all libraries keep the signal from their sockets.
    std::signal(SIGPIPE, SIG_IGN);
    const auto launched_in = std::filesystem::current_path();
    const auto program_folder = base::ProgramFolder();
    // Comes before the settings are read, since a file closed to its own owner could not be opened
    // then. The names are kept until the log is open.
    const auto restored = server::RestoreFileModes(program_folder);
    const std::string settings_path = SettingsPath(launched_in, program_folder);
    // A settings file that can't be read counts as an empty one, so the environment can still
    // supply the settings.
    config::CmdFlag settings =
        config::InitEnv(config::SettingsFile(base::ReadFile(settings_path).value_or("")), Variable);
    // Decided while the settings hold only what file and environment gave, because the Server
    // later adds missing secrets to the same object. An empty password here means that the notice
    // must point to the secrets file.
    const std::string password_path =
        settings.initPassword.empty() ? config::SecretsFile(program_folder) : settings_path;
    const bool has_command_line = settings.mode == "standalone" && settings.IsSqlite();
    // A code from the command line ends the run at once, before the folder is locked or a database
    // opened.
    if (has_command_line)
        if (const auto code = server::ReadCommandLine(arguments, settings)) return *code;
    // A MySQL server must be protected from overload; a local SQLite file can take more steps at once.
    if (settings.IsSqlite()) settings.maxExecutionParallel = settings.maxAppInstParallel = 20;
    if (settings.domain.empty()) settings.domain = "localhost";
    settings.UpdatePublicHost();
    // Relative paths are meant from the folder of the launch, so they are resolved before the
    // working folder changes below. An empty path stays empty.
    for (std::string* file : {&settings.httpsKeyFile, &settings.httpsCertFile})
        if (!file->empty()) *file = std::filesystem::absolute(*file);
    // From here on relative paths such as logs/ and session lie in the program's folder.
    std::filesystem::current_path(program_folder);

    // InitEnv has read these by now, and child processes would inherit them. Restart copied the
    // environment earlier, so a restarted program still gets them.
    if (settings.enableScriptUser)
        for (const char* name : config::kSecretVariables) unsetenv(name);
    AllowManyFiles();
    base::ReturnFreedMemoryInBackground();
    server::GuardAgainstPanic();
    const server::EndSignals signals;
    // A runMode of "dev", for example, writes logs/dev.log with debug messages even if
    // enableDebugLog is off; "prod" needs that setting for them.
    base::log::Open(
        {.file = "logs/" + settings.runMode + ".log", .debug = settings.enableDebugLog || settings.runMode != "prod"});

    base::log::Info("Quenrift {}, commit {}", versions::CurrentVersion(), versions::Commit());
    // These findings are older than the log, so they are reported only now.
    for (const std::string& file : restored)
        base::log::Warning("{} was closed to its own owner, which is mended: a script may have done that", file);
    for (const std::string& key : settings.unusable)
        base::log::Warning("conf/app.conf: {} has a value that can't be used, which is ignored", key);
    if (has_command_line) LogCommandLine(settings);
    else if (!arguments.empty())
        base::log::Warning(
            "the command line is ignored with MySQL and in a cluster: put the settings in conf/app.conf");
    server::CheckModeSettings(settings);
    if (settings.ServesHttps() && !std::filesystem::exists(settings.httpsKeyFile))
        return Fail(kNoHttpsFile, "https key file is not exist");
    if (settings.ServesHttps() && !std::filesystem::exists(settings.httpsCertFile))
        return Fail(kNoHttpsFile, "https cert file is not exist: " + settings.httpsCertFile);
    LogSystem();

    // Declared before the server, hence destroyed after it: the folder stays locked until the
    // server has come to its end.
    const server::FolderLock lock;
    server::StoreWhatWasLeft();
    server::Server server(settings, program_folder, launched_in);
    server.Start();
    // Read after the constructor, which may have settled on another port and updated the address.
    base::log::Warning("visit address:{}", settings.publicHost);
    fmt::print("Quenrift is ready at {}\n", settings.publicHost);
    // Output to a pipe or a file is buffered in blocks, so without this the line could stay unseen
    // while the server runs.
    std::fflush(stdout);
    if (!settings.IsCluster()) server::OpenBrowser(settings.publicHost);
    // Not before, since comparing passwords takes a good part of a start.
    if (server.HasInitialPassword()) {
        fmt::print(
            "\33[1;31;47m【The account \"quenrift\" still has its first password: see InitPassword in {}】\33[0m\n",
            password_path);
        std::fflush(stdout);
    }

    base::log::Info("ending after {}", signals.Wait());
    const bool wants_restart = server.WantsRestart();
    // The server is destroyed only when Run returns, after this call. The callback therefore holds
    // a copy of the answer instead of asking the server, while restart belongs to main and
    // outlives Run.
    signals.LimitTheEnd(std::chrono::seconds(10), [wants_restart, &restart] {
        if (wants_restart) restart.Now();
    });
    return wants_restart ? kRestart : 0;
}

}  // namespace

int main(int count, char** all) {
    const auto arguments = std::span<const char* const>(all, count).subspan(1);
    if (arguments.size() == 1 && arguments[0] == std::string_view("--version")) {
        // A running server compares the whole first line with that of a new version.
        fmt::print("{} {}\ncommit {}\n", versions::CurrentVersion(), versions::PlatformKey(), versions::Commit());
        return 0;
    }
    // The start of a server goes on only when each of these five calls returns. They come before
    // settings, log and folder lock, so none of those exists yet for them.
    scripts::ServeAsInterpreter(arguments);
    nodes::sql::driver::Serve(arguments);
    nodes::ServeAsPageSearch(arguments);
    triggers::ServeAsFeedParser(arguments);
    ai::ServeAsDocumentReader(arguments);
    // Run changes the working folder and may remove secret variables, so the copies have to be
    // made here.
    const server::Restart restart(all);
    int code = kFailedStart;
    try {
        code = Run(arguments, restart);
    } catch (const server::DatabaseFailure& error) {
        // Caught ahead of base::Error, from which it derives: in the other order the exit code
        // would be 1 instead of 2.
        code = Fail(server::DatabaseFailure::kExitCode, error);
    } catch (const base::Error& error) {
        code = Fail(kFailedStart, error);
    } catch (const std::exception& error) {
        code = Fail(kFailedStart, error.what());
    }
    base::log::Close();
    // Run has returned, so its server and folder lock are gone before the new program starts.
    if (code == kRestart) restart.Now();
    return code;
}
