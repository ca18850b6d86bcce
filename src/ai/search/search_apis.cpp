/*
 * Sends a search to one of two web APIs and turns the answer into the common SearchResults.
 * ApiSearcher::Search runs the whole exchange: a subclass builds the JSON question, Search posts
 * it with the key and refuses any status but 200, and the subclass reads the body. Search then
 * drops results without a web address and fills in the keyword, the total and the time taken. A
 * searcher copies its key and options but only refers to the HTTP client, which has to outlive it.
 */
#include "ai/search/search_apis.h"

#include <fmt/format.h>

#include "ai/models/refused.h"
#include "base/text/utf8.h"
#include "http/client/client.h"

namespace ai {
namespace {

// Counted in characters by FirstCharacters. It bounds the Deepseek texts only; Yuanbao passages
// are passed on whole.
constexpr std::size_t kMaxSnippet = 4000;
constexpr std::size_t kMaxDeepseekKeyword = 128;

// Asks an API that takes a key and gives JSON.
class ApiSearcher : public Searcher {
public:
    ApiSearcher(http::Client& client, std::string url, std::string api_key, std::int64_t timeout)
        : client_(client), url_(std::move(url)), api_key_(std::move(api_key)), timeout_(timeout) {}

    SearchResults Search(const SearchQuery& query) final {
        const auto began = std::chrono::steady_clock::now();
        // The tighter limit wins: with a timeout of 20 s and 3 s left before the deadline, the
        // request gets 3000 ms. std::min needs its type spelled out because timeout_ is in seconds
        // and Left() gives milliseconds.
        http::Outgoing request{.method = "POST",
                               .url = url_,
                               .body = json::Text(Question(query)),
                               .timeLimit = std::min<std::chrono::milliseconds>(timeout_, query.Left()),
                               .redirects = 0,
                               .stop = query.stop};
        request.headers.Add("Content-Type", "application/json");
        request.headers.Add("Authorization", "Bearer " + api_key_);
        const http::Response response = client_.Send(request);
        if (response.status != 200) Refuse(response.status, response.body);
        SearchResults results = Read(response.body);
        // Filtering comes before counting, so that total matches the items handed out: ten pages
        // of which one has an ftp address give nine.
        results.items = WithWebAddresses(std::move(results.items));
        results.keyword = query.keyword;
        results.total = std::ssize(results.items);
        results.elapsed =
            std::chrono::duration_cast<std::chrono::milliseconds>(std::chrono::steady_clock::now() - began);
        return results;
    }

protected:
    virtual json::Object Question(const SearchQuery& query) const = 0;
    // Leaves keyword, total and elapsed to Search, which sets them after this returns. It may call
    // Refuse for an error reported within a 200 answer.
    virtual SearchResults Read(const std::string& body) const = 0;

    [[noreturn]] void Refuse(int status, const std::string& body) const {
        throw Refused(url_, status, body, api_key_, "");
    }

private:
    http::Client& client_;
    const std::string url_;
    const std::string api_key_;
    const std::chrono::seconds timeout_;
};

struct YuanbaoPage {
    std::string title, url, passage, site, date;
    double score = 0;
};
BOOST_DESCRIBE_STRUCT(YuanbaoPage, (), (title, url, passage, site, date, score))
struct YuanbaoError {
    std::string code, message;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
};
BOOST_DESCRIBE_STRUCT(YuanbaoError, (), (code, message))
struct YuanbaoResponse {
    std::string requestId;
    std::vector<std::string> pages;  // each as JSON text
    // Set when the API reports a failure although the HTTP status is 200.
    std::optional<YuanbaoError> error;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
};
BOOST_DESCRIBE_STRUCT(YuanbaoResponse, (), (requestId, pages, error))
struct YuanbaoAnswer {
    YuanbaoResponse response;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
};
BOOST_DESCRIBE_STRUCT(YuanbaoAnswer, (), (response))

class YuanbaoSearcher final : public ApiSearcher {
public:
    YuanbaoSearcher(http::Client& client, const std::string& url, const SearchConfig& config)
        : ApiSearcher(client, url + "/SearchPro", config.apiKey, config.yuanbao.timeoutSec), options_(config.yuanbao) {}

private:
    // Cheap plans refuse options that they don't have.
    json::Object Question(const SearchQuery& query) const override {
        // Only options that were set are sent: with freshness "d3" and the rest at their defaults,
        // the question holds just Query and Freshness.
        json::Object question{{"Query", query.keyword}};
        if (options_.mode > 0) question.emplace("Mode", options_.mode);
        if (options_.cnt > 0) question.emplace("Cnt", options_.cnt);
        for (const auto& [name, value] : {std::pair("Site", &options_.site), std::pair("Industry", &options_.industry),
                                          std::pair("Freshness", &options_.freshness)})
            if (!value->empty()) question.emplace(name, *value);
        return question;
    }

    SearchResults Read(const std::string& body) const override {
        const YuanbaoResponse response = json::To<YuanbaoAnswer>(json::Parse(body)).response;
        if (response.error) Refuse(0, fmt::format("{}: {}", response.error->code, response.error->message));
        SearchResults results{
            .engine = std::string(kYuanbao), .keyword = {}, .requestId = response.requestId, .items = {}};
        // Each page is a JSON text inside the JSON answer, so it is parsed a second time. One that
        // doesn't parse fails the whole search.
        for (const std::string& text : response.pages) {
            const auto page = json::To<YuanbaoPage>(json::Parse(text));
            // Filled by position: the passage becomes the snippet. Five of the six fields are
            // strings, so a new order in SearchResult would mix them up without a compile error.
            results.items.push_back({page.title, page.url, page.passage, page.site, page.date, page.score});
        }
        return results;
    }

    const YuanbaoOptions options_;
};

struct DeepseekPage {
    std::string title, url, snippet, summary, content, siteName, date;
    double rerankScore = 0;

    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
};
BOOST_DESCRIBE_STRUCT(DeepseekPage, (), (title, url, snippet, summary, content, siteName, date, rerankScore))
struct DeepseekAnswer {
    std::vector<DeepseekPage> results;
};
BOOST_DESCRIBE_STRUCT(DeepseekAnswer, (), (results))

class DeepseekSearcher final : public ApiSearcher {
public:
    DeepseekSearcher(http::Client& client, const std::string& url, const SearchConfig& config)
        : ApiSearcher(client, url + "/tools/search", config.apiKey, config.deepseek.timeoutSec),
          options_(config.deepseek) {}

private:
    json::Object Question(const SearchQuery& query) const override {
        // A keyword of 200 characters is sent as its first 128, while Search still reports all 200
        // in results.keyword.
        json::Object question{{"query", base::FirstCharacters(query.keyword, kMaxDeepseekKeyword)}};
        if (options_.count > 0) question.emplace("count", options_.count);
        if (options_.needContent) question.emplace("need_content", true);
        return question;
    }

    SearchResults Read(const std::string& body) const override {
        SearchResults results{.engine = std::string(kDeepseek), .keyword = {}, .requestId = {}, .items = {}};
        for (const DeepseekPage& page : json::To<DeepseekAnswer>(json::Parse(body)).results) {
            // The first of content, summary and snippet that isn't empty wins. With no content and
            // a summary of 5000 characters, the result's snippet is the first 4000 of the summary.
            const std::string& text = !page.content.empty()   ? page.content
                                      : !page.summary.empty() ? page.summary
                                                              : page.snippet;
            results.items.push_back({page.title, page.url, std::string(base::FirstCharacters(text, kMaxSnippet)),
                                     page.siteName, page.date, page.rerankScore});
        }
        return results;
    }

    const DeepseekOptions options_;
};

}  // namespace

std::unique_ptr<Searcher> NewYuanbaoSearcher(http::Client& client, const std::string& url, const SearchConfig& config) {
    return std::make_unique<YuanbaoSearcher>(client, url, config);
}

std::unique_ptr<Searcher> NewDeepseekSearcher(http::Client& client, const std::string& url,
                                              const SearchConfig& config) {
    return std::make_unique<DeepseekSearcher>(client, url, config);
}

}  // namespace ai
