#pragma once

#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

namespace state {
class Cache;
}

namespace api {

using SessionValues = std::map<std::string, std::string>;

// The values that belong to one browser. A session ends a day after its last use.
class SessionStore {
public:
    virtual ~SessionStore() = default;

    // Draws the id, which is the browser's only proof.
    virtual std::string Create(const SessionValues& values) = 0;
    // Counts as a use.
    virtual std::optional<SessionValues> Find(const std::string& id) = 0;
    // Only for a session that still exists: a request that outlives the sign-out signs nobody in again.
    virtual void Change(const std::string& id, const SessionValues& changed) = 0;
    virtual void Remove(const std::string& id) = 0;
};

inline constexpr int kSessionSeconds = 86'400;

// Whether the text can be an id of a store. Test what browsers send before it reaches one.
bool IsSessionId(std::string_view text);

// Keeps a file for each session, so that people stay signed in over a restart.
std::unique_ptr<SessionStore> FileSessions(std::filesystem::path folder);
// Keeps them where every process of a cluster sees them. While that is away, each call throws state::Unavailable.
std::unique_ptr<SessionStore> CachedSessions(state::Cache& cache);

}  // namespace api
