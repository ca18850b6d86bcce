/*
 * Turns the text of a configuration file and the environment into one filled CmdFlag. SettingsFile
 * indexes the lines by lower-case section and key; InitEnv puts a Reader over it, whose getters
 * choose between file, environment and default and collect the keys with unusable values. The
 * order of reads matters. The run mode must be settled early because it selects the section for
 * later lookups, yet it depends on the domains read before it. Likewise the database driver, the
 * mode and the cloud secrets come before the settings they can switch off.
 */
#include "config/settings.h"

#include <algorithm>
#include <charconv>
#include <limits>
#include <optional>
#include <span>

#include "base/embedded.h"
#include "base/json/json.h"
#include "base/network/addresses.h"
#include "base/text/booleans.h"
#include "base/text/values.h"
#include "config/ini.h"

// src/ai/models/providers.json, which says where the providers of language models are reached.
std::span<const base::EmbeddedFile> ModelProviderFile();
// src/ai/search/services.json, which says it of search engines.
std::span<const base::EmbeddedFile> SearchServiceFile();
// src/accounts/credentials/kinds.json, which says it of chat platforms.
std::span<const base::EmbeddedFile> CredentialKindFile();

namespace config {
namespace {

using base::Lower;

// Splits at commas and spaces and drops empty items, so "a, b" gives "a" and "b": the space after
// the comma yields an item of length 0.
std::vector<std::string> List(std::string_view text) {
    std::vector<std::string> items;
    while (!text.empty()) {
        // Without a further separator the search gives npos, which this limits to the length of
        // the rest.
        const auto end = std::min(text.find_first_of(", "), text.size());
        if (end > 0) items.emplace_back(text.substr(0, end));
        // The last item has no separator behind it, and removing more than the text holds would be
        // undefined.
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return items;
}

bool HasScheme(std::string_view address) {
    return Lower(address).starts_with("http://") || Lower(address).starts_with("https://");
}

// Takes off all slashes at the end: "/srv//" becomes "/srv", and a text of nothing but slashes
// becomes empty.
std::string WithoutLastSlashes(std::string text) {
    while (text.ends_with('/')) text.pop_back();
    return text;
}

// Reads single settings. The file comes first; only Text falls back to the environment.
class Reader {
public:
    // Starts with a provisional run mode, the one named outside any section or else "prod", so
    // that settings can be read before InitEnv settles the final one.
    Reader(const SettingsFile& file, const Environment& environment) : file_(file), environment_(environment) {
        run_mode_ = file.Get("", "runmode");
        if (run_mode_.empty()) run_mode_ = "prod";
    }

    // Changes the section for later lookups only; what was read before keeps its value.
    void SettleRunMode(std::string run_mode) { run_mode_ = std::move(run_mode); }

    std::string File(const char* key) const { return file_.Get(run_mode_, key); }
    // An empty value counts as a missing one, so "DockerSubnet=" still gives the default.
    std::string File(const char* key, const std::string& otherwise) const {
        const std::string value = File(key);
        return value.empty() ? otherwise : value;
    }
    // The environment is asked with exactly this spelling of the key, while the file ignores case.
    std::string Text(const char* key, std::string otherwise = {}) const {
        if (std::string value = File(key); !value.empty()) return value;
        if (std::string value = environment_(key); !value.empty()) return value;
        return otherwise;
    }
    // Takes a number only if the whole text is one and lies from least to most. For the port,
    // "65536" is read but exceeds 65535, so the key is noted and 9981 stays. An empty value gives
    // the default without being noted.
    std::int64_t Number(const char* key, std::int64_t otherwise,
                        std::int64_t least = std::numeric_limits<std::int64_t>::min(),
                        std::int64_t most = std::numeric_limits<std::int64_t>::max()) {
        const std::string value = File(key);
        std::int64_t number = 0;
        const auto read = std::from_chars(value.data(), value.data() + value.size(), number);
        // The second test rejects digits with something behind them, such as "80x", where
        // from_chars succeeds but stops early. Overflow shows up in the first.
        const bool is_number = read.ec == std::errc() && read.ptr == value.data() + value.size();
        if (is_number && number >= least && number <= most) return number;
        if (!value.empty()) unusable.emplace_back(key);
        return otherwise;
    }
    // An unusable text is noted and gives the default; an empty one is never noted.
    bool Switch(const char* key, bool otherwise = false) {
        const std::string value = File(key);
        const auto read = ReadSwitch(value);
        if (!read && !value.empty()) unusable.emplace_back(key);
        return read.value_or(otherwise);
    }
    // Only the exact text "true" counts here, unlike in the file, where "on" or "yes" will do.
    bool InEnvironment(const char* key) const { return environment_(key) == "true"; }

    std::vector<std::string> unusable;

private:
    // Both are references, so the file and the environment must outlive the Reader.
    const SettingsFile& file_;
    const Environment& environment_;
    std::string run_mode_;
};

// An outside service whose address is a setting.
struct Service {
    std::string key;
    // Name of the setting that replaces the url below; the key above is where the result is
    // stored.
    std::string setting;
    std::string url;
};
// Boost.Describe sees only the members listed here, so a new field has to be added to this line as
// well.
BOOST_DESCRIBE_STRUCT(Service, (), (key, setting, url))

using Services = std::vector<Service>;
// Reads the first embedded file only; the span must not be empty.
Services ServicesIn(std::span<const base::EmbeddedFile> file) {
    return json::To<Services>(json::Parse(file.front().bytes));
}

struct ChatPlatform {
    std::map<std::string, std::string> addresses;  // by their settings
};
BOOST_DESCRIBE_STRUCT(ChatPlatform, (), (addresses))

}  // namespace

// Names are spelled as in InitEnv. Some, such as Salt, are taken from the file only but are
// withheld from scripts all the same. A new secret that can come from the environment belongs here
// too.
const std::vector<const char*> kSecretVariables = {
    "GithubClientID", "GithubSecrets",   "GithubCallback", "MysqlHost",     "MysqlPort",           "MysqlDb",
    "MysqlUser",      "MysqlPassword",   "RedisIp",        "RedisPort",     "RedisPassword",       "InitPassword",
    "QcloudSecretId", "QcloudSecretKey", "Salt",           "CredentialKey", "EmailApprovalLinkKey"};

SettingsFile::SettingsFile(std::string_view text) {
    ForEachIniLine(text, [&](std::string_view section, std::string_view key, std::string_view value) {
        // The line break keeps section and key apart, so "[prod]" with "httpport" is stored as
        // "prod\nhttpport". A repeated key overwrites the earlier value.
        values_[Lower(section) + "\n" + Lower(key)] = value;
    });
}

std::string SettingsFile::Get(std::string_view run_mode, std::string_view key) const {
    // Tries the run mode's section, then the lines outside any section. An empty value in the
    // section doesn't hide a filled one outside it.
    for (const std::string& section : {Lower(run_mode), std::string()}) {
        const auto found = values_.find(section + "\n" + Lower(key));
        if (found != values_.end() && !found->second.empty()) return found->second;
    }
    return {};
}

std::optional<bool> ReadSwitch(std::string_view text) {
    // Only these spellings count, so a mixed one like "yEs" is left to ReadBoolean below.
    for (const auto yes : {"y", "Y", "yes", "YES", "Yes", "on", "ON", "On"})
        if (text == yes) return true;
    for (const auto no : {"n", "N", "no", "NO", "No", "off", "OFF", "Off"})
        if (text == no) return false;
    return base::ReadBoolean(text);
}

std::map<std::string, std::string> ChatUrls() {
    // The embedded file is parsed on the first call only. Callers get a copy, which InitEnv then
    // overwrites with configured addresses.
    static const auto urls = [] {
        std::map<std::string, std::string> all;
        const json::Value file = json::Parse(CredentialKindFile().front().bytes);
        // Merging keeps the address already there if two platforms name the same setting.
        for (ChatPlatform& platform : json::To<std::vector<ChatPlatform>>(file.at("kinds")))
            all.merge(platform.addresses);
        return all;
    }();
    return urls;
}

// Has to run again whenever domain, port, enableHttps or one of the host lists it reads has
// changed, since publicHost is stored and not computed on demand.
void CmdFlag::UpdatePublicHost() {
    publicHost = fixedPublicHost;
    if (!publicHost.empty()) return;
    publicHost = (enableHttps ? "https://" : "http://") + domain;
    // A hosted domain is reached through the proxy, so the port this process listens on would be
    // wrong in its address.
    if (std::ranges::find(hostedDomains, domain) != hostedDomains.end()) return;
    if (port != (enableHttps ? 443 : 80)) publicHost += ":" + std::to_string(port);
}

CmdFlag InitEnv(const SettingsFile& file, const Environment& environment) {
    Reader read(file, environment);
    CmdFlag flag;
    // This and the domain are looked up under the provisional run mode; a run mode given only by
    // the environment has no influence on them.
    flag.hostedDomains = List(read.Text("HostedDomains"));
    flag.domain = read.Text("Domain", "localhost");
    // A slash means a scheme or a path was given, and UpdatePublicHost puts its own scheme in
    // front of the domain.
    if (flag.domain.find('/') != std::string::npos) {
        flag.domain = "localhost";
        read.unusable.emplace_back("Domain");
    }
    const bool hosted = std::ranges::find(flag.hostedDomains, flag.domain) != flag.hostedDomains.end();
    flag.runMode = read.File("runmode", environment("RUNMODE"));
    // Outside the hosted domains every other run mode is overruled, so "runmode=dev" on localhost
    // ends as "prod".
    if (flag.runMode.empty() || !hosted) flag.runMode = "prod";
    read.SettleRunMode(flag.runMode);

    flag.mode = read.Text("Mode", "standalone");
    flag.port = read.Number("httpport", flag.port, 0, 65535);
    // Either source can turn HTTPS on, so "false" in the file doesn't undo "true" in the
    // environment. The file is read first, which notes an unusable value in any case.
    flag.enableHttps = read.Switch("EnableHttps") || read.InEnvironment("EnableHttps");
    flag.httpsKeyFile = read.File("HTTPSKeyFile");
    flag.httpsCertFile = read.File("HTTPSCertFile");
    flag.fixedPublicHost = WithoutLastSlashes(read.File("PublicHost"));
    // An address without a scheme is dropped before UpdatePublicHost runs, so the derived one
    // takes its place.
    if (!flag.fixedPublicHost.empty() && !HasScheme(flag.fixedPublicHost)) {
        flag.fixedPublicHost.clear();
        read.unusable.emplace_back("PublicHost");
    }
    flag.enableDebugLog = read.InEnvironment("EnableDebugLog");
    flag.UpdatePublicHost();

    flag.initPassword = read.File("InitPassword");
    flag.salt = read.File("Salt");
    flag.credentialKey = read.Text("CredentialKey");
    flag.emailApprovalLinkKey = read.Text("EmailApprovalLinkKey");
    flag.trustedProxies = List(read.Text("TrustedProxies"));
    if (std::erase_if(flag.trustedProxies, [](const std::string& proxy) { return !base::IsAddressRange(proxy); }) > 0)
        read.unusable.emplace_back("TrustedProxies");

    flag.dbDriver = read.Text("DbDriver", "sqlite3");
    flag.partitionCount = read.Number("PartitionCount", 0);
    // Neither splitting nor sharding is available with SQLite, so the driver must be known by now.
    flag.enableSplitTable = read.Switch("EnableSplitTable") && !flag.IsSqlite();
    flag.enableSharding = read.Switch("EnableSharding") && !flag.IsSqlite();
    flag.mysqlHost = read.Text("MysqlHost");
    flag.mysqlPort = read.Text("MysqlPort");
    flag.mysqlDb = read.Text("MysqlDb");
    flag.mysqlUser = read.Text("MysqlUser");
    flag.mysqlPassword = read.Text("MysqlPassword");
    flag.redisIp = read.Text("RedisIp");
    flag.redisPort = read.Text("RedisPort");
    flag.redisPassword = read.Text("RedisPassword");
    // Empty stands for both roles, which is what a role named without a cluster is turned into
    // below.
    flag.nodeMode = read.Text("NodeMode");
    // A single server has nobody who could take the other role.
    if (!flag.IsCluster() && (flag.HasSchedulingRole() || flag.HasWorkingRole())) flag.nodeMode.clear();
    flag.leaseSeconds = read.Number("LeaseSeconds", flag.leaseSeconds, 1);

    flag.maxExecutionParallel = read.Number("MaxExecutionParallel", flag.maxExecutionParallel);
    flag.maxAppInstParallel = read.Number("MaxAppInstParallel", flag.maxAppInstParallel, 1);
    flag.maxContainerParallel = read.Number("MaxContainerParallel", flag.maxContainerParallel);
    flag.maxScriptMemory = read.Number("MaxScriptMemory", flag.maxScriptMemory, 1);
    flag.fastWorkflowMaxExecTime = read.Number("FastWorkflowMaxExecTime", flag.fastWorkflowMaxExecTime);

    flag.enableScriptUser = read.Switch("EnableScriptUser");
    // Switch gives false for "off" and for a missing value alike, so the text is read again to
    // tell a decision from none.
    flag.namesScriptUser = ReadSwitch(read.File("EnableScriptUser")).has_value();
    flag.enableDocker = read.Switch("EnableDocker");
    flag.appHostAbsolutePath = WithoutLastSlashes(read.File("AppHostAbsolutePath"));
    flag.dockerSubnet = read.File("DockerSubnet", "172.28.0.0/16");
    flag.qcloudSecretId = read.File("QcloudSecretId");
    flag.qcloudSecretKey = read.File("QcloudSecretKey");
    flag.enableServerless =
        read.Switch("EnableServerless") && !flag.qcloudSecretId.empty() && !flag.qcloudSecretKey.empty();
    flag.scfNameSpace = read.Text("ScfNameSpace", "quenrift_dev");
    flag.scfApiUrl = WithoutLastSlashes(read.File("ScfApiUrl", flag.scfApiUrl));
    flag.asrApiUrl = WithoutLastSlashes(read.File("AsrApiUrl", flag.asrApiUrl));

    flag.githubClientId = read.Text("GithubClientID");
    flag.githubSecrets = read.Text("GithubSecrets");
    flag.githubCallback = read.Text("GithubCallback");
    flag.githubUrl = WithoutLastSlashes(read.File("GithubUrl", flag.githubUrl));
    flag.githubApiUrl = WithoutLastSlashes(read.File("GithubApiUrl", flag.githubApiUrl));
    flag.isCloudQuenriftHost = hosted && flag.enableHttps && flag.dbDriver == "mysql";
    flag.upgradeManifestUrl = read.Text("UpgradeManifestUrl");
    flag.upgradePublicKey = read.Text("UpgradePublicKey");
    flag.geoDatabaseUrl = read.Text("GeoDatabaseUrl", flag.geoDatabaseUrl);
    flag.templateServiceUrl = WithoutLastSlashes(read.Text("TemplateServiceUrl"));
    flag.chatFileFolders = List(read.File("ChatFileFolders"));
    // The map already holds the default addresses under the names of their settings, so each entry
    // serves as key, default and destination.
    for (auto& [setting, url] : flag.chatUrls) url = WithoutLastSlashes(read.Text(setting.c_str(), url));
    flag.dropboxContentUrl = WithoutLastSlashes(read.File("DropboxContentUrl", flag.dropboxContentUrl));
    flag.agentTraceEnable = read.Switch("AgentTraceEnable", true);
    // Looks an address up by the name of its setting but stores it under the service's key.
    const auto read_urls = [&](const Services& services, std::map<std::string, std::string>& urls) {
        for (const Service& service : services)
            urls[service.key] = WithoutLastSlashes(read.Text(service.setting.c_str(), service.url));
    };
    static const Services kModelProviders = ServicesIn(ModelProviderFile());
    static const Services kSearchServices = ServicesIn(SearchServiceFile());
    read_urls(kModelProviders, flag.modelApiUrls);
    read_urls(kSearchServices, flag.searchUrls);
    flag.chromiumPath = read.Text("ChromiumPath");
    // Must follow the last read, because each Number and Switch may still add a key.
    flag.unusable = std::move(read.unusable);
    return flag;
}

}  // namespace config
