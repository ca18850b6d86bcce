/*
 * Tests CheckedParameters from outside, by the messages it throws and the values it returns.
 * FailureOf turns a failure into its text and a success into "", so that the tables of cases can
 * hold both. The other tests read the checked parameters into a record, and try addresses under
 * the rules of the hosted service.
 */
#include "accounts/credentials/credential_kinds.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include "accounts/credentials/parameters.h"

namespace accounts {
namespace {

// Catches base::Error alone, so another exception fails the test instead of passing for a message.
std::string FailureOf(std::string_view key, std::string_view parameters, bool is_hosted = false) {
    try {
        CheckedParameters(key, json::Parse(parameters), is_hosted);
        return {};
    } catch (const base::Error& error) {
        return error.what();
    }
}

TEST(CredentialKindsTest, EveryKindSaysWhatIsMissing) {
    // Some rows stand at an edge. The port 68842 would be 3306 if it were cut to 16 bits, and
    // 1e300 fits no integer. An agent_id of 42 is a number where text is required, so it counts as
    // missing. "true" as text switches the reply on and its image is asked for, while "TRUE"
    // doesn't, so the same parameters pass.
    const struct {
        // `failure` is the whole message, compared exactly; "" marks parameters that must pass.
        std::string_view key, parameters, failure;
    } cases[] = {
        {"basic-auth", "{}", "invalid credential template"},
        {"smtp", "null", "invalid input"},
        {"smtp", "42", "invalid data"},
        {"smtp", R"({"port": 25, "password": "p"})", "Host/Password should be set"},
        {"smtp", R"({"host": "h", "port": 25, "username": "u"})", "Host/Password should be set"},
        {"smtp", R"({"host": "h", "port": 25})", ""},
        {"smtp", R"({"host": "h", "password": "p"})", "invalid port"},
        {"smtp", R"({"host": "h", "password": "p", "port": 25, "from": "a@b"})",
         "invalid smtp credential sender mail format:a@b"},
        {"smtp", R"({"host": "h", "password": "p", "port": 25, "from": "a@b.c"})", ""},
        {"smtp", R"({"host": "h", "password": "p", "port": 25, "from": ""})", ""},
        {"mysql-config", R"({"host": "h", "user": "u"})", "Host/User/Database should be set"},
        {"mysql-config", R"({"host": "h", "user": "u", "database": "d", "port": "3306"})", "invalid port"},
        {"database-config", R"({"host": "h", "user": "u", "database": "d", "port": 1e300})", "invalid port"},
        {"database-config", R"({"host": "h", "user": "u", "database": "d", "port": 1, "connect-timeout": 0.5})",
         "connect timeout should > 0"},
        {"database-config", R"({"host": "h", "user": "u", "database": "d", "port": 68842})", "invalid port"},
        {"ssh", R"({"user": "u", "port": 22})", "Host/User should be set"},
        {"ssh", R"({"host": "10.0.0.1", "user": "u", "port": 22})", ""},
        {"telegram", "{}", "access token should be set"},
        {"dingtalk-app", "{}", "client_id/client_secret should be set"},
        {"dingtalk-bot", "{}", "webhook_url should be set"},
        {"feishu-app", R"({"app_id": "a", "app_secret": "s"})", ""},
        {"redis-auth", R"({"host": "h", "port": 1})", "invalid parameter, host/port/auth is required"},
        {"redis-auth", R"({"host": "h", "port": 1, "auth": ""})", ""},
        {"kafka-auth", R"({"brokers": "b", "topic": "t"})", "GroupId should be set"},
        {"dropbox-access-token", R"({"access_token": "t", "x": 1})", "invalid parameters, access token is required"},
        {"dropbox-access-token", R"({"x": 1})", "access_token should be set"},
        {"tencent-cloud-api-key", R"({"secret_id": "i", "secret_key": "k", "x": 1})",
         "invalid parameter,SecretId/SecretKey is required"},
        {"voice-secret", R"({"secret_id": "i"})", "SecretId/SecretKey should be set"},
        {"weixin-work",
         R"({"corp_id": "c", "corp_secret": "s", "agent_id": 42, "token": "t", "encoding_aes_key": "k"})",
         "CorpId/CorpSecret/AgentID/Token/EncodingAESKey should be set"},
        {"weixin-official-account",
         R"({"appid": "a", "app_secret": "s", "token": "t", "encoding_aes_key": "k", "msg_type": "image",
             "enable_reply_msg": "true"})",
         "image is required"},
        {"weixin-official-account",
         R"({"appid": "a", "app_secret": "s", "token": "t", "encoding_aes_key": "k", "msg_type": "image",
             "enable_reply_msg": "TRUE"})",
         ""},
        {"wecom-aibot", R"({"bot_id": "b"})", "bot_id and secret should be set"},
        {"qdrant", "{}", "server_url should be set"},
        {"yuanbao-apikey", R"({"api_key": "  "})", "api_key should be set"},
        {"kimi-apikey", "{}", ""},
        {"llm-apikey", R"({"api_key": true})", "invalid data"},
    };
    // EXPECT goes on after a failure, so one run shows all the rows that are wrong, each with its
    // kind and parameters.
    for (const auto& [key, parameters, failure] : cases)
        EXPECT_EQ(FailureOf(key, parameters), failure) << key << " " << parameters;
}

// Stands for the record of some user of a credential. One timeout is an integer and the other a
// double, so JSON numbers are read into both types.
struct Server {
    std::int64_t port = 0;
    std::int64_t connectTimeout = 0;
    double readTimeout = 0;
    std::string user;
    bool isSafe = true;

    // These two keys have a dash, which no C++ name can have. The other members go by their own
    // names.
    static constexpr json::KeyName kJsonNames[] = {{"connectTimeout", "connect-timeout"},
                                                   {"readTimeout", "read-timeout"}};
};
// Boost.Describe knows only the members in this list, so a new one has to be added here as well.
BOOST_DESCRIBE_STRUCT(Server, (), (port, connectTimeout, readTimeout, user, isSafe))

TEST(CredentialKindsTest, ParametersAreReadIntoTheRecordsOfTheirUsers) {
    const auto server = ReadParameters<Server>(CheckedParameters(
        "database-config",
        json::Parse(R"({"host": "h", "port": 3306.9, "user": "u", "database": "d", "read-timeout": 5, "isSafe": 1})"),
        false));
    // The port is given as 3306.9 and loses its fraction.
    EXPECT_EQ(server.port, 3306);
    // Not among the parameters above: the 60 was filled in by CheckDatabase, and only the checked
    // object has it.
    EXPECT_EQ(server.connectTimeout, 60);
    // Above 0.1, so CheckDatabase leaves it as it was given.
    EXPECT_EQ(server.readTimeout, 5);
    EXPECT_EQ(server.user, "u");
    EXPECT_TRUE(server.isSafe);
    // The number comes back as text.
    EXPECT_EQ(CheckedParameters("llm-apikey", json::Parse(R"({"api_key": 42})"), false).at("api_key"), "42");
    // The blanks around the host are gone from the returned object too. A plain name passes here
    // because the service isn't hosted.
    EXPECT_EQ(CheckedParameters("ssh", json::Parse(R"({"host": " h ", "user": "u", "port": 22})"), false).at("host"),
              "h");
}

TEST(CredentialKindsTest, HostedServiceKeepsItsOwnNetworkClosed) {
    // Private, loopback and link-local addresses, and texts that are no IPv4 address. The format
    // puts blanks around each host, so they are refused only for what they are after trimming. The
    // doubled braces are how fmt writes single ones.
    for (const char* host :
         {"10.1.2.3", "127.0.0.1", "172.31.0.1", "192.168.0.9", "169.254.1.1", "0.0.0.0", "::1", "x"})
        EXPECT_EQ(FailureOf("ssh", fmt::format(R"({{"host": " {} ", "user": "u", "port": 22}})", host), true),
                  "Host is not public ip")
            << host;
    for (const char* host : {"172.15.0.1", "172.32.0.1", "192.169.0.1", "8.8.8.8"})
        EXPECT_EQ(FailureOf("ssh", fmt::format(R"({{"host": "{}", "user": "u", "port": 22}})", host), true), "")
            << host;
}

}  // namespace
}  // namespace accounts
