#pragma once

#include <map>
#include <memory>
#include <string>

#include "ai/search/browser_search.h"
#include "ai/search/search.h"
#include "ai/search/web_search_rows.h"
#include "storage/database.h"

namespace ai {

struct SearchCounts {
    std::int64_t todaySuccess = 0;
    std::int64_t todayFail = 0;
    std::int64_t last7dSuccess = 0;
    std::int64_t last7dFail = 0;
    std::int64_t totalSuccess = 0;
    std::int64_t totalFail = 0;
};
BOOST_DESCRIBE_STRUCT(SearchCounts, (), (todaySuccess, todayFail, last7dSuccess, last7dFail, totalSuccess, totalFail))

struct WebSearchUsageSummary {
    std::string today;
    std::string lastUsedAt;
    std::map<std::string, SearchCounts> providers;
    SearchCounts overall;
};
BOOST_DESCRIBE_STRUCT(WebSearchUsageSummary, (), (today, lastUsedAt, providers, overall))

// The setting as a search takes it, without a key.
SearchConfig ConfigFrom(const WebSearchSetting& setting);

// How the projects search the web, and how often they have.
class WebSearch {
public:
    WebSearch(storage::Databases& databases, scripts::Runner& runner, http::Client& client, const config::CmdFlag& flag)
        : databases_(databases), client_(client), flag_(flag), browser_(runner, client, flag) {}

    // A project without a row searches with the browser.
    WebSearchSetting GetWebSearchSetting(const std::string& project);
    // Inserts or updates the project's row. A blank key leaves the stored one.
    void ModifyWebSearchSetting(const WebSearchSetting& setting);
    // What a search of the project needs, also when the setting can't be read.
    SearchConfig ConfigOf(const std::string& project);
    // The readable key; throws Error when there is none. The other one encrypts it into its column.
    std::string SearchApiKey(const WebSearchSetting& setting, const std::string& provider) const;
    void SetSearchApiKey(WebSearchSetting& setting, const std::string& provider, const std::string& key) const;

    void RecordWebSearchUsage(const std::string& project, const std::string& provider, bool success);
    WebSearchUsageSummary GetWebSearchUsageSummary(const std::string& project);

    // Throws Error when the provider needs a key and has none.
    std::unique_ptr<Searcher> New(const SearchConfig& config);

private:
    storage::Databases& databases_;
    http::Client& client_;
    const config::CmdFlag& flag_;
    SearchBrowser browser_;
};

}  // namespace ai
