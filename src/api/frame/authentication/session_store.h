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

    // Returns a new random id, which is the browser's only credential.
    virtual std::string Create(const SessionValues& values) = 0;
    // Finding a session counts as a use, and so extends its life.
    virtual std::optional<SessionValues> Find(const std::string& id) = 0;
    // Only for a session that still exists: a request that outlives the sign-out signs nobody in again.
    virtual void Change(const std::string& id, const SessionValues& changed) = 0;
    virtual void Remove(const std::string& id) = 0;
};

inline constexpr int kSessionSeconds = 86'400;

// Whether the text has the form of a session id. Check what browsers send before passing it to a store.
bool IsSessionId(std::string_view text);

// Keeps a file for each session, so that people stay signed in over a restart.
std::unique_ptr<SessionStore> FileSessions(std::filesystem::path folder);
// Keeps sessions in the cache that all processes of a cluster share. While that is unreachable, each call throws
// state::Unavailable.
std::unique_ptr<SessionStore> CachedSessions(state::Cache& cache);

}  // namespace api
