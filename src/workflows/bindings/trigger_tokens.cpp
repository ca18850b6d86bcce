#include "workflows/bindings/trigger_tokens.h"

#include <mutex>

namespace workflows {

std::shared_ptr<const TriggerTarget> TriggerTokens::GetWebHookByToken(const std::string& token) {
    if (token.empty()) return nullptr;
    std::uint64_t changes = 0;
    {
        const std::shared_lock lock(mutex_);
        if (const auto found = targets_.find(token); found != targets_.end()) return found->second;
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
    if (!target) return nullptr;
    // A value that was read before a change must not be cached after it.
    const std::unique_lock lock(mutex_);
    if (changes == changes_) targets_.emplace(token, target);
    return target;
}

void TriggerTokens::Forget(std::int64_t workflow_id) {
    const std::unique_lock lock(mutex_);
    ++changes_;
    std::erase_if(targets_, [&](const auto& entry) { return entry.second->workflow.id == workflow_id; });
}

}  // namespace workflows
