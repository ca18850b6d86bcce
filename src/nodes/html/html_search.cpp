#include "nodes/html/html_search.h"

#include <fmt/format.h>
#include <unistd.h>

#include "base/reason.h"
#include "base/text/encoding.h"
#include "http/client/client.h"
#include "nodes/html/css_selector.h"
#include "nodes/html/html_page.h"
#include "scripts/processes/worker_process.h"

namespace nodes {
namespace {

constexpr std::string_view kArgument = "--page-search";
// The largest page that the reader accepts is held in two trees at once.
constexpr std::int64_t kMaxMemory = std::int64_t(1) << 30;

// The copy gets a Question, then the page, and gives one Answer.
struct Question {
    std::string type;
    std::string contentType;
    std::vector<HtmlQuery> queries;
};
BOOST_DESCRIBE_STRUCT(Question, (), (type, contentType, queries))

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

Answer Search(const HtmlPage& page, const std::vector<HtmlQuery>& queries, CssNames names) {
    Answer answer;
    std::size_t bytes = 0;
    for (const HtmlQuery& query : queries) {
        const auto found = page.Find(query.isCss ? XPathOfCss(query.expression, names) : query.expression);
        if (!found)
            base::ThrowInternal(fmt::format("field:{} xpathnot a valid XPath expression", query.field),
                                base::Because("selector").At("extract").With("name", query.field));
        std::vector<std::string>& values = answer.values.emplace_back();
        for (xmlNode* node : *found) {
            auto value = ValueOf(node, query);
            if (!value && query.isCss) continue;
            bytes += values.emplace_back(std::move(value).value_or("")).size();
            CheckSizeOfValues(bytes);
        }
        if (values.empty())
            base::ThrowInternal(fmt::format("field:{} can not find matched elements", query.field),
                                base::Because("nothing_found").At("extract").With("name", query.field));
    }
    return answer;
}

Answer SearchHtml(const Question& question, std::string_view bytes) {
    std::string text = base::DecodePage(bytes, question.contentType);
    std::erase(text, '\0');
    // Never freed: that would only delay the answer.
    return Search(*new HtmlPage(text), question.queries, CssNames::Small);
}

Answer SearchAs(const Question& question, std::string_view bytes) {
    if (question.type == "html") return SearchHtml(question, bytes);
    std::optional<DataTree> data = question.type == "xml" ? ReadXml(bytes, question.contentType)
                                                          : ReadJson(base::DecodeText(bytes, question.contentType));
    if (!data) return SearchHtml(question, bytes);
    try {
        return Search(HtmlPage(std::move(*data)), question.queries, CssNames::AsWritten);
    } catch (const base::Error&) {
        // Rules may have been written for what HTML makes of such a file.
        try {
            return SearchHtml(question, bytes);
        } catch (const base::Error&) {  // says less
        }
        throw;
    }
}

}  // namespace

std::vector<std::vector<std::string>> SearchPage(const http::Response& page, const std::string& type,
                                                 const std::vector<HtmlQuery>& queries,
                                                 std::chrono::steady_clock::time_point deadline,
                                                 const std::stop_token& stop) {
    if (queries.empty()) return {};
    scripts::WorkerProcess process(kArgument, kMaxMemory);
    const std::string content_type(page.headers.Get("Content-Type"));
    process.Send(json::Text(json::ToValue(Question{type, content_type, queries})));
    process.Send(page.body);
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
    Answer answer;
    try {
        const auto question = json::To<Question>(json::Parse(scripts::worker::Receive()));
        answer = SearchAs(question, scripts::worker::Receive());
    } catch (const std::exception& error) {
        answer.error = error.what();
        answer.reason = base::ReasonOf(error);
    }
    scripts::worker::Send(json::Text(json::ToValue(answer)));
    ::_exit(0);
}

}  // namespace nodes
