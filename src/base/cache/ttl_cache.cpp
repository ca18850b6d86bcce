/*
 * Puts a lock, a common lifetime and a size limit around an ExpiringMap.
 */
#include "base/cache/ttl_cache.h"

namespace base {

std::optional<std::string> TtlCache::Find(const std::string& key) {
    const auto now = std::chrono::steady_clock::now();
    const std::lock_guard lock(mutex_);
    const std::string* value = entries_.Find(key, now);
    // Copied under the lock, since another thread may remove the entry right after.
    return value ? std::optional(*value) : std::nullopt;
}

void TtlCache::Keep(const std::string& key, std::string value) {
    const auto now = std::chrono::steady_clock::now();
    const std::lock_guard lock(mutex_);
    entries_.Set(key, std::move(value), now, now + ttl_);
    // One removal is enough, as a call adds at most one entry. With one lifetime for all, the next
    // to end is the oldest.
    if (entries_.Size() > max_) entries_.RemoveNextToEnd();
}

}  // namespace base
