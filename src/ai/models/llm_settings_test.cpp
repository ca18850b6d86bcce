#include "ai/models/llm_settings.h"

#include "accounts/credentials/credentials.h"
#include "accounts/test_accounts.h"
#include "ai/schema.h"

namespace ai {
namespace {

class LLMSettingsTest : public accounts::AccountsTest {
protected:
    void SetUp() override {
        AccountsTest::SetUp();
        if (IsSkipped()) return;
        databases_->Main().Prepare(Tables());
        settings_ = std::make_unique<LLMSettings>(*databases_, accounts_->credentials);
    }
    std::int64_t AddKey(const std::string& product, const std::string& key, bool is_default = false) {
        return accounts_->credentials.AddCred(
            {.name = "key",
             .project = "p",
             .template_ = "llm-apikey",
             .default_ = is_default,
             .parameters = json::Text(json::Object{{"product", product}, {"api_key", key}, {"temperature", 0.5}})});
    }
    static LLMProvider Row(const std::string& provider, const std::string& model, std::int64_t max_tokens = 0) {
        LLMProvider row;
        row.provider = provider;
        row.defaultModel = model;
        row.maxOutputTokens = max_tokens;
        return row;
    }
    std::vector<std::string> Order() { return accounts::Each(settings_->GetLLMSetting("p"), &LLMProvider::provider); }

    std::unique_ptr<LLMSettings> settings_;
};
ON_EACH_DATABASE(LLMSettingsTest);

using Names = std::vector<std::string>;

TEST_P(LLMSettingsTest, TheProviderChosenLastIsTheProjects) {
    settings_->ModifyLLMSetting("p", {Row("glm", "a")});
    settings_->ModifyLLMSetting("p", {Row("qwen", "b", -5)});
    EXPECT_EQ(Order(), (Names{"qwen", "glm"}));
    EXPECT_EQ(settings_->GetLLMSetting("p", "qwen")->maxOutputTokens, 0);

    // A form that sends everything changes the choice only by what it changes.
    settings_->ModifyLLMSetting("p", {Row("glm", "a"), Row("qwen", "b")});
    EXPECT_EQ(Order(), (Names{"qwen", "glm"}));
    settings_->ModifyLLMSetting("p", {Row("glm", "a2"), Row("qwen", "b")});
    EXPECT_EQ(Order(), (Names{"glm", "qwen"}));
    settings_->ModifyLLMSetting("p", {Row("qwen", "b2")}, false);
    settings_->ModifyLLMSetting("p", {Row("kimi", "c")}, false);
    EXPECT_EQ(Order(), (Names{"glm", "qwen", "kimi"}));
    EXPECT_EQ(settings_->GetLLMSetting("p", "qwen")->defaultModel, "b2");
    settings_->ModifyLLMSetting("p", {Row("qwen", "b")});
    EXPECT_EQ(Order(), (Names{"qwen", "glm", "kimi"}));
    EXPECT_TRUE(settings_->GetLLMSetting("other").empty());
}

TEST_P(LLMSettingsTest, TheNewestKeyOfAProviderCounts) {
    EXPECT_THROW(settings_->GetLLMCredential("p", ""), base::Error);
    EXPECT_FALSE(settings_->CheckProjectLLMReady("p").ready);
    AddKey("openai", "sk-older-key", true);
    AddKey("openai", "sk-newer-key");
    AddKey("deepseek", "");
    AddKey("custom", "");
    EXPECT_EQ(settings_->GetLLMCredential("p", "openai").apiKey, "sk-newer-key");
    EXPECT_EQ(settings_->GetLLMCredential("p", "openai").temperature, 0.5);
    EXPECT_EQ(settings_->GetLLMCredential("p", "").apiKey, "sk-older-key");
    EXPECT_EQ(settings_->GetLLMCredential("p", "custom").apiKey, "");
    try {
        settings_->GetLLMCredential("p", "deepseek");
        ADD_FAILURE() << "an empty key counts";
    } catch (const base::Error& error) {
        EXPECT_STREQ(error.what(), "no LLM credential found for provider \"deepseek\"");
    }
    EXPECT_EQ(
        settings_->GetAllLLMCredentialMasked("p"),
        (std::map<std::string, std::string>{{"openai", "sk-n****-key"}, {"deepseek", "****"}, {"custom", "****"}}));
    EXPECT_EQ(settings_->ResolveProjectLLM("p").product, "openai");
    EXPECT_EQ(settings_->ResolveProjectLLM("p").model, "auto");
}

TEST_P(LLMSettingsTest, AQuickSetupChoosesProviderModelAndKey) {
    settings_->QuickSetupLLM("p", "ann", "qwen", "sk-first", "");
    const auto made = accounts_->credentials.GetCreditsByTemplate("p", "llm-apikey");
    ASSERT_EQ(made.size(), 1u);
    EXPECT_EQ(made[0].name, "Qwen API Key");
    EXPECT_TRUE(made[0].default_);
    EXPECT_EQ(settings_->GetLLMSetting("p", "qwen")->visionModel, "qwen3-vl-plus");

    settings_->QuickSetupLLM("p", "ann", "openai", "sk-other", "mine");
    settings_->QuickSetupLLM("p", "bob", "qwen", "sk-second", "");
    EXPECT_EQ(accounts_->credentials.GetCreditsByTemplate("p", "llm-apikey").size(), 2u);
    const ResolvedLLM llm = settings_->ResolveProjectLLM("p");
    EXPECT_EQ(llm.product + llm.model + llm.apiKey, "qwenqwen-plussk-second");
    settings_->QuickSetupLLM("p", "ann", "openai", "", "newer");
    EXPECT_EQ(settings_->ResolveProjectLLM("p").apiKey, "sk-other");
    EXPECT_THROW(settings_->QuickSetupLLM("p", "ann", "", "x", ""), base::Error);

    // With a setting for a provider whose key is gone, another provider's isn't taken.
    settings_->ModifyLLMSetting("p", {Row("glm", "a")});
    EXPECT_THROW(settings_->ResolveProjectLLM("p"), base::Error);
    const ProjectLLMStatus status = settings_->CheckProjectLLMReady("p");
    EXPECT_EQ(std::tuple(status.ready, status.hasModelSetting, status.provider, status.model),
              std::tuple(false, true, "glm", "a"));
}

}  // namespace
}  // namespace ai
