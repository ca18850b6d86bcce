#include "server/panic.h"

#include <execinfo.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <csignal>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <exception>
#include <initializer_list>

namespace server {
namespace {

void Say(int file, const char* text) {
    // Nothing can be done about a failure here.
    [[maybe_unused]] const auto written = write(file, text, std::strlen(text));
}

// Runs inside a signal handler of a broken process: no allocation, and no lock if it can be helped.
void WriteStack(const char* reason) {
    char path[64] = "logs/panic.log";
    const std::time_t now = std::time(nullptr);
    std::tm parts{};
    if (localtime_r(&now, &parts)) std::strftime(path, sizeof path, "logs/panic_%Y%m%d%H%M.log", &parts);
    mkdir("logs", 0700);
    const int file = open(path, O_WRONLY | O_CREAT | O_APPEND, 0700);
    void* frames[128];
    const int count = backtrace(frames, 128);
    for (const int target : {file, STDERR_FILENO}) {
        if (target < 0) continue;
        Say(target, "[ERROR]: ");
        Say(target, reason);
        Say(target, "\n");
    }
    if (file >= 0) backtrace_symbols_fd(frames, count, file);
    Say(STDERR_FILENO, "[ERROR]: Panic occurred, detail stack trace log: ");
    Say(STDERR_FILENO, path);
    Say(STDERR_FILENO, "\n");
}

void OnFatalSignal(int number) {
    WriteStack(number == SIGSEGV ? "segmentation fault" : number == SIGABRT ? "aborted" : "fatal signal");
    _exit(1);
}

void OnTerminate() {
    char reason[512] = "terminated without an exception";
    if (const auto failure = std::current_exception()) {
        try {
            std::rethrow_exception(failure);
        } catch (const std::exception& error) {
            std::snprintf(reason, sizeof reason, "uncaught: %s", error.what());
        } catch (...) {
            std::snprintf(reason, sizeof reason, "uncaught exception of unknown type");
        }
    }
    WriteStack(reason);
    _exit(1);
}

}  // namespace

void GuardAgainstPanic() {
    // The first call loads a library, which must not happen inside a signal handler.
    void* frame = nullptr;
    backtrace(&frame, 1);
    // A stack of its own, so that an overflowed stack can be reported too.
    static char stack[64 << 10];
    stack_t other{};
    other.ss_sp = stack;
    other.ss_size = sizeof stack;
    sigaltstack(&other, nullptr);
    struct sigaction action {};
    action.sa_handler = OnFatalSignal;
    action.sa_flags = SA_ONSTACK | SA_RESETHAND;
    for (const int number : {SIGSEGV, SIGBUS, SIGFPE, SIGILL, SIGABRT}) sigaction(number, &action, nullptr);
    std::set_terminate(OnTerminate);
}

}  // namespace server
