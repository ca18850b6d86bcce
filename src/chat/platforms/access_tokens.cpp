/*
 * Calls a platform with an app's token, which is kept encrypted in the shared cache. Use takes the
 * token from Find, or fetches a new one and hands it to Keep before the call. Keep also writes it
 * to a map of this process, guarded by the mutex, which Find reads when the cache fails.
 */
#include "chat/platforms/access_tokens.h"

#include "base/crypto/crypto.h"
#include "chat/platforms/post.h"
#include "state/cache.h"

namespace chat {
namespace {

using Clock = std::chrono::steady_clock;

}  // namespace

json::Object AccessTokens::Use(const std::string& app, const std::string& secret, const std::function<Token()>& fetch,
                               const std::function<json::Object(const std::string& token)>& call) {
    // With the secret, since another project may have the same app with a wrong one.
    const Place place{.key = "access-token#" + base::Sha256(app + "#" + secret),
                      .cipher = base::Sha256("access-token#" + secret).substr(0, 32)};
    if (const std::string kept = Find(place); !kept.empty()) try {
            return call(kept);
        } catch (const Refusal& refusal) {
            // A busy platform says nothing against the token, so a new one wouldn't help.
            if (refusal.IsBusy()) throw;
        }
    const Token token = fetch();
    Keep(place, token);
    return call(token.text);
}

std::string AccessTokens::Find(const Place& place) try {
    const auto shared = cache_.GetCacheValueString(place.key);
    return shared ? base::AesDecrypt(place.cipher, *shared) : "";
} catch (const base::Error&) {
    // A token that can't be decrypted leads here too; one merely missing in the cache gives ""
    // above.
    const std::lock_guard lock(mutex_);
    const std::string* const own = tokens_.Find(place.key, Clock::now());
    return own ? *own : "";
}

void AccessTokens::Keep(const Place& place, const Token& token) {
    // Such a token serves its one call and isn't kept.
    if (token.keep <= std::chrono::seconds::zero()) return;
    {
        const std::lock_guard lock(mutex_);
        tokens_.Set(place.key, token.text, Clock::now(), Clock::now() + token.keep);
    }
    try {
        cache_.SetCacheValue(place.key, base::AesEncrypt(place.cipher, token.text), token.keep.count());
    } catch (const base::Error&) {
        // Each process gets a token of its own until the cache is back.
    }
}

}  // namespace chat
