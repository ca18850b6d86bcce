#include "ai/search/web_search.h"

#include <fmt/format.h>

#include <algorithm>

#include "agents/loop/tool_context.h"
#include "agents/tools/arguments.h"
#include "agents/tools/builtin_tools.h"
#include "base/error.h"
#include "base/log/log.h"
#include "base/text/values.h"

namespace agents {
namespace {

constexpr std::int64_t kUsualResults = 5;
constexpr auto kTimeout = std::chrono::seconds(180);

std::string FormatSearchResults(const ai::SearchResults& results, const std::string& keyword, std::int64_t limit) {
    const auto shown = std::min(results.items.size(), static_cast<std::size_t>(limit));
    std::string text = fmt::format("Search Engine: {}\n\nKeyword: {}\n\nTotal Results: {} (showing {})\n\n",
                                   results.engine.empty() ? "unknown" : results.engine, keyword, results.total, shown);
    for (std::size_t at = 0; at < shown; ++at) {
        const ai::SearchResult& item = results.items[at];
        text += fmt::format("[{}] {}\n    URL: {}\n    {}\n\n", at + 1, item.title, item.url, item.snippet);
    }
    return text;
}

// One search with the provider of `config`, which counts whether it succeeds or not.
ai::SearchResults Search(ai::WebSearch& search, const ToolContext& context, const ai::SearchConfig& config,
                         const std::string& keyword, std::int64_t limit) {
    const auto count = [&](bool success) {
        try {
            search.RecordWebSearchUsage(context.project, config.provider, success);
        } catch (const base::Error& error) {
            base::log::Warning("[web_search] record usage failed: {} {}", error.what(), error.Cause());
        }
    };
    try {
        ai::SearchResults results = search.New(config)->Search({.keyword = keyword,
                                                                .limit = limit,
                                                                .deadline = std::chrono::steady_clock::now() + kTimeout,
                                                                .stop = context.stop});
        count(true);
        return results;
    } catch (const base::Error&) {
        // A person who has stopped it isn't the provider's failure.
        if (!context.stop.stop_requested()) count(false);
        throw;
    }
}

// As many as the project wants of its provider.
std::int64_t WantedResults(const ai::SearchConfig& config) {
    const std::int64_t wanted = config.provider == ai::kYuanbao    ? config.yuanbao.cnt
                                : config.provider == ai::kDeepseek ? config.deepseek.count
                                                                   : 0;
    return wanted > 0 ? wanted : kUsualResults;
}

std::string RunWebSearch(ai::WebSearch& search, const ToolContext& context, const std::string& keyword,
                         std::int64_t limit) {
    if (keyword.empty()) base::ThrowInternal("keyword is required");
    ai::SearchConfig config = search.ConfigOf(context.project);
    if (limit < 1) limit = WantedResults(config);
    ai::SearchResults results;
    try {
        try {
            results = Search(search, context, config, keyword, limit);
        } catch (const base::Error& error) {
            if (config.provider == ai::kBrowser || !config.fallbackBrowser || context.stop.stop_requested()) throw;
            base::log::Warning("[web_search] {} search failed: {}, fallback to local browser", config.provider,
                               error.what());
            config.provider = ai::kBrowser;
            results = Search(search, context, config, keyword, limit);
        }
    } catch (const base::Error& error) {
        base::ThrowInternal(std::string("web search failed: ") + error.what());
    }
    return results.items.empty() ? fmt::format("No search results found for keyword: {}.", keyword)
                                 : FormatSearchResults(results, keyword, limit);
}

}  // namespace

void AddWebSearch(Tools& tools, const BuiltinServices& services) {
    const auto run = [&search = services.search](const ToolContext& context, const ToolCall& call) {
        const std::string keyword(base::Trim(call.Str("keyword")));
        const std::int64_t limit = IntArg(call, "limit");
        std::string text;
        std::string error;
        try {
            text = RunWebSearch(search, context, keyword, limit);
        } catch (const base::Error& failure) {
            error = failure.what();
        }
        context.EmitToolResult("Web Search", text, error);
        return ToolResult{
            .observation = fmt::format("[web_search] for keyword '{}' is executed.\nResult:\n{}\nError: {}", keyword,
                                       text, error.empty() ? "<nil>" : error),
            .argsSummary = json::Text(json::Object{{"keyword", keyword}, {"limit", limit}}, json::Escape::Html),
            .hasFailed = !error.empty()};
    };
    tools.Register({.name = "web_search",
                    .display = "Web Search",
                    .description = "Search the web for news, and for facts that you are not sure about.",
                    .params = {{"keyword", true}, {"limit", false, "", "Omit it for the project's usual number."}},
                    .run = run});
}

}  // namespace agents
