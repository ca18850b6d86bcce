#include "accounts/projects/env_vars.h"

#include <fmt/format.h>

#include "base/log/log.h"
#include "state/cache.h"
#include "state/locks.h"
#include "state/unavailable.h"

namespace accounts {
namespace {

constexpr std::chrono::seconds kEntryLife(60);
// An entry is this prefix and the value. An empty one stands in around a change: it sends readers to the row, and keeps
// one that has read the old row from caching it.
constexpr char kValuePrefix = '=';
constexpr std::chrono::seconds kInvalidationLife(5);
// Says that a change couldn't invalidate its entries.
constexpr const char* kStaleChannel = "env_var_stale";

std::string CacheKey(const std::string& project, const std::string& key) {
    return fmt::format("env_var_{}_{}", project, key);
}

}  // namespace

EnvVars::EnvVars(storage::Databases& databases, state::Bundle& state)
    : databases_(databases),
      state_(state),
      stale_entries_(state.broadcast->Subscribe(
          kStaleChannel, [this](const std::string&) { BypassCache(); }, [this] { BypassCache(); })) {}

void EnvVars::AddEnvVariable(EnvVariable variable) {
    Change(variable.project, {variable.key}, [&](storage::Connection& connection) {
        if (connection.Update<EnvVariable>("`type`=?, `value`=? where project=? and `key`=?", variable.type,
                                           variable.value, variable.project, variable.key) == 0)
            connection.Insert(variable);
        return 1;
    });
}

bool EnvVars::UpdateEnvVariable(const EnvVariable& variable) {
    const auto changed = Change(variable.project, {variable.key}, [&](storage::Connection& connection) {
        return connection.Update<EnvVariable>("`value`=? where project=? and `key`=? and `type`=?", variable.value,
                                              variable.project, variable.key, variable.type);
    });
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
    return databases_.Main().Read([&](storage::Connection& connection) {
        return Page<EnvVariable>{
            .total = connection.Count<EnvVariable>(matching, project, pattern),
            .list = connection.Select<EnvVariable>(matching + " order by id desc limit ? offset ?", project, pattern,
                                                   PageLimit(limit), PageOffset(offset))};
    });
}

std::int64_t EnvVars::DeleteEnvVariables(const std::string& project, const std::vector<std::string>& keys) {
    if (keys.empty()) return 0;
    const auto deleted = Change(project, keys, [&](storage::Connection& connection) {
        std::int64_t count = 0;
        for (const std::string& key : keys)
            count += connection.Delete<EnvVariable>("where project=? and `key`=?", project, key);
        return count;
    });
    for (const std::string& key : keys) base::log::Warning("delete env var project:{} key:{}", project, key);
    return deleted;
}

std::string EnvVars::GetEnvVarFromCache(const std::string& project, const std::string& key) {
    if (Clock::now() < bypass_until_.load()) return ReadValue(project, key);
    try {
        const std::string name = CacheKey(project, key);
        const auto entry = state_.cache->GetCacheValueString(name);
        if (entry && entry->starts_with(kValuePrefix)) return entry->substr(1);
        std::string value = ReadValue(project, key);
        if (!entry) state_.cache->AddCacheValue(name, kValuePrefix + value, kEntryLife.count());
        return value;
    } catch (const state::Unavailable&) {
        BypassCache();
        return ReadValue(project, key);
    }
}

std::int64_t EnvVars::Change(const std::string& project, const std::vector<std::string>& keys,
                             const std::function<std::int64_t(storage::Connection&)>& write) {
    const state::LockHandle held = state_.locks->LockOrThrow("ChangeEnvVariable#" + project);
    Invalidate(project, keys);  // in case that the commit's answer is lost, or this process dies after it
    const std::int64_t changed = databases_.Main().Write(write);
    Invalidate(project, keys);
    return changed;
}

void EnvVars::Invalidate(const std::string& project, const std::vector<std::string>& keys) try {
    for (const std::string& key : keys)
        state_.cache->SetCacheValue(CacheKey(project, key), "", kInvalidationLife.count());
} catch (const state::Unavailable&) {
    // If this gets lost as well, the other processes hear of the loss once the cache is back.
    state_.broadcast->Publish(kStaleChannel, "");
}

std::string EnvVars::ReadValue(const std::string& project, const std::string& key) {
    auto variable = GetEnvVariableByUser(key, project);
    return variable ? std::move(variable->value) : std::string();
}

// For as long as an entry from before a failure can live. A cache that keeps timing out is also asked only that often.
void EnvVars::BypassCache() { bypass_until_ = Clock::now() + kEntryLife; }

}  // namespace accounts
