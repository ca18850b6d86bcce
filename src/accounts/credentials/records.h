/*
 * Holds the records that ReadParameters fills from a credential's JSON. The BOOST_DESCRIBE_STRUCT
 * line after each struct names the members it can reach, and kJsonKeys or kJsonNames settles under
 * which keys they are looked up. A default stays wherever the form sends nothing usable, so zero,
 * false and "" also stand for "not given". Shared members sit in a base struct, and the derived
 * ones inherit its key rule along with them.
 */
#pragma once

#include <cstdint>
#include <string>

#include "base/json/json.h"

// What the parameters of each kind of credential hold. Some kinds share their members and differ only in their name.
namespace accounts {

struct Smtp {
    std::string username;
    std::string password;
    std::string host;
    // Stays 0 when the form has no number here; a string such as "25" is not converted.
    std::int64_t port = 0;
    std::string from;
    // The string "true" turns this on as well as the JSON boolean.
    bool https = false;
};
BOOST_DESCRIBE_STRUCT(Smtp, (), (username, password, host, port, from, https))

struct Database {
    std::string host;
    std::int64_t port = 0;
    std::string user;
    std::string password;
    std::string database;
    std::int64_t connectTimeout = 0;  // seconds
    std::int64_t readTimeout = 0;
    std::string charset;

    // These two keys are written with a hyphen, so each is spelled out; the other members need no
    // entry.
    static constexpr json::KeyName kJsonNames[] = {{"connectTimeout", "connect-timeout"},
                                                   {"readTimeout", "read-timeout"}};
};
// A member added above has to be listed here too, or ReadParameters passes over it.
BOOST_DESCRIBE_STRUCT(Database, (), (host, port, user, password, database, connectTimeout, readTimeout, charset))

struct Ssh {
    std::string host;
    std::int64_t port = 0;
    std::string user;
    std::string password;    // with a private key: the one that opens it
    std::string privateKey;  // in OpenSSH's or PEM's form; "": the user signs in by password

    // Turns member names into keys with underscores: privateKey is read from "private_key".
    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(Ssh, (), (host, port, user, password, privateKey))

// How a bot answers the commands that every bot knows, such as "/help".
struct BotHelp {
    bool enableBuiltinCmd = false;
    std::string helpCmdTip;
    std::string manCmdUnderlineTip;   // at the end of what "/man" answers
    std::string listCmdUnderlineTip;  // and "/list"

    // The bots that derive from this inherit the rule, so clientId of DingTalkApp is read from
    // "client_id".
    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(BotHelp, (), (enableBuiltinCmd, helpCmdTip, manCmdUnderlineTip, listCmdUnderlineTip))

struct TelegramToken : BotHelp {
    std::string accessToken;
    std::string webhookUrl;
    std::string receiveMessage;  // "callback": the platform calls this server; else it is polled
};
// Naming BotHelp as the base is what brings its four members in with these three.
BOOST_DESCRIBE_STRUCT(TelegramToken, (BotHelp), (accessToken, webhookUrl, receiveMessage))

struct DingTalkApp : BotHelp {
    std::string clientId;
    std::string clientSecret;
    std::string robotCode;
};
BOOST_DESCRIBE_STRUCT(DingTalkApp, (BotHelp), (clientId, clientSecret, robotCode))

struct FeishuApp : BotHelp {
    std::string appId;
    std::string appSecret;
};
BOOST_DESCRIBE_STRUCT(FeishuApp, (BotHelp), (appId, appSecret))

struct WebHook {
    std::string webhookUrl;
    std::string secret;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(WebHook, (), (webhookUrl, secret))
struct DingTalkBot : WebHook {};
// Nothing of its own to list, yet a type of its own, so that templates can tell the kinds of bot
// apart.
BOOST_DESCRIBE_STRUCT(DingTalkBot, (WebHook), ())
struct FeishuBot : WebHook {};
BOOST_DESCRIBE_STRUCT(FeishuBot, (WebHook), ())
struct WeChatWorkBot : WebHook {};
BOOST_DESCRIBE_STRUCT(WeChatWorkBot, (WebHook), ())

struct Redis {
    std::string host;
    std::int64_t port = 0;
    std::string auth;
};
BOOST_DESCRIBE_STRUCT(Redis, (), (host, port, auth))

struct Kafka {
    std::string brokers;
    std::string topic;
    std::string groupId;
    std::string username;
    std::string password;

    // groupId becomes "group_id"; the one-word members keep their names.
    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(Kafka, (), (brokers, topic, groupId, username, password))

struct Dropbox {
    std::string accessToken;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(Dropbox, (), (accessToken))

struct SecretPair {
    std::string secretId;
    std::string secretKey;

    // Holds for VoiceSecret too, whose platform is read beside "secret_id" and "secret_key".
    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(SecretPair, (), (secretId, secretKey))
struct TencentCloudApiKey : SecretPair {};
BOOST_DESCRIBE_STRUCT(TencentCloudApiKey, (SecretPair), ())
struct VoiceSecret : SecretPair {
    std::string platform;
};
BOOST_DESCRIBE_STRUCT(VoiceSecret, (SecretPair), (platform))

struct WeiXinWork {
    std::string corpId;
    std::string corpSecret;
    std::string agentId;
    std::string token;
    std::string encodingAesKey;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(WeiXinWork, (), (corpId, corpSecret, agentId, token, encodingAesKey))

struct WeiXinOfficialAccount {
    // Written without a capital, so its key is "appid", while appSecret has "app_secret".
    std::string appid;
    std::string appSecret;
    std::string token;
    std::string encodingAesKey;
    bool enableReplyMsg = false;
    std::string text;
    std::string msgType;  // "text", "image", "text+image" or "workflow"
    std::string image;
    // A number sent as a string leaves this 0, as with the ports.
    std::int64_t workflowId = 0;
    std::string articleTitle;
    std::string articleDescription;
    // Only a capital starts a new word: the key is "article_picurl".
    std::string articlePicurl;
    std::string articleUrl;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(WeiXinOfficialAccount, (),
                      (appid, appSecret, token, encodingAesKey, enableReplyMsg, text, msgType, image, workflowId,
                       articleTitle, articleDescription, articlePicurl, articleUrl))

struct WecomAiBot : BotHelp {
    std::string botId;
    std::string secret;
};
BOOST_DESCRIBE_STRUCT(WecomAiBot, (BotHelp), (botId, secret))

struct ServerUrl {
    std::string serverUrl;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(ServerUrl, (), (serverUrl))
struct Qdrant : ServerUrl {};
BOOST_DESCRIBE_STRUCT(Qdrant, (ServerUrl), ())
struct OllamaServer : ServerUrl {};
BOOST_DESCRIBE_STRUCT(OllamaServer, (ServerUrl), ())

struct ServiceKey {
    std::string apiKey;

    // Reaches the keys of the providers below as well, so each of them reads "api_key".
    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(ServiceKey, (), (apiKey))
struct YuanbaoApiKey : ServiceKey {};
BOOST_DESCRIBE_STRUCT(YuanbaoApiKey, (ServiceKey), ())
struct DeepseekApiKey : ServiceKey {};
BOOST_DESCRIBE_STRUCT(DeepseekApiKey, (ServiceKey), ())
struct KimiApiKey : ServiceKey {};
BOOST_DESCRIBE_STRUCT(KimiApiKey, (ServiceKey), ())
struct QWenApiKey : ServiceKey {};
BOOST_DESCRIBE_STRUCT(QWenApiKey, (ServiceKey), ())
struct DouBaoApiKey : ServiceKey {};
BOOST_DESCRIBE_STRUCT(DouBaoApiKey, (ServiceKey), ())
struct OpenAIApiKey : ServiceKey {};
BOOST_DESCRIBE_STRUCT(OpenAIApiKey, (ServiceKey), ())
struct LLMApiKey : ServiceKey {
    std::string product;     // the provider: "openai", "qwen", ...
    // Whole numbers are taken as well, so 1 gives 1.0; a 0 from the form looks the same as none.
    double temperature = 0;  // 0: the model's own
};
BOOST_DESCRIBE_STRUCT(LLMApiKey, (ServiceKey), (product, temperature))

}  // namespace accounts
