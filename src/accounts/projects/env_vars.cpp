#include "accounts/projects/env_vars.h"

#include <fmt/format.h>

#include "base/log/log.h"

namespace accounts {
namespace {

// A reader that overtakes a change may put the old value back into the cache: not for long. It also ends the entries of
// keys that nobody has defined.
constexpr std::int64_t kSecondsOfRead = 600;

std::string CacheKey(const std::string& project, const std::string& key) {
    return fmt::format("env_var_{}_{}", project, key);
}

}  // namespace

void EnvVars::AddEnvVariable(EnvVariable variable) {
    const std::lock_guard lock(mutex_);
    databases_.Main().Write([&](storage::Connection& connection) {
        if (connection.Update<EnvVariable>("`type`=?, `value`=? where project=? and `key`=?", variable.type,
                                           variable.value, variable.project, variable.key) == 0)
            connection.Insert(variable);
    });
    Cache(variable);
}

bool EnvVars::UpdateEnvVariable(const EnvVariable& variable) {
    const std::lock_guard lock(mutex_);
    const auto changed = databases_.Main().Write([&](storage::Connection& connection) {
        return connection.Update<EnvVariable>("`value`=? where project=? and `key`=? and `type`=?", variable.value,
                                              variable.project, variable.key, variable.type);
    });
    if (changed > 0) Cache(variable);
    return changed > 0;
}

std::optional<EnvVariable> EnvVars::GetEnvVariableByUser(const std::string& key, const std::string& project) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<EnvVariable>("where project=? and `key`=? order by id limit 1", project, key);
    });
}

Page<EnvVariable> EnvVars::GetAllEnvVariableList(const std::string& project, const std::string& keyword,
                                                 std::int64_t limit, std::int64_t offset) {
    const std::string pattern = storage::Containing(keyword);
    const std::string matching = "where project=? and lower(`key`) like lower(?) escape '!'";
    auto page = databases_.Main().Read([&](storage::Connection& connection) {
        return Page<EnvVariable>{
            .total = connection.Count<EnvVariable>(matching, project, pattern),
            .list = connection.Select<EnvVariable>(matching + " order by id desc limit ? offset ?", project, pattern,
                                                   PageLimit(limit), PageOffset(offset))};
    });
    for (EnvVariable& variable : page.list)
        if (auto value = cache_.GetCacheValueString(CacheKey(project, variable.key)))
            variable.value = std::move(*value);
    return page;
}

std::int64_t EnvVars::DeleteEnvVariables(const std::string& project, const std::vector<std::string>& keys) {
    if (keys.empty()) return 0;
    const std::lock_guard lock(mutex_);
    const auto deleted = databases_.Main().Write([&](storage::Connection& connection) {
        std::int64_t count = 0;
        for (const std::string& key : keys)
            count += connection.Delete<EnvVariable>("where project=? and `key`=?", project, key);
        return count;
    });
    for (const std::string& key : keys) {
        cache_.DeleteCacheValue(CacheKey(project, key));
        base::log::Warning("delete env var project:{} key:{}", project, key);
    }
    return deleted;
}

std::string EnvVars::GetEnvVarFromCache(const std::string& project, const std::string& key) {
    try {
        const std::string entry = CacheKey(project, key);
        if (auto value = cache_.GetCacheValueString(entry)) return *std::move(value);
        const auto variable = GetEnvVariableByUser(key, project);
        std::string value = variable ? variable->value : std::string();
        cache_.AddCacheValue(entry, value, kSecondsOfRead);
        base::log::Debug("set env var cache, key:{}", entry);
        return value;
    } catch (const base::Error& error) {
        base::log::Warning("The environment variable {} of project {} can't be read: {}", key, project, error.what());
        return {};
    }
}

void EnvVars::Cache(const EnvVariable& variable) {
    try {
        cache_.SetCacheValue(CacheKey(variable.project, variable.key), variable.value);
    } catch (const base::Error& error) {
        base::log::Warning("The environment variable {} of project {} can't be cached: {}", variable.key,
                           variable.project, error.what());
    }
}

}  // namespace accounts
