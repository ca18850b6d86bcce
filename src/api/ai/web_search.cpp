/*
 * Lets a project read, save and try out its web search setting, and shows its usage counts and the
 * choices on offer. Requests pass through Normalize, which fills in usual values or throws, before
 * they are stored or searched with. Stored settings pass through Parsed and the show lambda, which
 * replaces keys with masked ones. A trial builds its configuration from the request alone, borrows
 * the stored key only if none was typed, and hands the search to Trials. Explained wraps the steps
 * that may fail, so that their errors get a code, words for people and a reason for the pages.
 */
#include "api/ai/web_search.h"

#include <re2/re2.h>

#include <algorithm>

#include "ai/models/model_error.h"
#include "ai/search/engines.h"
#include "ai/search/web_search.h"
#include "api/frame/routes.h"
#include "api/frame/trials.h"
#include "base/text/values.h"

namespace api {
namespace {

using base::codes::kInternal;
using base::codes::kInvalidParams;

constexpr auto kTestTimeout = std::chrono::seconds(60);
// Enough to show that a search works.
constexpr std::int64_t kTestResults = 3;
// Also decides which providers the usage answer contains, and in what order they are offered.
const std::vector<std::string> kProviders{"browser", "yuanbao", "deepseek"};

// The part that requests and answers have in common, so a page can send back what it was shown.
// Parsed fills it by position, so the order of the fields matters.
struct Options {
    std::string provider;
    bool fallbackBrowser = false;
    ai::YuanbaoOptions yuanbao;
    ai::DeepseekOptions deepseek;
    ai::BrowserOptions browser;
};
BOOST_DESCRIBE_STRUCT(Options, (), (provider, fallbackBrowser, yuanbao, deepseek, browser))

struct WantedSetting : Options {
    // Only requests have this field; ShownSetting derives from Options instead, which keeps a
    // plain key out of the answers. Blank means that no new key was typed.
    std::string apiKey;
};
BOOST_DESCRIBE_STRUCT(WantedSetting, (Options), (apiKey))

struct Trial : WantedSetting {
    std::string keyword;
};
BOOST_DESCRIBE_STRUCT(Trial, (WantedSetting), (keyword))

template <class T>
struct ByProvider {
    // The browser has no field here, since its searches work without a key.
    T yuanbao{};
    T deepseek{};
};
// A named type for each use of the template, because the description is attached to a name. The
// inherited fields are listed as if they were its own.
struct Configured : ByProvider<bool> {};
BOOST_DESCRIBE_STRUCT(Configured, (), (yuanbao, deepseek))
struct MaskedKeys : ByProvider<std::string> {};
BOOST_DESCRIBE_STRUCT(MaskedKeys, (), (yuanbao, deepseek))

struct ShownSetting : Options {
    // Speaks of the chosen provider alone, so it stays false while the browser is chosen, even if
    // the others have keys.
    bool credentialConfigured = false;
    Configured credentialConfiguredByProvider;
    MaskedKeys apiKeyMaskedByProvider;
};
BOOST_DESCRIBE_STRUCT(ShownSetting, (Options),
                      (credentialConfigured, credentialConfiguredByProvider, apiKeyMaskedByProvider))

struct ShownEngine {
    std::string key;
    std::string name;
    bool requiresIntl = false;
    std::string latinName;
};
BOOST_DESCRIBE_STRUCT(ShownEngine, (), (key, name, requiresIntl, latinName))

struct Catalogue {
    std::vector<std::string> providers = kProviders;
    std::vector<ShownEngine> engines;
    std::vector<std::string> defaultEngines;
    // These modes and the counts below must stay within what Normalize accepts, or a page would
    // offer choices that can't be saved.
    std::vector<int> modes = {0, 1, 2};
    std::vector<int> cntOptions = {10, 20, 30, 40, 50};
    ai::YuanbaoOptions yuanbaoDefault;
    ai::DeepseekOptions deepseekDefault;
    ai::BrowserOptions browserDefault;
};
BOOST_DESCRIBE_STRUCT(Catalogue, (),
                      (providers, engines, defaultEngines, modes, cntOptions, yuanbaoDefault, deepseekDefault,
                       browserDefault))

struct FoundPage {
    // A trial fills these five strings by position, so reordering them would mix up the columns
    // without a compile error.
    std::string title, url, snippet, site, date;
};
BOOST_DESCRIBE_STRUCT(FoundPage, (), (title, url, snippet, site, date))

struct TrialResult {
    std::string engine;
    std::string keyword;
    std::int64_t total = 0;
    std::int64_t elapsedMs = 0;
    std::string requestId;
    std::vector<FoundPage> items;
};
BOOST_DESCRIBE_STRUCT(TrialResult, (), (engine, keyword, total, elapsedMs, requestId, items))

// Known ones, each once; null when none is left.
json::Value NormalizeEngines(const json::Value& wanted) {
    // Keeps the order in which engines are first named, in the spelling of their keys. If "bing"
    // is known, [" Bing ", "BING"] becomes ["bing"]. Anything but an array gives null.
    json::Array engines;
    if (wanted.is_array())
        for (const json::Value& one : wanted.get_array()) {
            const std::string key = one.is_string() ? base::Lower(base::Trim(one.get_string())) : "";
            if (ai::FindSearchEngine(key) && std::ranges::find(engines, json::Value(key)) == engines.end())
                engines.emplace_back(key);
        }
    return engines.empty() ? json::Value() : json::Value(std::move(engines));
}

// Filters the engines on reading as well, so that a stored engine which is no longer known isn't
// shown or counted in the version.
Options Parsed(const ai::WebSearchSetting& setting) {
    const ai::SearchConfig config = ai::ConfigFrom(setting);
    Options options{config.provider, config.fallbackBrowser, config.yuanbao, config.deepseek, config.browser};
    options.browser.engines = NormalizeEngines(options.browser.engines);
    return options;
}

// Changes the value in place: one below 1 means "not set" and gets the usual value, while one
// above the maximum is refused rather than cut down. With 20 and 120, 0 becomes 20, 120 stays and
// 121 throws.
void Limit(std::int64_t& seconds, std::int64_t usual, std::int64_t max, const char* refusal) {
    if (seconds < 1) seconds = usual;
    if (seconds > max) base::ThrowInvalid(refusal);
}

// Must run before the options are stored or used. It mends what has an obvious meaning, such as
// spaces or a missing timeout, and throws at the first value that it refuses.
void Normalize(Options& options) {
    // Compiled once and kept for later calls. FullMatch wants the whole text to fit: d30 and m12
    // pass, d31 and m13 don't, and a range is two dates with a comma and no space.
    static const RE2 kFreshness(
        R"(d([1-9]|[12][0-9]|30)|m([1-9]|1[0-2])|y[1-5]|[0-9]{4}-[0-9]{2}-[0-9]{2}(,[0-9]{4}-[0-9]{2}-[0-9]{2})?)");
    constexpr std::string_view kIndustries[] = {"", "gov", "news", "acad", "finance"};

    options.provider = ai::NormalizeProvider(options.provider);
    ai::YuanbaoOptions& yuanbao = options.yuanbao;
    if (yuanbao.mode > 2) base::ThrowInvalid("Mode 仅支持 0/1/2");
    // 25 fails the remainder and 60 the maximum. The check for negative numbers is needed because
    // -10 also leaves no remainder. 0 passes.
    if (yuanbao.cnt % 10 != 0 || yuanbao.cnt < 0 || yuanbao.cnt > 50) base::ThrowInvalid("Cnt 仅支持 10/20/30/40/50");
    Limit(yuanbao.timeoutSec, 20, 120, "元宝搜索超时不能超过 120 秒");
    // Trimmed before the match, as the pattern allows no spaces, and stored trimmed. An empty one
    // skips the pattern.
    yuanbao.freshness = base::Trim(yuanbao.freshness);
    if (!yuanbao.freshness.empty() && !RE2::FullMatch(yuanbao.freshness, kFreshness))
        base::ThrowInvalid("Freshness 格式不正确，示例：d3 / m1 / y2 / 2026-01-01");
    if (std::ranges::find(kIndustries, yuanbao.industry) == std::end(kIndustries))
        base::ThrowInvalid("Industry 仅支持 gov/news/acad/finance");
    if (options.deepseek.count > 50) base::ThrowInvalid("DeepSeek 返回条数仅支持 0~50");
    Limit(options.deepseek.timeoutSec, 20, 120, "DeepSeek 搜索超时不能超过 120 秒");
    Limit(options.browser.engineTimeoutSec, 120, 300, "单引擎超时不能超过 300 秒");
    options.browser.engines = NormalizeEngines(options.browser.engines);
}

// Returns what the work returns, or throws a new failure with the given code, the words put before
// the old message, the reason that `why` picks and the old cause. Exceptions that aren't a
// base::Error pass through unchanged.
template <class Why, class Work>
auto Explained(std::string_view code, std::string_view words, const Why& why, const Work& work) {
    try {
        return work();
    } catch (const base::Error& error) {
        throw base::Failure(code, std::string(words) + error.what(), why(error), error.Cause());
    }
}
// For errors whose own reason is good enough for the pages.
template <class Work>
auto Explained(std::string_view code, std::string_view words, const Work& work) {
    return Explained(code, words, base::WholeReasonOf, work);
}

// Whatever made the lookup fail, the page shows one reason; the details remain in the message that
// Explained builds.
base::Reason NoKey(const base::Error& /*error*/) { return base::OnPages("web_search.no_key"); }

// A refusal with status 401 or 403 is looked for first, so it wins over any reason the error
// brings along. Next comes the error's own reason, and the general one is used only when that
// names no page text.
base::Reason FailedSearch(const base::Error& error) {
    // The cast of a pointer gives null for other kinds of errors instead of throwing.
    const auto* const refusal = dynamic_cast<const ai::ModelError*>(&error);
    if (refusal && (refusal->Status() == 401 || refusal->Status() == 403))
        return base::OnPages("web_search.key_refused");
    base::Reason known = base::WholeReasonOf(error);
    return known.page.empty() ? base::OnPages("web_search.failed").With("cause", error.what()) : known;
}

}  // namespace

void WebSearchApi::Register(Routes& routes) {
    const auto show = [this](const ai::WebSearchSetting& setting) {
        ShownSetting shown;
        // Assigns only the inherited part; the fields about keys are filled in below.
        static_cast<Options&>(shown) = Parsed(setting);
        const auto show_key = [&](const char* provider, bool& configured, std::string& masked) {
            // A provider without a usable key is an ordinary case here: the error is swallowed,
            // the mask stays empty and the flag stays false, because it is set only after the key
            // has been read and masked.
            try {
                masked = base::MaskApiKey(search_.SearchApiKey(setting, provider));
                configured = true;
            } catch (const base::Error&) {
            }
            if (shown.provider == provider) shown.credentialConfigured = configured;
        };
        show_key("yuanbao", shown.credentialConfiguredByProvider.yuanbao, shown.apiKeyMaskedByProvider.yuanbao);
        show_key("deepseek", shown.credentialConfiguredByProvider.deepseek, shown.apiKeyMaskedByProvider.deepseek);
        return shown;
    };
    routes.Post("/user/get_web_search_setting", Right::Read, [=, this](const Caller& caller) {
        const ShownSetting shown = show(search_.GetWebSearchSetting(caller.project));
        // The version covers everything shown, including the masked keys, so a new key with
        // another mask counts as a change too.
        return Ok(WithVersion(shown, shown));
    });
    routes.Post("/user/set_web_search_setting", {Right::Write, Body::JsonWithCause},
                [=, this](const Caller& caller, WantedSetting wanted, const VersionedSave& save) {
                    Normalize(wanted);
                    ai::WebSearchSetting setting{.project = caller.project,
                                                 .provider = wanted.provider,
                                                 .fallbackBrowser = wanted.fallbackBrowser,
                                                 .yuanbaoOptions = json::Text(json::ToValue(wanted.yuanbao)),
                                                 .deepseekOptions = json::Text(json::ToValue(wanted.deepseek)),
                                                 .browserOptions = json::Text(json::ToValue(wanted.browser))};
                    // Has to come before show(setting) below, which reads the key out of this same
                    // setting.
                    if (!base::Trim(wanted.apiKey).empty())
                        Explained(kInvalidParams, "保存 API Key 失败：",
                                  [&] { search_.SetSearchApiKey(setting, wanted.provider, wanted.apiKey); });
                    // Gets the new state as it will be shown, a way to read the stored one in the
                    // same form, and a way to write, so that the two states can be compared like
                    // with like.
                    return Ok(save.Replace(
                        "web search/" + caller.project, show(setting),
                        [&] { return show(search_.GetWebSearchSetting(caller.project)); },
                        [&] { Explained(kInternal, "保存失败：", [&] { search_.ModifyWebSearchSetting(setting); }); }));
                });
    routes.Post("/user/get_web_search_usage", Right::Read, [this](const Caller& caller) {
        auto summary =
            Explained(kInternal, "读取统计失败：", [&] { return search_.GetWebSearchUsageSummary(caller.project); });
        const auto counts = std::move(summary.providers);
        // A map that was moved from has no guaranteed content. After this it is rebuilt from
        // kProviders: a provider without searches gets fresh counts, and one not in that list is
        // left out.
        summary.providers.clear();
        for (const std::string& provider : kProviders) {
            const auto found = counts.find(provider);
            summary.providers[provider] = found == counts.end() ? ai::SearchCounts() : found->second;
        }
        return Ok(summary);
    });
    // Takes no caller, since the choices are the same for every project.
    routes.Post("/user/get_web_search_options", Right::Read, [] {
        Catalogue catalogue;
        for (const ai::SearchEngine& engine : ai::SearchEngines()) {
            catalogue.engines.push_back({engine.key, engine.name, engine.requiresIntl, engine.latinName});
            // Every engine belongs to the default choice.
            catalogue.defaultEngines.push_back(engine.key);
        }
        return Ok(catalogue);
    });
    routes.Post("/user/test_web_search_setting", {Right::Write, Body::JsonWithCause},
                [this](const Caller& caller, Trial trial, const Reply& reply) {
                    Normalize(trial);
                    // Nothing of the request is saved. The fallback is off whatever the request
                    // says, since a browser search stepping in would hide that the chosen provider
                    // fails.
                    ai::SearchConfig config{.provider = trial.provider,
                                            .apiKey = std::string(base::Trim(trial.apiKey)),
                                            .yuanbao = trial.yuanbao,
                                            .deepseek = trial.deepseek,
                                            .browser = trial.browser,
                                            .fallbackBrowser = false};
                    // A typed key wins, so it can be tried before it is saved. With a blank one
                    // the stored key of the same provider is used, and its absence ends the
                    // request before a trial starts.
                    if (trial.provider != ai::kBrowser && config.apiKey.empty())
                        config.apiKey = Explained(kInvalidParams, "尚未配置 API Key：", NoKey, [&] {
                            return search_.SearchApiKey(search_.GetWebSearchSetting(caller.project), trial.provider);
                        });
                    std::string keyword(base::Trim(trial.keyword));
                    if (keyword.empty()) keyword = "AI Agent";
                    // The work gets its own copies of the configuration and the keyword, and a
                    // reference to the search service itself, so it depends on nothing local to
                    // this handler.
                    trials_.Run(caller, reply, [&search = search_, config, keyword](const std::stop_token& gone) {
                        // A searcher that can't be made is blamed on the parameters, while a
                        // search that fails counts as an internal error.
                        const auto searcher = Explained(kInvalidParams, "", [&] { return search.New(config); });
                        const ai::SearchResults found = Explained(kInternal, "搜索失败：", FailedSearch, [&] {
                            return searcher->Search({.keyword = keyword,
                                                     .limit = kTestResults,
                                                     .deadline = std::chrono::steady_clock::now() + kTestTimeout,
                                                     .stop = gone});
                        });
                        TrialResult result{found.engine,          found.keyword,   found.total,
                                           found.elapsed.count(), found.requestId, {}};
                        for (const ai::SearchResult& item : found.items)
                            result.items.push_back({item.title, item.url, item.snippet, item.site, item.date});
                        return json::ToValue(result);
                    });
                });
}

}  // namespace api
