#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>
#include <vector>

#include "base/json/json.h"

// Searching the web for people's agents. A project chooses one of three providers.
namespace ai {

inline constexpr std::string_view kBrowser = "browser";
inline constexpr std::string_view kYuanbao = "yuanbao";
inline constexpr std::string_view kDeepseek = "deepseek";

// One of the three; anything unknown is the browser.
std::string NormalizeProvider(std::string_view provider);

struct YuanbaoOptions {
    std::int64_t mode = 0;  // 0: pages, 1: pictures and videos, 2: both
    std::string freshness;  // "d3", "m1", "y2", "2026-01-01" or "2026-01-01,2026-02-01"
    std::int64_t cnt = 0;
    std::string site;
    std::string industry;
    std::int64_t timeoutSec = 20;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(YuanbaoOptions, (), (mode, freshness, cnt, site, industry, timeoutSec))

struct DeepseekOptions {
    std::int64_t count = 0;
    bool needContent = false;
    std::int64_t timeoutSec = 20;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(DeepseekOptions, (), (count, needContent, timeoutSec))

struct BrowserOptions {
    bool headless = true;  // kept for stored settings: a server has no screen
    json::Value engines;   // their keys in the order in which they are tried; null: all
    bool autoSkipIntl = true;
    std::int64_t engineTimeoutSec = 120;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(BrowserOptions, (), (headless, engines, autoSkipIntl, engineTimeoutSec))

struct SearchConfig {
    std::string provider{kBrowser};
    std::string apiKey;
    YuanbaoOptions yuanbao;
    DeepseekOptions deepseek;
    BrowserOptions browser;
    bool fallbackBrowser = true;
};

struct SearchResult {
    std::string title;
    std::string url;
    std::string snippet;
    std::string site;
    std::string date;
    double score = 0;
};
BOOST_DESCRIBE_STRUCT(SearchResult, (), (title, url, snippet, site, date, score))

// Without those that lead elsewhere than to a web page: people and agents follow the links.
std::vector<SearchResult> WithWebAddresses(std::vector<SearchResult> results);

struct SearchResults {
    std::string engine;
    std::string keyword;
    std::int64_t total = 0;
    std::chrono::milliseconds elapsed{0};
    std::string requestId;
    std::vector<SearchResult> items;
};

// What a search may take. Zero results are no failure.
struct SearchQuery {
    std::string keyword;
    std::int64_t limit = 5;
    std::chrono::steady_clock::time_point deadline;
    std::stop_token stop = {};

    std::chrono::milliseconds Left() const {
        return std::max(std::chrono::milliseconds(1),
                        std::chrono::ceil<std::chrono::milliseconds>(deadline - std::chrono::steady_clock::now()));
    }
};

// One provider, for one caller. `Search` throws Error when it fails.
class Searcher {
public:
    virtual ~Searcher() = default;
    virtual SearchResults Search(const SearchQuery& query) = 0;
};

}  // namespace ai
