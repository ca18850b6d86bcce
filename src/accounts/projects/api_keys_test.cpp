#include "accounts/test_accounts.h"

namespace accounts {
namespace {

class ApiKeysTest : public AccountsTest {
protected:
    ApiKeys& Keys() { return accounts_->apiKeys; }
    void Add(const ApiKeys::Pair& pair, bool enabled = true) {
        ApiKey key;
        key.project = "abc";
        key.secretId = pair.secretId;
        key.secretKey = pair.secretKey;
        key.enabled = enabled;
        Keys().CreateApiKey(key);
    }
};
ON_EACH_DATABASE(ApiKeysTest);

TEST_P(ApiKeysTest, SecretComesBackButIsStoredEncrypted) {
    const ApiKeys::Pair pair = ApiKeys::GenerateApiKey();
    EXPECT_EQ(pair.secretId.size(), 36u);
    EXPECT_TRUE(pair.secretId.starts_with("AKID"));
    EXPECT_EQ(pair.secretKey.size(), 64u);
    EXPECT_NE(pair.secretKey, ApiKeys::GenerateApiKey().secretKey);

    Add(pair);
    EXPECT_EQ(Keys().GetApiKeyBySecretId(pair.secretId)->secretKey, pair.secretKey);
    const auto stored = databases_->Main().Read([](storage::Connection& connection) {
        return connection.Value<std::string>("select secret_key from api_key").value();
    });
    EXPECT_EQ(stored.find(pair.secretKey), std::string::npos);
    EXPECT_LE(stored.size(), 128u);
}

TEST_P(ApiKeysTest, OnlyEnabledKeysSign) {
    Add({"off", "x"}, false);
    Add({"first", "x"});
    Add({"second", "x"});
    EXPECT_FALSE(Keys().ValidateApiKey("unknown"));
    EXPECT_FALSE(Keys().ValidateApiKey("off"));
    EXPECT_TRUE(Keys().ValidateApiKey("second"));
    EXPECT_EQ(Keys().GetFirstEnabledApiKey("abc")->secretId, "first");
}

TEST_P(ApiKeysTest, ProjectWithoutAnyKeyGetsItsDefaultOne) {
    const std::string project = accounts_->projects.CreateProject("ann", "Garden");
    Write([](storage::Connection& connection) { connection.Update<ApiKey>("enabled=?", false); });
    EXPECT_FALSE(Keys().GetFirstEnabledApiKey(project));

    Write([](storage::Connection& connection) { connection.Delete<ApiKey>(""); });
    const auto made = Keys().GetFirstEnabledApiKey(project).value();
    EXPECT_EQ(made.user, "ann");
    EXPECT_EQ(Keys().ValidateApiKey(made.secretId)->secretKey, made.secretKey);
    EXPECT_FALSE(Keys().GetFirstEnabledApiKey("no such project"));
    EXPECT_EQ(Rows<ApiKey>(), 1);
}

}  // namespace
}  // namespace accounts
