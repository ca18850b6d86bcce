#include "scripts/processes/resource_watchdog.h"

#include <fmt/format.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>

#include "scripts/processes/proc.h"

namespace scripts {
namespace {

using namespace std::chrono_literals;

constexpr auto kPause = 50ms;
// Listing all processes of the computer twenty times a second would cost a server that keeps scripts running for months
// some percent of a core. Those that have run for this long are examined once a second, and at once when the computer's
// memory shrinks.
constexpr auto kSettled = 10s;
constexpr auto kPauseOfSettled = 1s;

std::int64_t Sum(const std::vector<pid_t>& processes, std::int64_t (*memory)(pid_t)) {
    std::int64_t sum = 0;
    for (const pid_t process : processes) sum += memory(process);
    return sum;
}

}  // namespace

std::string TooMuchMemory(std::int64_t max_memory) {
    return fmt::format("the script takes more than {} MiB of memory", max_memory >> 20);
}

ResourceWatchdog::~ResourceWatchdog() {
    {
        const std::lock_guard lock(mutex_);
        ends_ = true;
    }
    changed_.notify_all();
    if (thread_.joinable()) thread_.join();
}

ResourceWatchdog::Hold::Hold(ResourceWatchdog& watchdog, const Child& child) : watchdog_(watchdog), child_(child) {
    const std::lock_guard lock(watchdog_.mutex_);
    watchdog_.holds_.push_back(this);
    if (!watchdog_.thread_.joinable()) watchdog_.thread_ = std::thread([&watchdog] { watchdog.Work(); });
    else if (watchdog_.holds_.size() == 1) watchdog_.changed_.notify_all();
}

ResourceWatchdog::Hold::~Hold() {
    const std::lock_guard lock(watchdog_.mutex_);
    std::erase(watchdog_.holds_, this);
}

std::string ResourceWatchdog::Hold::Excess() const {
    const std::lock_guard lock(watchdog_.mutex_);
    return excess_;
}

void ResourceWatchdog::Work() {
    std::unique_lock lock(mutex_);
    while (!ends_) {
        if (holds_.empty()) {
            changed_.wait(lock);
            continue;
        }
        if (changed_.wait_for(lock, kPause, [this] { return ends_; })) return;
        if (!MustLook()) continue;
        lock.unlock();
        Look();
        lock.lock();
        looked_ = Clock::now();
        memory_ = AvailableMemory();
    }
}

bool ResourceWatchdog::MustLook() const {
    if (holds_.empty()) return false;
    const auto now = Clock::now();
    return now - holds_.back()->began_ < kSettled || now - looked_ >= kPauseOfSettled ||
           memory_ - AvailableMemory() > max_memory_ / 4;
}

void ResourceWatchdog::Look() {
    for (auto& [script, started] : tracker_.Look()) {
        // Zombies stay listed until somebody reaps them.
        if (started.size() > kMaxProcesses) std::erase_if(started, [](pid_t one) { return ResidentMemory(one) == 0; });
        std::string excess;
        if (started.size() > kMaxProcesses) {
            excess = fmt::format("the script has started more than {} processes", kMaxProcesses);
        } else if (Sum(started, ResidentMemory) > max_memory_ && Sum(started, ProportionalMemory) > max_memory_) {
            excess = TooMuchMemory(max_memory_);
        } else {
            continue;
        }
        const std::lock_guard lock(mutex_);
        const auto hold = std::ranges::find_if(holds_, [&](const Hold* one) { return one->script_ == script; });
        if (hold == holds_.end()) continue;
        (*hold)->excess_ = std::move(excess);
        // Its pid may have been reused by now, but a pidfd always names the same process. Whoever waits for the child
        // ends the others.
        ::syscall(SYS_pidfd_send_signal, (*hold)->child_.Ending(), SIGKILL, nullptr, 0);
    }
}

}  // namespace scripts
