/*
 * Runs InitEnv on short configuration texts and a map in place of the environment, and checks the
 * resulting CmdFlag. The cases cover which source wins, the form of the file, ranges and rejected
 * values, and settings that depend on each other. The last test looks up texts in the language
 * catalogues instead.
 */
#include "config/settings.h"

#include <gtest/gtest.h>

#include "config/catalogues.h"

namespace {

config::CmdFlag Load(std::string_view file, std::map<std::string, std::string> environment = {}) {
    // Looking up an absent name adds an empty text to the map, which is just what Environment
    // promises for it.
    return config::InitEnv(config::SettingsFile(file), [&](const char* name) { return environment[name]; });
}

TEST(Settings, StandAloneWithoutAnyFile) {
    const auto flag = Load("");
    EXPECT_EQ(flag.mode, "standalone");
    EXPECT_EQ(flag.runMode, "prod");
    EXPECT_EQ(flag.dbDriver, "sqlite3");
    EXPECT_EQ(flag.publicHost, "http://localhost:9981");
    EXPECT_EQ(flag.salt, "");
}

TEST(Settings, FileWinsOverEnvironmentWinsOverDefault) {
    EXPECT_EQ(Load("Domain = a.example", {{"Domain", "b.example"}}).domain, "a.example");
    EXPECT_EQ(Load("", {{"Domain", "b.example"}}).domain, "b.example");
    // HTTPS is the exception to the order of sources: one "true" is enough.
    EXPECT_TRUE(Load("EnableHttps = false", {{"EnableHttps", "true"}}).enableHttps);
    EXPECT_TRUE(Load("EnableHttps = on", {{"EnableHttps", "false"}}).enableHttps);
    // The salt is read from the file only.
    EXPECT_EQ(Load("", {{"Salt", "from outside"}}).salt, "");
}

TEST(Settings, FileFormDetails) {
    const auto flag = Load(
        "; a comment\n"
        "HTTPPORT = 8080\r\n"
        "Salt = a#b;c=d\n"
        "MaxExecutionParallel = many\n"
        "AppHostAbsolutePath = /srv//\n"
        "TrustedProxies = 10.0.0.1, 10.0.1.0/24\n"
        "[prod]\n"
        "httpport = 8443\n"
        "[dev]\n"
        "httpport = 1\n");
    // The run mode is "prod" here, so its section beats the line at the top, whose key is in
    // capitals, and the "dev" section is ignored.
    EXPECT_EQ(flag.port, 8443);
    // Comment signs and a second equals sign within a value belong to it.
    EXPECT_EQ(flag.salt, "a#b;c=d");
    EXPECT_EQ(flag.maxExecutionParallel, 10);
    EXPECT_EQ(flag.unusable, std::vector<std::string>{"MaxExecutionParallel"});
    EXPECT_EQ(flag.appHostAbsolutePath, "/srv");
    EXPECT_EQ(flag.trustedProxies, (std::vector<std::string>{"10.0.0.1", "10.0.1.0/24"}));
}

TEST(Settings, PublicAddressLeavesOutTheUsualPort) {
    EXPECT_EQ(Load("httpport=80").publicHost, "http://localhost");
    EXPECT_EQ(Load("httpport=443\nEnableHttps=1\nDomain=x.example").publicHost, "https://x.example");
    EXPECT_EQ(Load("httpport=8443\nEnableHttps=1").publicHost, "https://localhost:8443");
    // A fixed address replaces the derived one entirely, port included, and loses its last slash.
    EXPECT_EQ(Load("httpport=8080\nPublicHost=https://x.example/").publicHost, "https://x.example");
}

TEST(Settings, NumbersStayWithinTheirRange) {
    // Cut to 16 bits, 96480 would turn into 30944 and 65536 into 0; both must give the default
    // instead.
    for (const std::string port : {"96480", "65536", "-1"}) EXPECT_EQ(Load("httpport=" + port).port, 9981) << port;
    EXPECT_EQ(Load("httpport=65535").port, 65535);
}

TEST(Settings, ValuesThatCannotBeUsedAreNamedAndDoNotCount) {
    const struct {
        std::string key, value;
        // The part that should still count; left empty, the whole value is dropped.
        std::string left = "";  // of the value
    } cases[] = {{"httpport", "65536"},
                 {"MaxScriptMemory", "0"},
                 {"MaxScriptMemory", "-5"},
                 {"MaxAppInstParallel", "0"},
                 {"LeaseSeconds", "0"},
                 {"Domain", "https://flow.example"},
                 {"PublicHost", "flow.example"},
                 {"TrustedProxies", "proxy.example, 10.0.0.300, 10.0.0.0/8, ::1", "10.0.0.0/8, ::1"},
                 {"TrustedProxies", "10.0.0.0/33"}};
    for (const auto& [key, value, left] : cases) {
        auto flag = Load(key + "=" + value);
        // Takes the list out of the flag, so that the comparison below sees only the settings
        // themselves.
        EXPECT_EQ(std::exchange(flag.unusable, {}), std::vector<std::string>{key}) << value;
        EXPECT_TRUE(flag == Load(key + "=" + left)) << key << "=" << value;
    }
    // The scheme is recognized in capitals too, and a single address is a valid entry among the
    // proxies.
    EXPECT_EQ(Load("Domain=flow.example\nPublicHost=HTTPS://flow.example\nTrustedProxies=127.0.0.1").unusable,
              std::vector<std::string>{});
}

// "off" is as much a decision as "yes", whereas "sure" and an empty value leave the question open.
TEST(Settings, OnlyAUsableValueSettlesWhetherScriptsHaveUsersOfTheirOwn) {
    for (const auto& [value, names] :
         std::map<std::string, bool>{{"yes", true}, {"off", true}, {"sure", false}, {"", false}})
        EXPECT_EQ(Load("EnableScriptUser = " + value).namesScriptUser, names) << value;
}

// Each switch lacks something: the tables run on SQLite by default, the cloud's secret key is
// absent, and localhost isn't a hosted domain.
TEST(Settings, CombinationsThatCannotBeAreSwitchedOff) {
    const auto flag =
        Load("EnableSplitTable=on\nEnableSharding=on\nEnableServerless=on\nQcloudSecretId=x\nrunmode=dev");
    EXPECT_FALSE(flag.enableSplitTable);
    EXPECT_FALSE(flag.enableSharding);
    EXPECT_FALSE(flag.enableServerless);
    EXPECT_EQ(flag.runMode, "prod");
    // Without a cluster, one process has to take both roles, so the named one is cleared.
    EXPECT_EQ(Load("NodeMode=worker").nodeMode, "");
    EXPECT_EQ(Load("Mode=cluster\nNodeMode=worker").nodeMode, "worker");
}

TEST(Settings, HostedServiceNeedsItsDomainHttpsAndMysql) {
    const std::string hosted = "HostedDomains=flow.example\nDomain=flow.example\nEnableHttps=on\nrunmode=dev\n";
    EXPECT_TRUE(Load(hosted + "DbDriver=mysql").isCloudQuenriftHost);
    EXPECT_EQ(Load(hosted).runMode, "dev");
    // The port is still 9981 but doesn't appear, because the domain is a hosted one.
    EXPECT_EQ(Load(hosted).publicHost, "https://flow.example");
    // The driver stays SQLite here, and domain and HTTPS alone aren't enough.
    EXPECT_FALSE(Load(hosted).isCloudQuenriftHost);
    // Listing localhost, the default domain, as hosted lets the environment's run mode count.
    EXPECT_EQ(Load("HostedDomains=localhost", {{"RUNMODE", "test"}}).runMode, "test");
}

TEST(Catalogues, FallBackToEnglishAndThenToTheKey) {
    const config::Catalogues texts;
    for (const auto language : {"de", "en", "ptBr", "ru", "zhCn", "zhTc"}) EXPECT_TRUE(texts.Has(language)) << language;
    EXPECT_EQ(texts.Text("en", "invalid_request_param"), "Invalid parameters");
    EXPECT_EQ(texts.Text("fr", "invalid_request_param"), "Invalid parameters");
    EXPECT_EQ(texts.Text("en", "no_such_key"), "no_such_key");
    // An inserted text that itself contains "%n" must come out unchanged.
    EXPECT_EQ(texts.Text("en", "notice_only_owner_has_project_creation", "ann%n"),
              "Only project owner(ann%n) can create project");
}

}  // namespace
