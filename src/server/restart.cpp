#include "server/restart.h"

#include <linux/close_range.h>
#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>

#include "base/files/files.h"

namespace server {
namespace {

std::vector<std::string> Copy(char** texts) {
    std::vector<std::string> copy;
    for (; *texts; ++texts) copy.emplace_back(*texts);
    return copy;
}

std::vector<char*> Pointers(const std::vector<std::string>& texts) {
    std::vector<char*> pointers;
    for (const std::string& text : texts) pointers.push_back(const_cast<char*>(text.c_str()));
    pointers.push_back(nullptr);
    return pointers;
}

}  // namespace

Restart::Restart(char** arguments)
    : program_(base::ProgramFolder() / "quenrift"),
      launched_in_(std::filesystem::current_path()),
      arguments_(Copy(arguments)),
      variables_(Copy(environ)) {}

void Restart::Now() const {
    // The new program finds free ports, and its locks untaken, also when the end was cut short.
    ::close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
    std::fflush(nullptr);
    // Blocked signals would stay blocked, and ignored ones ignored.
    std::signal(SIGPIPE, SIG_DFL);
    sigset_t none;
    sigemptyset(&none);
    pthread_sigmask(SIG_SETMASK, &none, nullptr);
    std::error_code ignored;
    std::filesystem::current_path(launched_in_, ignored);
    ::execve(program_.c_str(), Pointers(arguments_).data(), Pointers(variables_).data());
    std::fprintf(stderr, "can't start %s: %s\n", program_.c_str(), std::strerror(errno));
    ::_exit(1);
}

}  // namespace server
