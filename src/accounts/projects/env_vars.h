#pragma once

#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "accounts/page.h"
#include "accounts/projects/env_var.h"
#include "state/cache.h"
#include "storage/database.h"

namespace accounts {

// The environment variables of the projects. Their values may be secrets: they never go into the log.
class EnvVars {
public:
    EnvVars(storage::Databases& databases, state::Cache& cache) : databases_(databases), cache_(cache) {}

    // Creates it. One that the project has already gets this type and value.
    void AddEnvVariable(EnvVariable variable);
    // Stores its new value. False when it was deleted or got another type since it was read.
    bool UpdateEnvVariable(const EnvVariable& variable);
    // The oldest one of this key.
    std::optional<EnvVariable> GetEnvVariableByUser(const std::string& key, const std::string& project);
    // Newest first, with the values that runs get at present.
    Page<EnvVariable> GetAllEnvVariableList(const std::string& project, const std::string& keyword, std::int64_t limit,
                                            std::int64_t offset);
    // Returns how many there were.
    std::int64_t DeleteEnvVariables(const std::string& project, const std::vector<std::string>& keys);

    // What expressions read, mostly without the database. Never fails: what can't be read is "".
    std::string GetEnvVarFromCache(const std::string& project, const std::string& key);

private:
    void Cache(const EnvVariable& variable);

    storage::Databases& databases_;
    state::Cache& cache_;
    std::mutex mutex_;  // the cache follows changes in their order
};

}  // namespace accounts
