#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <shared_mutex>
#include <string>
#include <unordered_map>

#include "state/broadcast.h"
#include "workflows/binding.h"
#include "workflows/bindings/published_api.h"

namespace workflows {

// What a call from outside needs to know of the workflow that it names.
struct TriggerTarget {
    Workflow workflow;       // without its document: runs refer to it by the digest
    std::optional<API> api;  // of a published one
};

// Finds workflows by the tokens under which outside callers know them: the address of an API, the secret of an MCP
// server, a form. Known ones are answered from memory, which follows the broadcast of changes. An entry lives
// `entry_life`, in case that a broadcast is lost or somebody changes the row directly.
class TriggerTokens {
public:
    TriggerTokens(storage::Databases& databases, state::Broadcast& broadcast,
                  std::chrono::milliseconds entry_life = std::chrono::seconds(10));

    // Null when no workflow has the token. It may be switched off: callers look at `enabled`.
    std::shared_ptr<const TriggerTarget> GetWebHookByToken(const std::string& token);

private:
    using Clock = std::chrono::steady_clock;
    struct Entry {
        std::shared_ptr<const TriggerTarget> target;
        Clock::time_point expiry;
    };

    // All of them when no workflow is named.
    void Forget(std::optional<std::int64_t> workflow_id);

    storage::Databases& databases_;
    const std::chrono::milliseconds entry_life_;
    std::shared_mutex mutex_;
    std::unordered_map<std::string, Entry> entries_;
    std::uint64_t changes_ = 0;
    state::Subscription subscription_;
};

}  // namespace workflows
