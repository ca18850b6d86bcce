#pragma once

#include <chrono>
#include <functional>
#include <mutex>
#include <string>

#include "base/cache/expiring_map.h"
#include "base/json/json.h"

namespace state {
class Cache;
}

namespace chat {

// The tokens by which a platform knows the apps that call it. All processes use the same, since some platforms end a
// token when they give a new one. Thread-safe.
class AccessTokens {
public:
    explicit AccessTokens(state::Cache& cache) : cache_(cache) {}

    struct Token {
        std::string text;
        std::chrono::seconds keep;  // so long it may be used
    };

    // Makes a `call` with the token of an app, which `fetch` gets when none is kept. If the platform refuses a kept
    // one, it may have been replaced, so the call is made once more with a new one.
    json::Object Use(const std::string& app, const std::string& secret, const std::function<Token()>& fetch,
                     const std::function<json::Object(const std::string& token)>& call);

private:
    // Where an app's token is kept. It is encrypted there.
    struct Place {
        std::string key;
        std::string cipher;
    };
    std::string Find(const Place& place);
    void Keep(const Place& place, const Token& token);

    state::Cache& cache_;
    std::mutex mutex_;
    base::ExpiringMap<std::string> tokens_;  // for as long as the cache can't be reached
};

}  // namespace chat
