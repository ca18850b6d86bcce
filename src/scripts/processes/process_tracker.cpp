#include "scripts/processes/process_tracker.h"

#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>
#include <thread>

namespace scripts {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// A process that is stuck in the kernel, on a lost network drive perhaps, dies only when it returns.
constexpr auto kTimeout = 3s;

// Kills the whole process group, which a fork bomb can't outrun. False when there is nothing to wait for.
bool Kill(pid_t process) {
    const auto info = InfoOf(process);
    if (!info) return false;
    if (info->group > 1 && info->group != ::getpgrp()) ::kill(-info->group, SIGKILL);
    return ::kill(process, SIGKILL) == 0 && !info->hasEnded;
}

}  // namespace

void ProcessTracker::Expect(const std::string& mark) {
    const std::lock_guard lock(mutex_);
    marks_.insert(mark);
}

void ProcessTracker::Enter(pid_t process, const std::string& mark) {
    const auto info = InfoOf(process);
    const std::lock_guard lock(mutex_);
    if (info) entries_[process] = {.start = info->start, .mark = mark};
}

std::map<std::string, std::vector<pid_t>> ProcessTracker::Look() {
    const std::lock_guard lock(mutex_);
    ++looks_;
    NewProcesses newcomers;
    for (const Listed& listed : ListProcesses()) {
        auto known = entries_.find(listed.process);
        if (known == entries_.end() || known->second.entry != listed.entry) {
            const auto info = InfoOf(listed.process);
            if (!info) continue;
            // The kernel recreates the /proc inodes of old processes when memory is short.
            if (known == entries_.end() || known->second.start != info->start) {
                known = entries_.insert_or_assign(listed.process, Entry{.start = info->start}).first;
                newcomers.emplace(listed.process, *info);
            }
        }
        known->second.entry = listed.entry;
        known->second.seen = looks_;
    }
    std::erase_if(entries_, [this](const auto& one) { return one.second.seen != looks_; });
    while (!newcomers.empty()) MarkOf(newcomers.begin()->first, newcomers);

    std::map<std::string, std::vector<pid_t>> found;
    for (const auto& [process, entry] : entries_)
        if (!entry.mark.empty()) found[entry.mark].push_back(process);
    return found;
}

std::string ProcessTracker::MarkOf(pid_t process, NewProcesses& newcomers) {
    const auto known = entries_.find(process);
    if (known == entries_.end()) return {};
    const auto newcomer = newcomers.extract(process);
    if (!newcomer || process == ::getpid()) return known->second.mark;
    std::string mark = MarkOf(newcomer.mapped().parent, newcomers);
    if (mark.empty()) mark = MarkOf(newcomer.mapped().session, newcomers);
    if (mark.empty()) mark = VariableOf(process, variable_);
    if (marks_.contains(mark)) known->second.mark = mark;
    return known->second.mark;
}

void ProcessTracker::End(const std::string& mark) {
    const auto deadline = Clock::now() + kTimeout;
    std::set<pid_t> ended;
    for (std::chrono::microseconds pause = 200us; Clock::now() < deadline;) {
        bool has_found = false;
        bool must_wait = false;
        auto processes = Look();
        for (const pid_t process : processes[mark]) {
            if (ended.contains(process)) continue;
            // Even a process that has ended may have started another after the scan.
            has_found = true;
            if (Kill(process)) must_wait = true;
            else ended.insert(process);
        }
        if (!has_found) break;
        if (!must_wait) continue;
        std::this_thread::sleep_for(pause);
        pause = std::min<std::chrono::microseconds>(pause * 2, 10ms);
    }
    const std::lock_guard lock(mutex_);
    marks_.erase(mark);
}

}  // namespace scripts
