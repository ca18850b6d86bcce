#include "accounts/languages.h"

#include "accounts/user.h"
#include "base/log/log.h"

namespace accounts {
namespace {

constexpr std::string_view kDefaultLanguage = "en";
// A read that races with a change may put the old language back into the cache, so entries expire.
constexpr std::int64_t kSeconds = 600;

}  // namespace

std::string Languages::GetLanguage(const std::string& user) {
    const std::string key = "lang#" + user;
    try {
        if (auto language = cache_.GetCacheValueString(key); language && !language->empty()) return *language;
        const auto found = databases_.Main().Read(
            [&](storage::Connection& connection) { return connection.Find<User>("where name=?", user); });
        if (!found || found->lang.empty()) return std::string(kDefaultLanguage);
        cache_.SetCacheValue(key, found->lang, kSeconds);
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
    if (changed > 0) cache_.SetCacheValue("lang#" + user, language, kSeconds);
}

}  // namespace accounts
