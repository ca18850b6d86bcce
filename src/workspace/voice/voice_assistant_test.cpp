/*
 * Checks how the configuration's secret key is stored, kept and read, on each kind of database.
 * The tests write through VoiceAssistant or straight into the table, and compare what it returns
 * with the column's raw content.
 */
#include "workspace/voice/voice_assistant.h"

#include <gtest/gtest.h>

#include "accounts/test_accounts.h"
#include "base/crypto/crypto.h"
#include "workspace/schema.h"

namespace workspace {
namespace {

class VoiceAssistantTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    void SetUp() override {
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_.emplace(GetParam());
        databases_.emplace(home_->Open());
        databases_->Main().Prepare(Tables());
        assistant_.emplace(*databases_, flag_);
    }

    // Reads the column past VoiceAssistant, which would decrypt it; "none" means that there is no
    // row.
    std::string Stored() {
        return databases_->Main().Read([](storage::Connection& connection) {
            return connection.Value<std::string>("select secret_key from voice_assistant_config").value_or("none");
        });
    }

    // 16 characters, a valid length for an AES key. It is declared before assistant_, which keeps
    // a reference to it.
    const config::CmdFlag flag_{.credentialKey = "0123456789abcdef"};
    std::optional<storage::TestDatabase> home_;
    std::optional<storage::Databases> databases_;
    std::optional<VoiceAssistant> assistant_;
};
ON_EACH_DATABASE(VoiceAssistantTest);

TEST_P(VoiceAssistantTest, KeepsItsSecretKey) {
    EXPECT_FALSE(assistant_->GetVoiceAssistantConfig().enabled);
    const std::string secret(100, 'k');
    assistant_->AddOrUpdateVoiceAssistantConfig({.user = "ann", .secretKey = secret, .enabled = true});
    EXPECT_EQ(Stored(), base::AesEncrypt(flag_.credentialKey, secret));

    // People see it masked, and send it back so.
    for (const char* sent : {"", "kkk****kkkk"}) {
        // The second text is the mask of the 100 letters: three, four stars, four. Only the key is
        // carried over: enabled isn't sent, so it becomes false.
        assistant_->AddOrUpdateVoiceAssistantConfig({.user = "bob", .apiKey = "x", .secretKey = sent});
        const VoiceAssistantConfig config = assistant_->GetVoiceAssistantConfig();
        EXPECT_EQ(std::tie(config.user, config.secretKey, config.enabled), std::tuple("bob", secret, false)) << sent;
    }
}

TEST_P(VoiceAssistantTest, EncryptsAnOldPlainKeyWithTheNextWrite) {
    databases_->Main().Write([](storage::Connection& connection) {
        VoiceAssistantConfig old{.secretKey = "plain key"};
        connection.Insert(old);
    });
    // The stored text can't be decrypted, so it is returned as it is.
    EXPECT_EQ(assistant_->GetVoiceAssistantConfig().secretKey, "plain key");
    // An empty configuration names no key, so the old one is kept, and this write encrypts it.
    assistant_->AddOrUpdateVoiceAssistantConfig({});
    EXPECT_EQ(Stored(), base::AesEncrypt(flag_.credentialKey, "plain key"));
}

}  // namespace
}  // namespace workspace
