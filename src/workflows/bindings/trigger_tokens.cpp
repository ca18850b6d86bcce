/*
 * Resolves a caller's token to its workflow and API, from memory if it can and else from the main
 * database. A broadcast reaches Forget, which drops entries and raises `changes_`; a lookup
 * compares that counter before and after its read to decide whether it may cache the result.
 * `mutex_` guards the map and the counter, but isn't held during the read.
 */
#include "workflows/bindings/trigger_tokens.h"

#include <cstdlib>
#include <mutex>

namespace workflows {

// `subscription_` is declared last, so the callbacks find the map, the mutex and the counter
// already made, and it is destroyed before them.
TriggerTokens::TriggerTokens(storage::Databases& databases, state::Broadcast& broadcast,
                             std::chrono::milliseconds entry_life)
    : databases_(databases),
      entry_life_(entry_life),
      subscription_(broadcast.Subscribe(
          kChangeChannel, [this](const std::string& id) { Forget(std::strtoll(id.c_str(), nullptr, 10)); },
          [this] { Forget(std::nullopt); })) {}

std::shared_ptr<const TriggerTarget> TriggerTokens::GetWebHookByToken(const std::string& token) {
    if (token.empty()) return nullptr;
    const Clock::time_point now = Clock::now();
    std::uint64_t changes = 0;
    {
        const std::shared_lock lock(mutex_);
        if (const auto found = entries_.find(token); found != entries_.end() && now < found->second.expiry)
            return found->second.target;
        changes = changes_;
    }
    const auto target = databases_.Main().Read([&](storage::Connection& connection) {
        std::shared_ptr<TriggerTarget> read;
        if (auto workflow = connection.Find<Workflow>("where trigger_token=?", token)) {
            workflow->apps.clear();
            auto api = connection.Find<API>("where workflow_id=?", workflow->id);
            read = std::make_shared<TriggerTarget>(TriggerTarget{*std::move(workflow), std::move(api)});
        }
        return read;
    });
    // An unknown token isn't remembered, so a workflow that gets it later is found at once.
    if (!target) return nullptr;
    // A value that was read before a change must not be cached after it.
    const std::unique_lock lock(mutex_);
    // If Forget raised the counter from 4 to 5 during the read, the caller still gets the value,
    // but the next call reads again.
    if (changes == changes_) entries_[token] = {target, now + entry_life_};
    return target;
}

void TriggerTokens::Forget(std::optional<std::int64_t> workflow_id) {
    const std::unique_lock lock(mutex_);
    // Counted even when nothing is erased: a read under way may hold the old row.
    ++changes_;
    std::erase_if(entries_,
                  [&](const auto& entry) { return !workflow_id || entry.second.target->workflow.id == workflow_id; });
}

}  // namespace workflows
