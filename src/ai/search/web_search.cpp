/*
 * Keeps the projects' search settings and usage counts in the main database and builds the
 * searcher that a configuration asks for. ConfigOf gathers a project's provider, options and
 * decrypted key; New takes such a configuration, insists on a key where one is needed and picks
 * the searcher. API keys are stored encrypted with flag_.credentialKey: SetSearchApiKey encrypts
 * into a setting in memory, and ModifyWebSearchSetting writes a setting to the database.
 * RecordWebSearchUsage counts outcomes in one row per project, provider and day, which
 * GetWebSearchUsageSummary adds up.
 */
#include "ai/search/web_search.h"

#include <chrono>

#include "ai/search/search_apis.h"
#include "base/crypto/crypto.h"
#include "base/text/values.h"
#include "config/settings.h"

namespace ai {
namespace {

// Expects a normalized name: "Yuanbao" would give null, just as the browser does. The pointer
// leads into setting and lasts no longer than it.
std::string* KeyOf(WebSearchSetting& setting, std::string_view provider) {
    if (provider == kYuanbao) return &setting.yuanbaoApiKey;
    return provider == kDeepseek ? &setting.deepseekApiKey : nullptr;
}

// Text that doesn't decode leaves the defaults.
template <class T>
void ReadOptions(const std::string& text, T& options) {
    if (base::Trim(text).empty()) return;
    try {
        json::Read(json::Parse(text), options);
    } catch (const base::Error&) {
    }
}

// Gives the first ten characters, as in "2026-03-02". Dates of this form sort as text in the order
// of time, on which the summary's comparison relies.
std::string DayText(base::Time time) { return base::TimeText(time).substr(0, 10); }

}  // namespace

// Case and outer spaces don't count: " DeepSeek " becomes "deepseek".
std::string NormalizeProvider(std::string_view provider) {
    const std::string name = base::Lower(base::Trim(provider));
    return name == kYuanbao || name == kDeepseek ? name : std::string(kBrowser);
}

std::vector<SearchResult> WithWebAddresses(std::vector<SearchResult> results) {
    std::erase_if(results, [](const SearchResult& result) {
        // Without "//", find gives npos and substr the whole text, so "page.html" matches neither
        // scheme and is dropped. Lower-casing keeps addresses that begin with "HTTPS:".
        const std::string scheme = base::Lower(result.url.substr(0, result.url.find("//")));
        return scheme != "http:" && scheme != "https:";
    });
    return results;
}

SearchConfig ConfigFrom(const WebSearchSetting& setting) {
    SearchConfig config{.provider = NormalizeProvider(setting.provider), .fallbackBrowser = setting.fallbackBrowser};
    ReadOptions(setting.yuanbaoOptions, config.yuanbao);
    ReadOptions(setting.deepseekOptions, config.deepseek);
    ReadOptions(setting.browserOptions, config.browser);
    return config;
}

WebSearchSetting WebSearch::GetWebSearchSetting(const std::string& project) {
    auto row = databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Find<WebSearchSetting>("where project=?", project); });
    WebSearchSetting setting = row ? *std::move(row) : WebSearchSetting{.project = project};
    if (setting.provider.empty()) setting.provider = kBrowser;
    return setting;
}

SearchConfig WebSearch::ConfigOf(const std::string& project) {
    SearchConfig config;
    try {
        const WebSearchSetting setting = GetWebSearchSetting(project);
        // Assigned before the key is read: if SearchApiKey throws, the provider and options stay
        // and only the key is blank. If the row itself can't be read, the defaults with the
        // browser remain.
        config = ConfigFrom(setting);
        if (config.provider != kBrowser) config.apiKey = SearchApiKey(setting, config.provider);
    } catch (const base::Error&) {
        // Without a key, New says so.
    }
    return config;
}

void WebSearch::ModifyWebSearchSetting(const WebSearchSetting& setting) {
    databases_.Main().Write([&](storage::Connection& connection) {
        auto row = connection.Find<WebSearchSetting>("where project=?", setting.project);
        if (!row) {
            WebSearchSetting added = setting;
            added.id = 0;
            connection.Insert(added);
            return;
        }
        WebSearchSetting changed = setting;
        // Empty means unchanged, so a key can be replaced this way but not removed. The old row is
        // read in the same Write that saves the new one.
        if (setting.yuanbaoApiKey.empty()) changed.yuanbaoApiKey = row->yuanbaoApiKey;
        if (setting.deepseekApiKey.empty()) changed.deepseekApiKey = row->deepseekApiKey;
        connection.Save(changed, "where id=?", row->id);
    });
}

std::string WebSearch::SearchApiKey(const WebSearchSetting& setting, const std::string& provider) const {
    // KeyOf wants a setting that it may change, so a const one has to be copied first.
    WebSearchSetting copy = setting;
    const std::string* const stored = KeyOf(copy, NormalizeProvider(provider));
    if (!stored) base::ThrowInternal("provider does not need api_key");
    // The std::string is made within the same expression, while the decrypted text that Trim looks
    // into still exists.
    const std::string key(stored->empty() ? "" : base::Trim(base::AesDecrypt(flag_.credentialKey, *stored)));
    if (key.empty()) base::ThrowInternal("search api_key is empty");
    return key;
}

void WebSearch::SetSearchApiKey(WebSearchSetting& setting, const std::string& provider, const std::string& key) const {
    std::string* const stored = KeyOf(setting, NormalizeProvider(provider));
    if (!stored) base::ThrowInternal("provider does not need api_key");
    const std::string_view trimmed = base::Trim(key);
    if (trimmed.empty()) base::ThrowInternal("api_key is empty");
    *stored = base::AesEncrypt(flag_.credentialKey, trimmed);
}

void WebSearch::RecordWebSearchUsage(const std::string& project, const std::string& provider, bool success) {
    if (project.empty() || provider.empty()) return;
    const std::string today = DayText(base::Now());
    const auto add = [&] {
        return databases_.Main().Write([&](storage::Connection& connection) {
            return connection.Update<WebSearchUsage>(
                "success=success+?, fail=fail+? where project=? and provider=? and date=?", success, !success, project,
                provider, today);
        });
    };
    // The first search of a day finds no row to update and inserts one. If another call inserts
    // that row in between, DuplicateKey is thrown and the second add counts on the other's row, so
    // neither search is lost.
    if (add() > 0) return;
    try {
        databases_.Main().Write([&](storage::Connection& connection) {
            WebSearchUsage row{.project = project,
                               .provider = provider,
                               .date = today,
                               .success = success ? 1 : 0,
                               .fail = success ? 0 : 1};
            connection.Insert(row);
        });
    } catch (const storage::DuplicateKey&) {
        add();
    }
}

WebSearchUsageSummary WebSearch::GetWebSearchUsageSummary(const std::string& project) {
    const base::Time now = base::Now();
    WebSearchUsageSummary summary{.today = DayText(now), .lastUsedAt = {}, .providers = {}, .overall = {}};
    // Six days back plus today make seven: on 2026-03-08 the week starts with 2026-03-02, and the
    // >= below includes that day.
    const std::string week = DayText(now - std::chrono::days(6));
    const auto rows = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<WebSearchUsage>("where project=? order by id", project);
    });
    base::Time last;
    for (const WebSearchUsage& row : rows) {
        last = std::max(last, row.updateAt);
        // operator[] creates zero counts at a provider's first row. Each row then goes through the
        // same sums twice, for its provider and for the total of all.
        for (SearchCounts* counts : {&summary.providers[row.provider], &summary.overall}) {
            counts->totalSuccess += row.success;
            counts->totalFail += row.fail;
            if (row.date >= week) {
                counts->last7dSuccess += row.success;
                counts->last7dFail += row.fail;
            }
            if (row.date == summary.today) {
                counts->todaySuccess += row.success;
                counts->todayFail += row.fail;
            }
        }
    }
    summary.lastUsedAt = base::SecondsText(last);
    return summary;
}

std::unique_ptr<Searcher> WebSearch::New(const SearchConfig& config) {
    const std::string provider = NormalizeProvider(config.provider);
    const bool has_key = !base::Trim(config.apiKey).empty();
    if (provider == kYuanbao) {
        if (!has_key) base::ThrowInternal("元宝搜索 API Key 未配置");
        return NewYuanbaoSearcher(client_, flag_.searchUrls.at(provider), config);
    }
    if (provider == kDeepseek) {
        if (!has_key) base::ThrowInternal("DeepSeek API Key 未配置");
        return NewDeepseekSearcher(client_, flag_.searchUrls.at(provider), config);
    }
    BrowserOptions options = config.browser;
    // A stored timeout of 0 or less falls back to the default of 120 seconds.
    if (options.engineTimeoutSec <= 0) options.engineTimeoutSec = BrowserOptions().engineTimeoutSec;
    return NewBrowserSearcher(browser_, options);
}

}  // namespace ai
