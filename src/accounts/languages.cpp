/*
 * Answers from the cache and falls back on the user's row in the main database, which then fills
 * the cache. A change goes to the row first, and a cache that is unavailable only costs speed.
 */
#include "accounts/languages.h"

#include "accounts/user.h"
#include "base/log/log.h"
#include "state/unavailable.h"

namespace accounts {
namespace {

constexpr std::string_view kDefaultLanguage = "en";
// A read that races with a change may put the old language back into the cache, so entries expire.
constexpr std::int64_t kSeconds = 600;

// The row decides, so an unreachable cache counts as empty.
std::string ReadCached(state::Cache& cache, const std::string& user) try {
    return cache.GetCacheValueString("lang#" + user).value_or("");
} catch (const state::Unavailable&) {
    return {};
}

void WriteCached(state::Cache& cache, const std::string& user, const std::string& language) try {
    cache.SetCacheValue("lang#" + user, language, kSeconds);
} catch (const state::Unavailable& error) {
    base::log::Debug("The language of {} isn't cached: {}", user, error.Cause());
}

}  // namespace

std::string Languages::GetLanguage(const std::string& user) {
    try {
        // An empty text means a miss, as ReadCached gives one for a failure too.
        if (std::string language = ReadCached(cache_, user); !language.empty()) return language;
        const auto found = databases_.Main().Read(
            [&](storage::Connection& connection) { return connection.Find<User>("where name=?", user); });
        // The default isn't cached, so the row is read again next time.
        if (!found || found->lang.empty()) return std::string(kDefaultLanguage);
        WriteCached(cache_, user, found->lang);
        return found->lang;
    } catch (const base::Error& error) {
        base::log::Warning("The language of {} can't be read: {}", user, error.what());
        return std::string(kDefaultLanguage);
    }
}

void Languages::SetLanguage(const std::string& user, const std::string& language) {
    const auto changed = databases_.Main().Write([&](storage::Connection& connection) {
        return connection.Update<User>("lang=? where name=?", language, user);
    });
    // An unknown user changes no row and must not get an entry, or GetLanguage would answer with a
    // language that no account has chosen.
    if (changed > 0) WriteCached(cache_, user, language);
}

}  // namespace accounts
