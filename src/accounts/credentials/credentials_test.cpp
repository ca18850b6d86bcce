#include "accounts/credentials/credentials.h"

#include <fmt/format.h>

#include "accounts/test_accounts.h"
#include "base/crypto/crypto.h"

namespace accounts {
namespace {

// A binding that records its calls.
struct Bots final : CredentialBinding {
    std::vector<std::string> BotsOf(storage::Connection&, const Credential&) override { return names; }
    void Write(storage::Connection&, const Credential* before, const Credential* after) override {
        written.push_back(Token(before) + ">" + Token(after));
        if (breaks) throw base::Error(base::codes::kInternal, "broken");
    }
    void Follow(const Credential* before, const Credential* after) override {
        followed.push_back(Token(before) + ">" + Token(after));
    }
    static std::string Token(const Credential* credential) {
        if (!credential) return "";
        return std::string(json::Parse(credential->parameters).at("access_token").as_string()) +
               (credential->default_ ? "!" : "");
    }

    std::vector<std::string> names, written, followed;
    bool breaks = false;
};

class CredentialsTest : public AccountsTest {
protected:
    Credentials& Store() { return accounts_->credentials; }
    std::int64_t Add(const std::string& kind, const std::string& parameters, bool is_default = false,
                     const std::string& project = "p") {
        return Store().AddCred({.name = kind + " " + std::to_string(++count_),
                                .project = project,
                                .template_ = kind,
                                .default_ = is_default,
                                .parameters = parameters});
    }
    std::int64_t DefaultOf(const std::string& kind) {
        const auto credential = Store().GetCreditByIdOrDefaultCred("p", kind, 0);
        return credential ? credential->id : 0;
    }
    std::vector<std::string> Names(const std::string& keyword, const std::vector<std::string>& kinds) {
        return Each(Store().GetCreditList("p", 0, 0, keyword, kinds).list, &Credential::name);
    }

    int count_ = 0;
};
ON_EACH_DATABASE(CredentialsTest);

struct Mailbox {
    std::string password;
};
BOOST_DESCRIBE_STRUCT(Mailbox, (), (password))

const std::string kSmtp = R"({"host":"h","port":25,"password":"secret-1"})";

TEST_P(CredentialsTest, ParametersAreStoredEncrypted) {
    const auto id = Add("smtp", kSmtp);
    EXPECT_EQ(Store().GetCreditByIdAndUser("p", id)->parameters, kSmtp);
    EXPECT_EQ(Store().Need<Mailbox>("p", "smtp", id, "Mail").password, "secret-1");
    const auto stored = databases_->Main().Read([](storage::Connection& connection) {
        return connection.Value<std::string>("select parameters from credential").value();
    });
    EXPECT_EQ(stored, base::AesEncrypt(flag_.credentialKey, kSmtp));

    EXPECT_FALSE(Store().GetCreditByIdAndUser("q", id));
    EXPECT_FALSE(Store().UpdateCreditTrans({.id = id, .project = "q", .template_ = "smtp", .parameters = kSmtp}));
    EXPECT_FALSE(Store().DelCredit("q", id));
    EXPECT_FALSE(Store().ModifyDefaultCred("q", id));
    EXPECT_EQ(FailureOf([&] { Store().Need("q", "smtp", id, "Mail"); }),
              "internalError: invalid credential id in + app[Mail]");
    EXPECT_EQ(FailureOf([&] { Store().Need("q", "telegram", id, "Mail"); }),
              fmt::format("internalError: invalid credential id:{} in app name:Mail ", id));
    EXPECT_EQ(FailureOf([&] { Store().Need("p", "ssh", id, "Mail"); }),
              "internalError: ssh credential is required, not smtp credential");
}

TEST_P(CredentialsTest, UnreadableParametersStayAsTheyAre) {
    const auto id = Add("smtp", kSmtp);
    flag_.credentialKey = "another-key-0000";
    EXPECT_EQ(Store().GetCreditByIdAndUser("p", id)->parameters, "");
    EXPECT_EQ(FailureOf([&] { Store().Need("p", "smtp", id, "Mail"); }),
              "internalError: the credential \"smtp 1\" can't be read");
    EXPECT_TRUE(Store().ModifyDefaultCred("p", id));
    flag_.credentialKey = "0123456789abcdef";
    EXPECT_EQ(Store().GetCreditByIdAndUser("p", id)->parameters, kSmtp);
}

TEST_P(CredentialsTest, OneDefaultOfEachKind) {
    const auto first = Add("smtp", kSmtp, true);
    const auto other = Add("kimi-apikey", "{}", true);
    const auto elsewhere = Add("smtp", kSmtp, true, "q");
    EXPECT_EQ(DefaultOf("smtp"), first);
    const auto second = Add("smtp", kSmtp, true);
    EXPECT_EQ(DefaultOf("smtp"), second);
    EXPECT_TRUE(Store().ModifyDefaultCred("p", first));
    EXPECT_EQ(DefaultOf("smtp"), first);
    EXPECT_TRUE(Store().UpdateCreditTrans(
        {.id = second, .project = "p", .template_ = "smtp", .default_ = true, .parameters = kSmtp}));
    EXPECT_EQ(DefaultOf("smtp"), second);
    EXPECT_TRUE(Store().ModifyDefaultCred("p", second));
    EXPECT_EQ(DefaultOf("smtp"), 0);
    EXPECT_EQ(DefaultOf("kimi-apikey"), other);
    EXPECT_TRUE(Store().GetCreditByIdAndUser("q", elsewhere)->default_);
}

TEST_P(CredentialsTest, OutsideAccountsBelongToOneCredential) {
    const struct {
        std::string_view kind, parameters, same, account, refusal;
    } cases[] = {
        {"telegram", R"({"access_token":"t"})", R"({"access_token":"t","x":1})", "t",
         "duplicated telegram credential(telegram {})"},
        {"mysql-config", R"({"host":"db1","port":3306,"user":"root","password":"a","database":"crm"})",
         R"({"host":"db1","port":3306.0,"user":"root","password":"b","database":"crm"})", "root:pwd@tcp(db1:3306)/crm",
         "duplicated database credential(mysql-config {})"},
        {"weixin-work", R"({"corp_id":"ww1","corp_secret":"s","agent_id":"42","token":"t","encoding_aes_key":"k"})",
         R"({"corp_id":"ww1","corp_secret":"x","agent_id":"42","token":"x","encoding_aes_key":"x"})", "/ww1/42",
         "duplicated weixin-work credential(weixin-work {})"},
    };
    for (const auto& [kind, parameters, same, account, refusal] : cases) {
        const std::string key(kind);
        const auto id = Add(key, std::string(parameters));
        EXPECT_EQ(Store().GetCreditByIdAndUser("p", id)->others, kind == "telegram" ? "" : account);
        const std::string message = fmt::format(fmt::runtime(refusal), count_);
        EXPECT_EQ(FailureOf([&] { Add(key, std::string(same), true); }), "internalError: " + message);
        EXPECT_EQ(DefaultOf(key), 0);
        EXPECT_TRUE(
            Store().UpdateCreditTrans({.id = id, .project = "p", .template_ = key, .parameters = std::string(same)}));
        EXPECT_GT(Add(key, std::string(same), false, "q"), 0);
    }
    const std::string database = R"({"host":"db1","port":3306,"user":"root","database":"crm"})";
    EXPECT_NE(Add("database-config", database), Add("database-config", database));
}

TEST_P(CredentialsTest, ListsShowTheNewestFirst) {
    Add("smtp", kSmtp);
    Add("llm-apikey", R"({"api_key":"k","product":"openai"})");
    Add("llm-apikey", R"({"api_key":"k","product":"deepseek"})");
    Add("smtp", kSmtp, false, "q");
    EXPECT_EQ(FailureOf([&] { Add("llm-apikey", R"({"product":7})"); }), "internalError: product should be a text");
    EXPECT_EQ(Names("", {}), (std::vector<std::string>{"llm-apikey 3", "llm-apikey 2", "smtp 1"}));
    EXPECT_EQ(Names("", {"smtp", "x') or ('"}), std::vector<std::string>{"smtp 1"});
    EXPECT_EQ(Names("", {"unknown"}), std::vector<std::string>{});
    EXPECT_EQ(Names("LLM", {"smtp"}), (std::vector<std::string>{"llm-apikey 3", "llm-apikey 2"}));
    EXPECT_EQ(Names("secret-1", {}), std::vector<std::string>{});
    EXPECT_EQ(Each(Store().GetEmbeddingCreditList("p", {"openai", "qwen"}), &Credential::name),
              std::vector<std::string>{"llm-apikey 2"});
}

TEST_P(CredentialsTest, BotsFollowEveryChange) {
    Bots bots;
    Store().Bind(bots);
    const auto id = Add("telegram", R"({"access_token":"a"})");
    Store().UpdateCreditTrans(
        {.id = id, .project = "p", .template_ = "telegram", .parameters = R"({"access_token":"b"})"});
    Store().ModifyDefaultCred("p", id);
    bots.breaks = true;
    EXPECT_EQ(FailureOf([&] { Store().ModifyDefaultCred("p", id); }), "internalError: broken");
    EXPECT_EQ(DefaultOf("telegram"), id);
    bots.breaks = false;
    bots.names = {"Weather", "Stocks"};
    EXPECT_EQ(FailureOf([&] { Store().DelCredit("p", id); }),
              "internalError: current credential is used by chatbots:[Weather Stocks]");
    bots.names.clear();
    EXPECT_TRUE(Store().DelCredit("p", id));
    EXPECT_EQ(bots.followed, (std::vector<std::string>{">a", "a>b", "b>b!", "b!>"}));
    EXPECT_EQ(bots.written, (std::vector<std::string>{">a", "a>b", "b>b!", "b!>b", "b!>"}));
}

}  // namespace
}  // namespace accounts
