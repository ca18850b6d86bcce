#pragma once

#include <condition_variable>
#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>

#include "ai/search/engines.h"
#include "ai/search/search.h"
#include "base/workers.h"

namespace config {
struct CmdFlag;
}
namespace http {
class Client;
}
namespace scripts {
class Runner;
}

namespace ai {

class DevTools;

// Reads the result pages of search engines in one Chromium for the whole server. It starts with the first search and
// ends when there was none for a minute.
class SearchBrowser {
public:
    SearchBrowser(scripts::Runner& runner, http::Client& client, const config::CmdFlag& flag);
    ~SearchBrowser();

    // Throws Error when the engine gives no answer or wants to see a person.
    std::vector<SearchResult> Ask(const SearchEngine& engine, const SearchQuery& query);
    // Whether pages outside China can be reached. Remembered for ten minutes.
    bool ReachesWorld(const SearchQuery& query);

private:
    using Clock = std::chrono::steady_clock;

    std::shared_ptr<DevTools> Begin(const SearchQuery& query);
    void End();
    void CloseIfIdle();

    scripts::Runner& runner_;
    http::Client& client_;
    const config::CmdFlag& flag_;
    std::mutex mutex_;
    std::condition_variable_any changed_;
    int searches_ = 0;
    Clock::time_point last_search_;
    std::shared_ptr<DevTools> browser_;
    std::optional<bool> reaches_world_;
    Clock::time_point asked_world_;
    std::optional<base::PeriodicTask> closer_;
};

std::unique_ptr<Searcher> NewBrowserSearcher(SearchBrowser& browser, const BrowserOptions& options);

}  // namespace ai
