/*
 * Checks that two AccessTokens over one cache share a token, and that neither another secret nor
 * an expired time gets it.
 */
#include "chat/platforms/access_tokens.h"

#include <gtest/gtest.h>

#include "state/cache.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

TEST(AccessTokens, AllProcessesUseTheSame) {
    const auto cache = state::MemoryCache();
    AccessTokens first(*cache);
    AccessTokens second(*cache);
    int fetched = 0;
    const auto use = [&](AccessTokens& tokens, const std::string& secret, std::chrono::seconds keep = 1h) {
        // The token's text is the number of the fetch, so each expected value tells whether a new
        // one was fetched.
        const auto fetch = [&] { return AccessTokens::Token{std::to_string(++fetched), keep}; };
        return tokens.Use("app", secret, fetch,
                          [](const std::string& token) {
                              return json::Object{{"by", token}};
                          })
            .at("by");
    };
    EXPECT_EQ(use(first, "secret"), "1");
    EXPECT_EQ(use(second, "secret"), "1");
    EXPECT_EQ(use(second, "wrong"), "2") << "whoever has another secret gets nothing of it";
    EXPECT_EQ(use(first, "brief", 0s), "3");
    // Token "3" was to be kept for 0 s, so it isn't found.
    EXPECT_EQ(use(first, "brief"), "4");
}

}  // namespace
}  // namespace chat
