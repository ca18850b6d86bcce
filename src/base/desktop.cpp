/*
 * Tells from the environment whether a desktop is there, and hands addresses to xdg-open in a
 * child process. The caller learns only whether the child could be started, not whether anything
 * was shown.
 */
#include "base/desktop.h"

#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <cstdlib>
#include <cstring>
#include <thread>

#include "base/log/log.h"

extern char** environ;

namespace base {

bool HasDesktop() {
    const auto names_one = [](const char* variable) {
        const char* const value = std::getenv(variable);
        return value && *value;
    };
    return names_one("DISPLAY") || names_one("WAYLAND_DISPLAY");
}

bool OpenOnDesktop(const std::string& address) {
    // Copies, because the argument array takes pointers to mutable characters.
    std::string program = "xdg-open";
    std::string argument = address;
    char* const arguments[] = {program.data(), argument.data(), nullptr};
    // What opens outlives the server, and must receive the signals that are blocked or ignored here.
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    sigset_t signals;
    sigemptyset(&signals);
    posix_spawnattr_setsigmask(&attributes, &signals);
    // The mask has already been copied into the attributes, so the same set can now list the
    // signals to reset. An ignored signal would otherwise stay ignored across exec.
    sigaddset(&signals, SIGPIPE);
    posix_spawnattr_setsigdefault(&attributes, &signals);
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETSIGMASK | POSIX_SPAWN_SETSIGDEF);
    pid_t child = 0;
    const int failure = posix_spawnp(&child, program.c_str(), nullptr, &attributes, arguments, environ);
    posix_spawnattr_destroy(&attributes);
    // posix_spawnp returns the error number itself; errno is not what to read here.
    if (failure != 0) {
        log::Warning("can't open {}: {}", address, std::strerror(failure));
        return false;
    }
    // Someone has to collect the child's exit status, or it stays a zombie. The detached thread
    // does so without making the caller wait.
    std::thread([child] { ::waitpid(child, nullptr, 0); }).detach();
    return true;
}

}  // namespace base
