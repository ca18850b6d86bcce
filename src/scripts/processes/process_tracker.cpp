#include "scripts/processes/process_tracker.h"

#include <unistd.h>

#include <chrono>
#include <csignal>
#include <ranges>
#include <set>
#include <thread>

#include "base/backoff.h"
#include "scripts/processes/proc.h"

namespace scripts {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// A process that is stuck in the kernel, on a lost network drive perhaps, dies only when it returns.
constexpr auto kTimeout = 3s;

// Kills the whole process group, which a fork bomb can't outrun. False when there is nothing to wait for.
bool Kill(pid_t process, const ProcessInfo& info) {
    if (info.group > 1 && info.group != ::getpgrp()) ::kill(-info.group, SIGKILL);
    return ::kill(process, SIGKILL) == 0 && !info.hasEnded;
}

}  // namespace

void ProcessTracker::Enter(pid_t script) {
    const std::lock_guard lock(mutex_);
    entries_.erase(script);
}

std::map<pid_t, std::vector<pid_t>> ProcessTracker::Look() {
    std::map<pid_t, std::vector<pid_t>> found;
    Scan([&](pid_t script, pid_t process) { found[script].push_back(process); });
    return found;
}

void ProcessTracker::Scan(const std::function<void(pid_t script, pid_t process)>& visit) {
    const std::lock_guard lock(mutex_);
    ++scans_;
    for (const Listed& listed : std::views::reverse(ListProcesses())) {
        Entry& known = entries_[listed.process];
        if (known.entry != listed.entry) {
            const auto mark = MarkOf(listed.process);
            const bool is_ours = mark && mark->server == server_ && listed.process != ::getpid();
            known = {.entry = listed.entry, .script = is_ours ? mark->script : 0};
        }
        known.seen = scans_;
        if (known.script) visit(known.script, listed.process);
    }
    std::erase_if(entries_, [this](const auto& one) { return one.second.seen != scans_; });
}

void ProcessTracker::EndAllOf(std::optional<pid_t> wanted) {
    const auto deadline = Clock::now() + kTimeout;
    // Those that nobody has reaped yet. They start no more processes.
    std::set<pid_t> ended;
    if (wanted && InfoOf(*wanted).value_or(ProcessInfo()).hasEnded) ended.insert(*wanted);
    base::Backoff backoff(200us, 10ms);
    for (int scans = 1; scans > 0 && Clock::now() < deadline; --scans) {
        bool must_wait = false;
        // At once, or processes that only start another and end would always be gone by then.
        Scan([&](pid_t script, pid_t process) {
            if ((wanted && script != *wanted) || ended.contains(process)) return;
            // It may have started another after the scan. One can also slip through a scan, when the kernel begins
            // again with low pids: so the next two must find nothing.
            scans = 3;
            const auto info = InfoOf(process);
            if (!info) return;
            if (Kill(process, *info)) must_wait = true;
            else ended.insert(process);
        });
        if (must_wait) std::this_thread::sleep_for(backoff.Next());
    }
}

}  // namespace scripts
