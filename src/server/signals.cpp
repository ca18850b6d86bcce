/*
 * Turns the signals that ask the process to end into something that threads wait for. The
 * constructor blocks them, so that they stay pending instead of killing the process. Wait takes
 * the first one; LimitTheEnd then leaves a detached thread that takes the next one or runs out of
 * time, and exits.
 */
#include "server/signals.h"

#include <unistd.h>

#include <cerrno>
#include <csignal>
#include <cstring>
#include <thread>

#include "base/log/log.h"

namespace server {
namespace {

// Bit n stands for signal n: SIGINT (2) and SIGTERM (15) together are 0x8004.
sigset_t SetOf(unsigned long long numbers) {
    sigset_t set;
    sigemptyset(&set);
    for (int number = 1; number < 64; ++number)
        if (numbers >> number & 1) sigaddset(&set, number);
    return set;
}

}  // namespace

EndSignals::EndSignals() {
    for (const int number : {SIGINT, SIGTERM, SIGQUIT, SIGHUP}) {
        struct sigaction now {};
        sigaction(number, nullptr, &now);
        if (number != SIGHUP || now.sa_handler != SIG_IGN) set_ |= 1ULL << number;
    }
    const sigset_t set = SetOf(set_);
    pthread_sigmask(SIG_BLOCK, &set, nullptr);
}

const char* EndSignals::Wait() const {
    const sigset_t set = SetOf(set_);
    int number = 0;
    while (sigwait(&set, &number) != 0) {
    }
    return sigabbrev_np(number);
}

void EndSignals::LimitTheEnd(std::chrono::seconds limit, std::function<void()> at_limit) const {
    std::thread([set = SetOf(set_), limit, at_limit = std::move(at_limit)] {
        const timespec time{.tv_sec = limit.count(), .tv_nsec = 0};
        int number = 0;
        // Running out of time gives -1 with EAGAIN, which leaves the loop. A retry waits for the
        // full limit again.
        do number = sigtimedwait(&set, nullptr, &time);
        while (number < 0 && errno == EINTR);  // a pause of the whole process ends the wait early
        const bool asked_again = number > 0;
        base::log::Warning("{}; ending at once", asked_again ? "asked again to end" : "the end took too long");
        base::log::Close();
        if (!asked_again) at_limit();
        _exit(0);  // open runs are stored, and the next start resumes them
    }).detach();
}

}  // namespace server
