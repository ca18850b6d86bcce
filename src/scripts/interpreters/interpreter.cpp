#include "scripts/interpreters/interpreter.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <link.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <clocale>
#include <functional>
#include <optional>

#include "base/error.h"
#include "scripts/containers/containers.h"
#include "scripts/interpreters/javascript.h"
#include "scripts/interpreters/lua.h"
#include "scripts/processes/frames.h"
#include "scripts/processes/orphans.h"
#include "scripts/processes/proc.h"
#include "scripts/processes/processes.h"
#include "scripts/processes/program_copy.h"

namespace scripts {
namespace {

constexpr int kServer = 3;
// An interpreter whose memory has grown beyond this is replaced by a fresh one.
constexpr std::int64_t kMaxResidentBytes = std::int64_t(200) << 20;

bool Answer(const Returned& returned) {
    const std::string text = json::Text(json::ToValue(returned));
    if (text.size() <= Processes::kMaxOutput) return SendFrame(kServer, text);
    return Answer({.error = fmt::format("the script has returned more than {} MiB", Processes::kMaxOutput >> 20),
                   .isSpent = true});
}

// The next job. False when the server has gone.
bool ServeOne(const std::function<Returned(const Job&)>& run) {
    Frame frame;
    if (!frame.Await(kServer)) return false;
    Returned returned;
    try {
        returned = run(json::To<Job>(json::Parse(frame.Text())));
    } catch (const base::Error& error) {
        returned.error = error.what();
    }
    returned.isSpent |= ResidentMemory(::getpid()) > kMaxResidentBytes;
    return Answer(returned);
}

// Whatever a script has started is a child of this process by the time that its parents have ended.
bool HasChildren() {
    pid_t ended = 0;
    do ended = ::waitpid(-1, nullptr, WNOHANG);
    while (ended > 0);
    return ended == 0;
}

// How many shared libraries this process has ever loaded.
unsigned long long CountLibraries() {
    unsigned long long count = 0;
    ::dl_iterate_phdr(
        [](dl_phdr_info* first, std::size_t, void* result) {
            *static_cast<unsigned long long*>(result) = first->dlpi_adds;
            return 1;
        },
        &count);
    return count;
}

// The next script must find this process as the first one did, and a module in C may have changed anything.
Returned RunLuaTidily(const Job& job) {
    const auto libraries = CountLibraries();
    Returned returned = RunLua(job);
    std::setlocale(LC_ALL, "C");
    returned.isSpent = HasChildren() || CountLibraries() != libraries;
    return returned;
}

void ServeLua() {
    ::prctl(PR_SET_CHILD_SUBREAPER, 1);
    // What a script starts must not read the scripts that come after it.
    ::fcntl(kServer, F_SETFD, FD_CLOEXEC);
    while (ServeOne(RunLuaTidily)) {
    }
}

void ServeJavaScript() {
    // Loaded with the first job, whose answer reports it if the engine isn't installed.
    std::optional<JavaScript> engine;
    while (ServeOne([&](const Job& job) { return (engine ? *engine : engine.emplace()).Run(job); }))
        if (engine) engine->Renew();
}

}  // namespace

void ServeAsInterpreter(std::span<const char* const> arguments) {
    const std::optional<Role> role = RoleOf(arguments);
    if (!role) return;
    try {
        if (role == Role::Lua) ServeLua();
        if (role == Role::JavaScript) ServeJavaScript();
        if (role == Role::Reaper) {
            RunReaper(kServer);
            RemoveContainersOfServer();
        }
    } catch (const std::exception&) {
        // The server sees the end of this process, and tells whoever waits.
    }
    ::_exit(1);
}

}  // namespace scripts
