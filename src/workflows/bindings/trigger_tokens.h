#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <string>
#include <unordered_map>

#include "workflows/binding.h"
#include "workflows/bindings/published_api.h"

namespace workflows {

// What a call from outside needs to know of the workflow that it names.
struct TriggerTarget {
    Workflow workflow;       // without its document: runs refer to it by the digest
    std::optional<API> api;  // of a published one
};

// Finds workflows by the tokens under which outside callers know them: the address of an API, the secret of an MCP
// server, a form. Known ones are answered from memory, which follows every change.
class TriggerTokens final : public Binding {
public:
    explicit TriggerTokens(storage::Databases& databases) : databases_(databases) {}

    // Null when no workflow has the token. It may be switched off: callers look at `enabled`.
    std::shared_ptr<const TriggerTarget> GetWebHookByToken(const std::string& token);
    // For changes that happened elsewhere.
    void Forget(std::int64_t workflow_id);

    void Follow(const Change& change) override { Forget(change.Id()); }

private:
    storage::Databases& databases_;
    std::shared_mutex mutex_;
    std::unordered_map<std::string, std::shared_ptr<const TriggerTarget>> targets_;
    std::uint64_t changes_ = 0;
};

}  // namespace workflows
