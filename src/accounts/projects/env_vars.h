#pragma once

#include <atomic>
#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "accounts/page.h"
#include "accounts/projects/env_var.h"
#include "state/broadcast.h"
#include "state/bundle.h"
#include "storage/database.h"

namespace accounts {

// The environment variables of the projects. Their values may be secrets: they never go into the log.
class EnvVars {
public:
    EnvVars(storage::Databases& databases, state::Bundle& state);

    // Creates it. One that the project has already gets this type and value.
    void AddEnvVariable(EnvVariable variable);
    // Stores its new value. False when it was deleted or got another type since it was read.
    bool UpdateEnvVariable(const EnvVariable& variable);
    // The oldest one of this key.
    std::optional<EnvVariable> GetEnvVariableByUser(const std::string& key, const std::string& project);
    // Newest first.
    Page<EnvVariable> GetAllEnvVariableList(const std::string& project, const std::string& keyword, std::int64_t limit,
                                            std::int64_t offset);
    // Returns how many there were.
    std::int64_t DeleteEnvVariables(const std::string& project, const std::vector<std::string>& keys);

    // What expressions read, mostly without the database. "" only for a key that the project doesn't have: throws when
    // neither the cache nor the database answers.
    std::string GetEnvVarFromCache(const std::string& project, const std::string& key);

private:
    using Clock = std::chrono::steady_clock;

    // Returns what `write` returns: the number of rows that it has changed.
    std::int64_t Change(const std::string& project, const std::vector<std::string>& keys,
                        const std::function<std::int64_t(storage::Connection&)>& write);
    void Invalidate(const std::string& project, const std::vector<std::string>& keys);
    std::string ReadValue(const std::string& project, const std::string& key);
    void BypassCache();

    storage::Databases& databases_;
    state::Bundle& state_;
    std::atomic<Clock::time_point> bypass_until_{};
    state::Subscription stale_entries_;
};

}  // namespace accounts
