/*
 * Keeps texts with an expiry in a bounded map, behind a lock that readers share.
 */
#include "accounts/ttl_cache.h"

#include <mutex>

namespace accounts {

std::optional<std::string> TtlCache::Find(const std::string& key) const {
    const std::shared_lock lock(mutex_);
    const auto found = entries_.find(key);
    // An expired entry is only hidden here: under a shared lock nothing may be erased.
    if (found == entries_.end() || found->second.until <= Clock::now()) return std::nullopt;
    return found->second.value;
}

void TtlCache::Keep(const std::string& key, std::string value) {
    const auto now = Clock::now();
    const std::unique_lock lock(mutex_);
    if (entries_.size() >= max_) std::erase_if(entries_, [&](const auto& entry) { return entry.second.until <= now; });
    // Nothing had expired, so all entries go to keep the bound.
    if (entries_.size() >= max_) entries_.clear();
    entries_.insert_or_assign(key, Entry{std::move(value), now + life_});
}

}  // namespace accounts
