#include "chat/platforms/access_tokens.h"

#include "base/crypto/crypto.h"
#include "chat/platforms/post.h"

namespace chat {
namespace {

// Whether the platform may have refused the token, rather than be overloaded or broken.
bool MayBeOld(const Refusal& refusal) { return refusal.Status() < 500 && refusal.Status() != 429; }

}  // namespace

json::Object AccessTokens::Use(const std::string& app, const std::string& secret, const std::function<Token()>& fetch,
                               const std::function<json::Object(const std::string& token)>& call) {
    using Clock = std::chrono::steady_clock;
    // With the secret, since another project may have the same app with a wrong one.
    const std::string key = app + "#" + base::Sha256(secret);
    std::string kept;
    {
        const std::lock_guard lock(mutex_);
        if (const std::string* const found = tokens_.Find(key, Clock::now())) kept = *found;
    }
    if (!kept.empty()) try {
            return call(kept);
        } catch (const Refusal& refusal) {
            if (!MayBeOld(refusal)) throw;
        }
    const Token token = fetch();
    {
        const std::lock_guard lock(mutex_);
        tokens_.Set(key, token.text, Clock::now(), Clock::now() + token.keep);
    }
    return call(token.text);
}

}  // namespace chat
