#include "accounts/credentials/credential_kinds.h"

#include <re2/re2.h>

#include <algorithm>
#include <cmath>

#include "base/network/addresses.h"
#include "base/reason.h"
#include "base/text/values.h"

namespace accounts {
namespace {

void Require(bool condition, std::string_view otherwise) {
    if (!condition) throw base::Error(base::codes::kInvalidParams, std::string(otherwise));
}

// Forms send arbitrary values: a value of another type counts as missing.
void Take(const json::Value& value, std::string& target) {
    if (value.is_string()) target = value.get_string();
}
void Take(const json::Value& value, bool& target) {
    if (value.is_bool()) target = value.get_bool();
    else if (value.is_string()) target = value.get_string() == "true";
}
void Take(const json::Value& value, std::int64_t& target) {
    if (value.is_int64()) target = value.get_int64();
    if (value.is_double() && std::abs(value.get_double()) < 9.2e18)
        target = static_cast<std::int64_t>(value.get_double());
}
void Take(const json::Value& value, double& target) {
    if (value.is_number()) target = value.to_number<double>();
}

template <json::Record T>
T Read(const json::Object& parameters) {
    T record;
    json::ForEachMember<T>([&](auto member) {
        if (const json::Value* value = parameters.if_contains(json::KeyOf<T>(member.name)))
            Take(*value, record.*member.pointer);
    });
    return record;
}

template <class... Texts>
bool AllSet(const Texts&... texts) {
    return (!texts.empty() && ...);
}

bool IsPort(std::int64_t number) { return number > 0 && number <= 65535; }

std::string Trimmed(const std::string& text) { return std::string(base::Trim(text)); }

Smtp ReadSmtp(const json::Object& parameters) {
    static const re2::RE2 kAddress(R"([a-zA-Z0-9_.+-]+@[a-zA-Z0-9-]+\.[a-zA-Z0-9-.]+)");
    auto smtp = Read<Smtp>(parameters);
    // Some servers, such as those of a company's own network, take mail without a login.
    const bool logs_in = !smtp.username.empty();
    Require(!smtp.host.empty() && (!logs_in || !smtp.password.empty()), "Host/Password should be set");
    Require(IsPort(smtp.port), "invalid port");
    if (!smtp.from.empty() && !re2::RE2::FullMatch(smtp.from, kAddress))
        base::ThrowInvalid("invalid smtp credential sender mail format:" + smtp.from,
                           base::OnPages("credentials.no_mail").With("value", smtp.from));
    return smtp;
}

Database ReadDatabase(const json::Object& parameters) {
    auto database = Read<Database>(parameters);
    for (const auto& [key, seconds] :
         {std::pair("connect-timeout", &database.connectTimeout), std::pair("read-timeout", &database.readTimeout)}) {
        const json::Value* value = parameters.if_contains(key);
        if (!value || !value->is_number() || value->to_number<double>() <= 0.1) *seconds = 60;
    }
    Require(AllSet(database.host, database.user, database.database), "Host/User/Database should be set");
    Require(IsPort(database.port), "invalid port");
    Require(database.connectTimeout > 0, "connect timeout should > 0");
    Require(database.readTimeout > 0, "read timeout should > 0");
    return database;
}

Ssh ReadSsh(const json::Object& parameters, bool is_hosted) {
    auto ssh = Read<Ssh>(parameters);
    ssh.host = Trimmed(ssh.host);
    Require(AllSet(ssh.host, ssh.user), "Host/User should be set");
    Require(IsPort(ssh.port), "Port is invalid");
    Require(!is_hosted || (base::Ip2Long(ssh.host) != 0 && base::IsPublicAddress(ssh.host)), "Host is not public ip");
    return ssh;
}

TelegramToken ReadTelegram(const json::Object& parameters) {
    auto bot = Read<TelegramToken>(parameters);
    Require(AllSet(bot.accessToken), "access token should be set");
    return bot;
}

DingTalkApp ReadDingTalkApp(const json::Object& parameters) {
    auto app = Read<DingTalkApp>(parameters);
    Require(AllSet(app.clientId, app.clientSecret), "client_id/client_secret should be set");
    return app;
}

FeishuApp ReadFeishuApp(const json::Object& parameters) {
    auto app = Read<FeishuApp>(parameters);
    Require(AllSet(app.appId, app.appSecret), "app_id/app_secret should be set");
    return app;
}

template <class Bot>
Bot ReadWebHook(const json::Object& parameters) {
    auto bot = Read<Bot>(parameters);
    Require(AllSet(bot.webhookUrl), "webhook_url should be set");
    return bot;
}

Redis ReadRedis(const json::Object& parameters) {
    Require(parameters.size() >= 3, "invalid parameter, host/port/auth is required");
    auto redis = Read<Redis>(parameters);
    Require(AllSet(redis.host), "Host should be set");
    Require(IsPort(redis.port), "invalid port");
    return redis;
}

Kafka ReadKafka(const json::Object& parameters) {
    auto kafka = Read<Kafka>(parameters);
    Require(AllSet(kafka.brokers), "Brokers should be set");
    Require(AllSet(kafka.topic), "Topic should be set");
    Require(AllSet(kafka.groupId), "GroupId should be set");
    return kafka;
}

Dropbox ReadDropbox(const json::Object& parameters) {
    Require(parameters.size() == 1, "invalid parameters, access token is required");
    auto dropbox = Read<Dropbox>(parameters);
    Require(AllSet(dropbox.accessToken), "access_token should be set");
    return dropbox;
}

template <class Pair>
Pair ReadSecretPair(const json::Object& parameters) {
    auto pair = Read<Pair>(parameters);
    Require(AllSet(pair.secretId, pair.secretKey), "SecretId/SecretKey should be set");
    return pair;
}

TencentCloudApiKey ReadTencentCloud(const json::Object& parameters) {
    Require(parameters.size() == 2, "invalid parameter,SecretId/SecretKey is required");
    return ReadSecretPair<TencentCloudApiKey>(parameters);
}

WeiXinWork ReadWeiXinWork(const json::Object& parameters) {
    auto app = Read<WeiXinWork>(parameters);
    Require(AllSet(app.corpId, app.corpSecret, app.agentId, app.token, app.encodingAesKey),
            "CorpId/CorpSecret/AgentID/Token/EncodingAESKey should be set");
    return app;
}

WeiXinOfficialAccount ReadOfficialAccount(const json::Object& parameters) {
    auto account = Read<WeiXinOfficialAccount>(parameters);
    Require(AllSet(account.appid, account.appSecret, account.token, account.encodingAesKey),
            "AppID/AppSecret/Token/EncodingAESKey should be set");
    if (!account.enableReplyMsg) return account;
    Require(account.msgType != "text" || AllSet(account.text), "text is required");
    Require(account.msgType != "image" || AllSet(account.image), "image is required");
    Require(account.msgType != "text+image" || AllSet(account.articleTitle) || AllSet(account.articleDescription) ||
                AllSet(account.articlePicurl) || AllSet(account.articleUrl),
            "article is required");
    return account;
}

WecomAiBot ReadWecomAiBot(const json::Object& parameters) {
    auto bot = Read<WecomAiBot>(parameters);
    Require(AllSet(bot.botId, bot.secret), "bot_id and secret should be set");
    return bot;
}

template <class Server>
Server ReadServer(const json::Object& parameters) {
    auto server = Read<Server>(parameters);
    Require(AllSet(server.serverUrl), "server_url should be set");
    return server;
}

template <class Key>
Key ReadSearchKey(const json::Object& parameters) {
    auto key = Read<Key>(parameters);
    key.apiKey = Trimmed(key.apiKey);
    Require(AllSet(key.apiKey), "api_key should be set");
    return key;
}

LLMApiKey ReadLlmKey(const json::Object& parameters) {
    auto key = Read<LLMApiKey>(parameters);
    for (const auto& [name, text] : {std::pair("api_key", &key.apiKey), std::pair("product", &key.product)}) {
        const json::Value* value = parameters.if_contains(name);
        if (!value || value->is_null() || value->is_string()) continue;
        Require(value->is_number(), "invalid data");
        *text = json::Text(*value);
    }
    return key;
}

template <auto Reader>
TypedCredential Call(const json::Object& parameters, bool is_hosted) {
    if constexpr (requires { Reader(parameters, is_hosted); }) return Reader(parameters, is_hosted);
    else return Reader(parameters);
}

template <class T, class... Parameters>
T ResultOf(T (*)(Parameters...));

struct Reading {
    TypedCredential (*read)(const json::Object& parameters, bool is_hosted);
    json::Value (*empty)();
};

// Lets the readers of single kinds stand in one table.
template <auto Reader>
constexpr Reading With = {Call<Reader>, [] { return json::ToValue(decltype(ResultOf(Reader))()); }};

struct Kind {
    std::string_view key;
    std::string_view title;
    Reading reading;
};

constexpr Kind kKinds[] = {
    {"smtp", "SMTP Config", With<ReadSmtp>},
    {"mysql-config", "MySQL Config", With<ReadDatabase>},
    {"database-config", "Database Config", With<ReadDatabase>},
    {"ssh", "SSH Config", With<ReadSsh>},
    {"telegram", "Telegram AccessToken", With<ReadTelegram>},
    {"dingtalk-app", "DingTalk App Key", With<ReadDingTalkApp>},
    {"dingtalk-bot", "DingTalk Bot Key", With<ReadWebHook<DingTalkBot>>},
    {"feishu-app", "Feishu App Key", With<ReadFeishuApp>},
    {"feishu-bot", "FeiShu Bot Key", With<ReadWebHook<FeishuBot>>},
    {"redis-auth", "Redis Config", With<ReadRedis>},
    {"kafka-auth", "Kafka Config", With<ReadKafka>},
    {"dropbox-access-token", "Dropbox AccessToken", With<ReadDropbox>},
    {"tencent-cloud-api-key", "Tencent Cloud Api Key", With<ReadTencentCloud>},
    {"voice-secret", "Voice Api Key", With<ReadSecretPair<VoiceSecret>>},
    {"weixin-work", "WeiXin Work", With<ReadWeiXinWork>},
    {"wechat-work-bot", "WeiXin Work Bot", With<ReadWebHook<WeChatWorkBot>>},
    {"weixin-official-account", "WeiXin Official Account", With<ReadOfficialAccount>},
    {"wecom-aibot", "WeCom AI Bot", With<ReadWecomAiBot>},
    {"qdrant", "Qdrant", With<ReadServer<Qdrant>>},
    {"yuanbao-apikey", "Yuanbao Search Api Key", With<ReadSearchKey<YuanbaoApiKey>>},
    {"deepseek-apikey", "DeepSeek Search Api Key", With<ReadSearchKey<DeepseekApiKey>>},
    {"ollama-server", "Ollama Server", With<ReadServer<OllamaServer>>},
    {"kimi-apikey", "Kimi Api Key", With<Read<KimiApiKey>>},
    {"qwen-apikey", "QWen Api Key", With<Read<QWenApiKey>>},
    {"doubao-apikey", "DouBao Api Key", With<Read<DouBaoApiKey>>},
    {"openai-apikey", "OpenAI Api Key", With<Read<OpenAIApiKey>>},
    {"llm-apikey", "LLM Api Key", With<ReadLlmKey>},
};

const Kind* FindKind(std::string_view key) {
    const Kind* const kind = std::ranges::find(kKinds, key, &Kind::key);
    return kind == std::end(kKinds) ? nullptr : kind;
}

}  // namespace

TypedCredential NewCredential(std::string_view key, const json::Value& parameters, bool is_hosted) {
    Require(!parameters.is_null(), "invalid input");
    Require(parameters.is_object(), "invalid data");
    const Kind* const kind = FindKind(key);
    Require(kind != nullptr, "invalid credential template");
    return kind->reading.read(parameters.get_object(), is_hosted);
}

std::string_view CredentialTitle(std::string_view key) {
    const Kind* const kind = FindKind(key);
    return kind ? kind->title : std::string_view();
}

std::vector<CredentialKind> CredentialKinds() {
    std::vector<CredentialKind> kinds;
    for (const Kind& kind : kKinds) kinds.push_back({kind.key, kind.title, kind.reading.empty().as_object()});
    return kinds;
}

}  // namespace accounts
