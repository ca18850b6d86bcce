#include "nodes/html/html_search.h"

#include <fmt/format.h>
#include <unistd.h>

#include "base/reason.h"
#include "http/client/client.h"
#include "nodes/html/html_page.h"
#include "scripts/processes/worker_process.h"

namespace nodes {
namespace {

constexpr std::string_view kArgument = "--page-search";
// The largest page that the reader accepts is held in two trees at once.
constexpr std::int64_t kMaxMemory = std::int64_t(1) << 30;

// The copy gets the queries, then the page, and gives one Answer.
struct Answer {
    std::string error;  // "" when there was none
    std::vector<std::vector<std::string>> values;
    base::Reason reason;  // of the error
};
BOOST_DESCRIBE_STRUCT(Answer, (), (error, values, reason))

std::optional<std::string> ValueOf(xmlNode* node, const HtmlQuery& query) {
    if (!query.attribute.empty()) return HtmlPage::Attribute(node, query.attribute);
    if (query.value == "string(.)") return HtmlPage::Text(node);
    return query.value == "." ? HtmlPage::Outer(node) : HtmlPage::Inner(node);
}

Answer Search(const HtmlPage& page, const std::vector<HtmlQuery>& queries) {
    Answer answer;
    std::size_t bytes = 0;
    for (const HtmlQuery& query : queries) {
        const auto found = page.Find(query.xpath);
        if (!found)
            base::ThrowInternal(fmt::format("field:{} xpathnot a valid XPath expression", query.field),
                                base::Because("selector").At("extract").With("name", query.field));
        std::vector<std::string>& values = answer.values.emplace_back();
        for (xmlNode* node : *found) {
            auto value = ValueOf(node, query);
            if (!value && query.skipsMissing) continue;
            bytes += values.emplace_back(std::move(value).value_or("")).size();
            CheckSizeOfValues(bytes);
        }
        if (values.empty())
            base::ThrowInternal(fmt::format("field:{} can not find matched elements", query.field),
                                base::Because("nothing_found").At("extract").With("name", query.field));
    }
    return answer;
}

}  // namespace

std::vector<std::vector<std::string>> SearchPage(std::string_view page, const std::vector<HtmlQuery>& queries,
                                                 std::chrono::steady_clock::time_point deadline,
                                                 const std::stop_token& stop) {
    if (queries.empty()) return {};
    scripts::WorkerProcess process(kArgument, kMaxMemory);
    process.Send(json::Text(json::ToValue(queries)));
    process.Send(page);
    auto answer = json::To<Answer>(json::Parse(process.Receive("the reading of the page", deadline, stop)));
    if (!answer.error.empty()) base::ThrowInternal(std::move(answer.error), std::move(answer.reason));
    if (answer.values.size() != queries.size()) base::ThrowInternal("the reading of the page has broken down");
    return std::move(answer.values);
}

void CheckSizeOfValues(std::size_t bytes) {
    if (bytes > http::kMaxAnswerBytes)
        base::ThrowInternal(fmt::format("the values take more than {} MiB", http::kMaxAnswerBytes >> 20));
}

void ServeAsPageSearch(std::span<const char* const> arguments) {
    if (!scripts::worker::Begin(arguments, kArgument)) return;
    std::optional<HtmlPage> page;  // never freed: that would only delay the answer
    Answer answer;
    try {
        const auto queries = json::To<std::vector<HtmlQuery>>(json::Parse(scripts::worker::Receive()));
        answer = Search(page.emplace(scripts::worker::Receive()), queries);
    } catch (const std::exception& error) {
        answer.error = error.what();
        answer.reason = base::ReasonOf(error);
    }
    scripts::worker::Send(json::Text(json::ToValue(answer)));
    ::_exit(0);
}

}  // namespace nodes
