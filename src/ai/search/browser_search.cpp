#include "ai/search/browser_search.h"

#include <fmt/format.h>

#include <boost/algorithm/string/replace.hpp>

#include <span>

#include "ai/search/dev_tools.h"
#include "base/embedded.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "base/sleep.h"
#include "config/settings.h"
#include "http/client/client.h"

// src/ai/search/read_results.js
std::span<const base::EmbeddedFile> SearchScriptFile();

namespace ai {
namespace {

using namespace std::chrono_literals;

constexpr int kMaxSearches = 4;
constexpr auto kIdleTime = 60s;
constexpr auto kPollInterval = 200ms;
constexpr auto kWorldTimeout = 3s;
constexpr auto kWorldMemory = 10min;

using Limits = DevTools::Limits;

std::string TextOf(const json::Object& answer, std::string_view key) {
    const json::Value* const value = answer.if_contains(key);
    return value && value->is_string() ? std::string(value->get_string()) : "";
}

// Cookies of its own, and the pages that have them. They close with this object.
class Context {
public:
    Context(DevTools& browser, const Limits& limits)
        : browser_(browser), id_(TextOf(browser.Call("Target.createBrowserContext", {}, limits), "browserContextId")) {}
    ~Context() {
        try {
            browser_.Call("Target.disposeBrowserContext", {{"browserContextId", id_}},
                          {.deadline = std::chrono::steady_clock::now() + 5s});
        } catch (const base::Error& error) {
            base::log::Warning("a page of the search browser stays open: {}", error.what());
        }
    }
    Context(const Context&) = delete;

    const std::string& Id() const { return id_; }

private:
    DevTools& browser_;
    const std::string id_;
};

class Tab {
public:
    Tab(DevTools& browser, const Limits& limits) : browser_(browser), limits_(limits), context_(browser, limits) {
        const std::string& id = context_.Id();
        browser.Call("Browser.setDownloadBehavior", {{"behavior", "deny"}, {"browserContextId", id}}, limits);
        const std::string target =
            TextOf(browser.Call("Target.createTarget", {{"url", "about:blank"}, {"browserContextId", id}}, limits),
                   "targetId");
        session_ = TextOf(browser.Call("Target.attachToTarget", {{"targetId", target}, {"flatten", true}}, limits),
                          "sessionId");
        std::string agent = TextOf(browser.Call("Browser.getVersion", {}, limits), "userAgent");
        boost::replace_all(agent, "Headless", "");
        browser.Call("Emulation.setUserAgentOverride", {{"userAgent", agent}}, limits, session_);
        // A dialog would hold up the page until somebody closes it.
        browser.Call("Page.enable", {}, limits, session_);
        browser.Call("Page.addScriptToEvaluateOnNewDocument", {{"source", "alert = confirm = prompt = () => null"}},
                     limits, session_);
    }

    void Open(const std::string& url) {
        const std::string error =
            TextOf(browser_.Call("Page.navigate", {{"url", url}}, limits_, session_), "errorText");
        if (!error.empty()) base::ThrowInternal(error);
    }

    // Null while the page is on its way, perhaps to another one.
    json::Value Evaluate(const std::string& script) {
        json::Object answer;
        try {
            answer =
                browser_.Call("Runtime.evaluate", {{"expression", script}, {"returnByValue", true}}, limits_, session_);
        } catch (const DevTools::Refused&) {
            return {};
        }
        const json::Value* const result = answer.if_contains("result");
        const json::Value* const value = result ? result->as_object().if_contains("value") : nullptr;
        return value && !answer.contains("exceptionDetails") ? *value : json::Value();
    }

private:
    DevTools& browser_;
    const Limits limits_;
    const Context context_;
    std::string session_;
};

}  // namespace

SearchBrowser::SearchBrowser(scripts::Runner& runner, http::Client& client, const config::CmdFlag& flag)
    : runner_(runner), client_(client), flag_(flag) {}
SearchBrowser::~SearchBrowser() { closer_.reset(); }

std::shared_ptr<DevTools> SearchBrowser::Begin(const SearchQuery& query) {
    std::unique_lock lock(mutex_);
    if (!changed_.wait_until(lock, query.stop, query.deadline, [&] { return searches_ < kMaxSearches; }))
        base::ThrowInternal("too many searches at once");
    if (!browser_ || browser_->IsLost()) {
        browser_.reset();
        browser_ = std::make_shared<DevTools>(runner_, flag_.chromiumPath);
        if (!closer_)
            closer_.emplace("close the search browser", 10s, [this](const std::stop_token&) { CloseIfIdle(); });
    }
    ++searches_;
    return browser_;
}

void SearchBrowser::End() {
    const std::lock_guard lock(mutex_);
    --searches_;
    last_search_ = Clock::now();
    changed_.notify_one();
}

void SearchBrowser::CloseIfIdle() {
    std::shared_ptr<DevTools> closed;
    const std::lock_guard lock(mutex_);
    if (searches_ == 0 && Clock::now() - last_search_ > kIdleTime) closed = std::move(browser_);
}

std::vector<SearchResult> SearchBrowser::Ask(const SearchEngine& engine, const SearchQuery& query) {
    static const std::string kScript = [] {
        std::string text(SearchScriptFile().front().bytes);
        return text.substr(text.find("(selector)"), text.rfind(';') - text.find("(selector)"));
    }();
    const std::shared_ptr<DevTools> browser = Begin(query);
    struct Ending {
        SearchBrowser& browser;
        ~Ending() { browser.End(); }
    } const ending{*this};

    Tab tab(*browser, {.deadline = query.deadline, .stop = query.stop});
    tab.Open(flag_.searchUrls.at(engine.key) + engine.path + http::EncodePercent(query.keyword));
    const std::string script = fmt::format("({})({})", kScript, json::Text(json::Value(engine.results)));
    while (Clock::now() < query.deadline) {
        const json::Value answer = tab.Evaluate(script);
        if (answer.is_array()) return WithWebAddresses(json::To<std::vector<SearchResult>>(answer));
        if (answer == "none") return {};
        if (answer == "blocked") base::ThrowInternal("it wants to see a person");
        if (query.stop.stop_requested()) base::ThrowInternal("the search was canceled");
        base::Sleep(kPollInterval, query.stop);
    }
    base::ThrowInternal("its page shows no results");
}

bool SearchBrowser::ReachesWorld(const SearchQuery& query) {
    {
        const std::lock_guard lock(mutex_);
        if (reaches_world_ && Clock::now() - asked_world_ < kWorldMemory) return *reaches_world_;
    }
    bool reaches = true;
    try {
        client_.Send(
            {.url = flag_.searchUrls.at("google"), .timeLimit = kWorldTimeout, .redirects = 0, .stop = query.stop});
    } catch (const base::Error&) {
        reaches = false;
    }
    if (query.stop.stop_requested()) return reaches;  // says nothing about the network
    const std::lock_guard lock(mutex_);
    reaches_world_ = reaches;
    asked_world_ = Clock::now();
    return reaches;
}

namespace {

class BrowserSearcher final : public Searcher {
public:
    BrowserSearcher(SearchBrowser& browser, const BrowserOptions& options) : browser_(browser), options_(options) {}

    // The first engine with results answers.
    SearchResults Search(const SearchQuery& query) override {
        const auto began = std::chrono::steady_clock::now();
        SearchResults results{.engine = std::string(kBrowser), .keyword = query.keyword, .requestId = {}, .items = {}};
        std::string failures;
        std::string shown;
        bool has_answer = false;
        const std::vector<const SearchEngine*> engines = Engines(query);
        for (std::size_t at = 0; at < engines.size() && results.items.empty(); ++at) {
            SearchQuery one = query;
            const auto left = at + 1 == engines.size() ? query.Left() : query.Left() / 2;
            one.deadline = std::chrono::steady_clock::now() +
                           std::min<std::chrono::milliseconds>(std::chrono::seconds(options_.engineTimeoutSec), left);
            try {
                results.items = browser_.Ask(*engines[at], one);
                results.engine = engines[at]->key;
                has_answer = true;
            } catch (const base::Error& error) {
                if (query.stop.stop_requested()) throw;
                const std::string_view comma = failures.empty() ? "" : "; ";
                failures += fmt::format("{}{}: {}", comma, engines[at]->name, error.what());
                shown += fmt::format("{}{}: {}", comma, engines[at]->latinName, error.what());
            }
        }
        if (!has_answer) base::ThrowInternal(failures, base::OnPages("web_search.failed").With("cause", shown));
        results.total = std::ssize(results.items);
        if (query.limit > 0 && std::ssize(results.items) > query.limit)
            results.items.resize(static_cast<std::size_t>(query.limit));
        results.elapsed =
            std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - began);
        return results;
    }

private:
    std::vector<const SearchEngine*> Engines(const SearchQuery& query) {
        std::vector<const SearchEngine*> engines;
        if (const json::Array* const chosen = options_.engines.if_array())
            for (const json::Value& key : *chosen)
                if (const SearchEngine* engine = key.is_string() ? FindSearchEngine(key.get_string()) : nullptr)
                    engines.push_back(engine);
        if (engines.empty())
            for (const SearchEngine& engine : SearchEngines()) engines.push_back(&engine);
        std::vector<const SearchEngine*> near;
        for (const SearchEngine* engine : engines)
            if (!engine->requiresIntl) near.push_back(engine);
        const bool may_skip = options_.autoSkipIntl && !near.empty() && near.size() < engines.size();
        return may_skip && !browser_.ReachesWorld(query) ? near : engines;
    }

    SearchBrowser& browser_;
    const BrowserOptions options_;
};

}  // namespace

std::unique_ptr<Searcher> NewBrowserSearcher(SearchBrowser& browser, const BrowserOptions& options) {
    return std::make_unique<BrowserSearcher>(browser, options);
}

}  // namespace ai
