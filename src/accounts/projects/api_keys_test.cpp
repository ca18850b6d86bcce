#include "accounts/projects/api_keys.h"

#include "accounts/projects/projects.h"
#include "accounts/test_accounts.h"

namespace accounts {
namespace {

class ApiKeysTest : public AccountsTest {
protected:
    ApiKeys& Keys() { return accounts_->apiKeys; }
    ApiKey Add(bool enabled = true) {
        ApiKey key;
        Write([&](storage::Connection& connection) {
            key = Keys().CreateDefaultApiKey(connection, "abc", "ann");
            connection.Update<ApiKey>("enabled=? where id=?", enabled, key.id);
        });
        return key;
    }
};
ON_EACH_DATABASE(ApiKeysTest);

TEST_P(ApiKeysTest, SecretComesBackButIsStoredEncrypted) {
    const ApiKey key = Add();
    EXPECT_EQ(key.secretId.size(), 36u);
    EXPECT_TRUE(key.secretId.starts_with("AKID"));
    EXPECT_EQ(key.secretKey.size(), 64u);
    EXPECT_NE(key.secretKey, ApiKeys::GenerateApiKey().secretKey);
    EXPECT_EQ(Keys().GetApiKeyBySecretId(key.secretId)->secretKey, key.secretKey);
    const auto stored = databases_->Main().Read([](storage::Connection& connection) {
        return connection.Value<std::string>("select secret_key from api_key").value();
    });
    EXPECT_EQ(stored.find(key.secretKey), std::string::npos);
    EXPECT_LE(stored.size(), 128u);
}

TEST_P(ApiKeysTest, OnlyEnabledKeysSign) {
    const std::string off = Add(false).secretId;
    const std::string first = Add().secretId;
    const std::string second = Add().secretId;
    EXPECT_FALSE(Keys().ValidateApiKey("unknown"));
    EXPECT_FALSE(Keys().ValidateApiKey(off));
    EXPECT_TRUE(Keys().ValidateApiKey(second));
    EXPECT_EQ(Keys().GetFirstEnabledApiKey("abc")->secretId, first);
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
