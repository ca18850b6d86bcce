/*
 * Hands out turns by name: an entry in waiting_ means that somebody has the turn, and its deque
 * holds those behind.
 */
#include "engine/turns.h"

#include <utility>

namespace engine {

void Turns::Wait(const std::string& name, Begin begin) {
    {
        const std::lock_guard lock(mutex_);
        const auto [place, is_free] = waiting_.try_emplace(name);
        if (!is_free) return place->second.push_back(std::move(begin));
    }
    // A shared_ptr runs its deleter even for null. The lock is free by now, since `begin` may drop
    // the turn at once, which locks again in Next.
    begin(Turn(nullptr, [this, name](const void*) { Next(name); }));
}

void Turns::Next(const std::string& name) {
    Begin begin;
    {
        const std::lock_guard lock(mutex_);
        const auto found = waiting_.find(name);
        if (found == waiting_.end()) return;
        if (found->second.empty()) {
            waiting_.erase(found);
            return;
        }
        begin = std::move(found->second.front());
        found->second.pop_front();
    }
    begin(Turn(nullptr, [this, name](const void*) { Next(name); }));
}

void Turns::End() {
    const std::lock_guard lock(mutex_);
    waiting_.clear();
}

}  // namespace engine
