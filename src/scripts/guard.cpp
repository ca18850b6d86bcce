/*
 * Watches the children of running scripts from one thread, which the first Hold starts. Each Hold
 * enters its child in a shared list, and Work calls Look at intervals while the list isn't empty.
 * Look measures the processes under each mark, notes the reason in the Hold and kills the child.
 * The mutex protects the list, the reasons and the flag for the end.
 */
#include "scripts/guard.h"

#include <fmt/format.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <csignal>

namespace scripts {
namespace {

using namespace std::chrono_literals;

constexpr auto kPause = 50ms;

std::int64_t Sum(const std::vector<pid_t>& processes, std::int64_t (*memory)(pid_t)) {
    std::int64_t sum = 0;
    for (const pid_t process : processes) sum += memory(process);
    return sum;
}

}  // namespace

Guard::~Guard() {
    {
        const std::lock_guard lock(mutex_);
        ends_ = true;
    }
    changed_.notify_all();
    if (thread_.joinable()) thread_.join();
}

Guard::Hold::Hold(Guard& guard, const Child& child) : guard_(guard), child_(child) {
    const std::lock_guard lock(guard_.mutex_);
    guard_.holds_.push_back(this);
    // A thread that has work wakes by itself after each pause. Only one that found the list empty
    // needs a call, so only the first entry gives it.
    if (!guard_.thread_.joinable()) guard_.thread_ = std::thread([&guard] { guard.Work(); });
    else if (guard_.holds_.size() == 1) guard_.changed_.notify_all();
}

Guard::Hold::~Hold() {
    const std::lock_guard lock(guard_.mutex_);
    std::erase(guard_.holds_, this);
}

std::string Guard::Hold::Excess() const {
    const std::lock_guard lock(guard_.mutex_);
    return excess_;
}

void Guard::Work() {
    std::unique_lock lock(mutex_);
    while (!ends_) {
        if (holds_.empty()) {
            changed_.wait(lock);
            continue;
        }
        // A new Hold doesn't cut the pause short, only the end does.
        if (changed_.wait_for(lock, kPause, [this] { return ends_; })) return;
        if (holds_.empty()) continue;
        // Look takes the mutex itself, and scripts can start and end while it measures.
        lock.unlock();
        Look();
        lock.lock();
    }
}

void Guard::Look() {
    for (auto& [mark, started] : census_.Look()) {
        // Those that have ended stay listed until somebody collects them.
        if (started.size() > kMostProcesses) std::erase_if(started, [](pid_t one) { return ResidentMemory(one) == 0; });
        std::string excess;
        // Exactly 1000 processes are still allowed. For memory, the resident sum counts shared
        // pages once for each process: ten that share 100 MiB seem to take 1000. So the
        // proportional sum must exceed the limit, too.
        if (started.size() > kMostProcesses) {
            excess = fmt::format("the script has started more than {} processes", kMostProcesses);
        } else if (Sum(started, ResidentMemory) > most_memory_ && Sum(started, ProportionalMemory) > most_memory_) {
            excess = fmt::format("the script takes more than {} MiB of memory", most_memory_ >> 20);
        } else {
            continue;
        }
        const std::lock_guard lock(mutex_);
        const auto hold = std::ranges::find_if(holds_, [&](const Hold* one) { return one->child_.Mark() == mark; });
        // The script has ended since the census. While a Hold is listed and the mutex is held, its
        // child can't go away.
        if (hold == holds_.end()) continue;
        (*hold)->excess_ = std::move(excess);
        // Its number may belong to another process by now, but the descriptor never does. Whoever waits for the child
        // ends the others.
        ::syscall(SYS_pidfd_send_signal, (*hold)->child_.Ending(), SIGKILL, nullptr, 0);
    }
}

}  // namespace scripts
