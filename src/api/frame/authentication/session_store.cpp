/*
 * Stores the values of sessions under random ids, either in files with a copy in memory or in a
 * shared cache. Both stores name an entry by a digest of the id, and both push its end back
 * whenever it is found. A change first loads the session and merges the new values into it, so a
 * removed session isn't created again. The file store needs two locks, taken in a fixed order,
 * while the cache store keeps nothing of its own.
 */
#include "api/frame/authentication/session_store.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <mutex>
#include <unordered_map>

#include "base/crypto/crypto.h"
#include "base/files/files.h"
#include "base/json/json.h"
#include "base/log/log.h"
#include "base/workers.h"
#include "state/cache.h"

namespace api {

namespace {

using Clock = std::chrono::system_clock;
constexpr std::chrono::seconds kSessionTtl{kSessionSeconds};
// Limits how often a busy session touches its file, at the price of a last use that may be a
// minute too old.
constexpr std::chrono::minutes kMarkEvery{1};
// Written in hex this makes 64 characters, the length that IsSessionId demands.
constexpr std::size_t kIdBytes = 32;

// Whoever sees a store, or a backup of it, must not learn a cookie.
std::string Digest(const std::string& id) { return base::HmacSha256Hex("session file", id); }

// Sessions that were used since the start are answered from memory. A file's modification time is its last use, give or
// take a minute.
class FileStore final : public SessionStore {
public:
    // The folder must exist before it can be listed. Renaming leaves a file's modification time
    // alone, so the sweep that follows still judges old files by their real last use.
    explicit FileStore(std::filesystem::path folder) : folder_(std::move(folder)) {
        base::MakeFolder(folder_, 0700);
        RenameOldFiles();
        Sweep();
    }

    std::string Create(const SessionValues& values) override {
        std::string id = base::RandomHex(kIdBytes);
        std::lock_guard files(files_);
        Store(id, values);
        return id;
    }

    // The first look takes only memory_, so a remembered session doesn't wait for file work.
    // Loading needs files_, or it could read a file just before Remove deletes it and remember the
    // session afterwards.
    std::optional<SessionValues> Find(const std::string& id) override {
        if (auto values = Recall(id)) return values;
        std::lock_guard files(files_);
        return Load(id);
    }

    // Names that aren't in `changed` keep their values. files_ is held from loading to storing, so
    // two changes at once can't lose each other's values.
    void Change(const std::string& id, const SessionValues& changed) override {
        std::lock_guard files(files_);
        auto values = Load(id);
        if (!values) return;
        for (const auto& [name, value] : changed) (*values)[name] = value;
        Store(id, *values);
    }

    // Both steps happen under files_. Otherwise a Load between them would find the file and put
    // the session back into memory.
    void Remove(const std::string& id) override {
        std::lock_guard files(files_);
        {
            std::lock_guard memory(memory_);
            sessions_.erase(id);
        }
        std::filesystem::remove(FileOf(id));
    }

private:
    struct Session {
        SessionValues values;
        Clock::time_point used;
    };

    std::filesystem::path FileOf(const std::string& id) const { return folder_ / (Digest(id) + ".json"); }

    // Earlier versions named a file by the cookie itself.
    void RenameOldFiles() const {
        // The new name ends in ".json" and so isn't a session id. A renamed file that the listing
        // meets again is therefore left alone.
        for (const auto& entry : std::filesystem::directory_iterator(folder_))
            if (const std::string name = entry.path().filename(); IsSessionId(name))
                std::filesystem::rename(entry.path(), FileOf(name));
    }

    // Answers from memory alone. An expired entry counts as absent and stays until the next sweep
    // or until it is replaced.
    std::optional<SessionValues> Recall(const std::string& id) {
        const auto now = Clock::now();
        std::lock_guard memory(memory_);
        const auto found = sessions_.find(id);
        if (found == sessions_.end() || now - found->second.used > kSessionTtl) return std::nullopt;
        // With a last use at 10:00:00, a call at 10:00:40 changes nothing, while one at 10:01:10
        // sets both the entry and the file's time to now.
        if (now - found->second.used > kMarkEvery) {
            found->second.used = now;
            utimensat(AT_FDCWD, FileOf(id).c_str(), nullptr, 0);
        }
        return found->second.values;
    }

    // The two below are called with files_ locked.
    std::optional<SessionValues> Load(const std::string& id) {
        // Another thread may have loaded or changed the session while this one waited for files_.
        if (auto values = Recall(id)) return values;
        const std::filesystem::path file = FileOf(id);
        if (IsOver(file)) return std::nullopt;
        const auto text = base::ReadFile(file);
        if (!text) return std::nullopt;
        auto values = json::To<SessionValues>(json::Parse(*text));
        // Null times mean now. This makes the reading count as a use even if the process ends
        // before the next mark.
        utimensat(AT_FDCWD, file.c_str(), nullptr, 0);
        Remember(id, values);
        return values;
    }

    // The file is written before memory, so what Recall returns has been through the file first.
    void Store(const std::string& id, const SessionValues& values) {
        base::MakeFolder(folder_, 0700);  // somebody may have cleaned up
        base::WriteFileSafely(FileOf(id), json::Text(json::ToValue(values)), 0600);
        Remember(id, values);
    }

    void Remember(const std::string& id, const SessionValues& values) {
        std::lock_guard memory(memory_);
        sessions_[id] = {values, Clock::now()};
    }

    // A file that can't be examined, such as a missing one, counts as over. Load relies on this
    // for ids that have no file.
    static bool IsOver(const std::filesystem::path& file) {
        struct stat status;
        return stat(file.c_str(), &status) != 0 || Clock::now() - Clock::from_time_t(status.st_mtime) > kSessionTtl;
    }

    // Runs at the start and then every hour. It goes by age alone, whatever a file is called.
    void Sweep() {
        std::lock_guard files(files_);
        std::error_code ignored;
        // A file that can't be removed is skipped, so it doesn't end the sweep for the others.
        for (const auto& entry : std::filesystem::directory_iterator(folder_))
            if (IsOver(entry.path())) std::filesystem::remove(entry.path(), ignored);
        std::lock_guard memory(memory_);
        std::erase_if(sessions_, [](const auto& session) { return Clock::now() - session.second.used > kSessionTtl; });
    }

    const std::filesystem::path folder_;
    std::mutex files_;   // taken before memory_, and held while files change
    std::mutex memory_;  // never held while a file is read or written
    std::unordered_map<std::string, Session> sessions_;
    // Declared last, so it is constructed after the folder, locks and map that Sweep uses, and
    // destroyed before them.
    base::PeriodicTask sweeper_{"sweep sessions", std::chrono::hours(1), [this](const std::stop_token&) { Sweep(); }};
};

// Leaves expiry to the cache: each entry is written with a lifetime of one day, so no sweep is
// needed.
class CacheStore final : public SessionStore {
public:
    explicit CacheStore(state::Cache& cache) : cache_(cache) {}

    std::string Create(const SessionValues& values) override {
        std::string id = base::RandomHex(kIdBytes);
        cache_.SetCacheValue(KeyOf(id), json::Text(json::ToValue(values)), kSessionSeconds);
        return id;
    }

    std::optional<SessionValues> Find(const std::string& id) override {
        const std::string key = KeyOf(id);
        const auto text = cache_.GetCacheValueString(key);
        // The session may end between the two calls. If its life can't be extended, it counts as
        // absent although its text was read.
        if (!text || !cache_.SetExpiry(key, kSessionSeconds)) return std::nullopt;
        return json::To<SessionValues>(json::Parse(*text));
    }

    // Find also extends the session's life, and it returns nothing for a removed one, so the
    // change stops before writing.
    void Change(const std::string& id, const SessionValues& changed) override {
        auto values = Find(id);
        if (!values) return;
        for (const auto& [name, value] : changed) (*values)[name] = value;
        cache_.ReplaceCacheValue(KeyOf(id), json::Text(json::ToValue(*values)), kSessionSeconds);
    }

    void Remove(const std::string& id) override { cache_.DeleteCacheValue(KeyOf(id)); }

private:
    static std::string KeyOf(const std::string& id) { return "session#" + Digest(id); }

    state::Cache& cache_;
};

}  // namespace

// Only lower-case hex digits pass, as Create makes them, so a text with a slash or a dot never
// does.
bool IsSessionId(std::string_view text) {
    return text.size() == 2 * kIdBytes && text.find_first_not_of("0123456789abcdef") == std::string_view::npos;
}

// Old files are renamed and expired ones swept before this returns.
std::unique_ptr<SessionStore> FileSessions(std::filesystem::path folder) {
    return std::make_unique<FileStore>(std::move(folder));
}

// The store keeps a reference, so the cache must outlive it.
std::unique_ptr<SessionStore> CachedSessions(state::Cache& cache) { return std::make_unique<CacheStore>(cache); }

}  // namespace api
