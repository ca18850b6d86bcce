/*
 * Answers queries about one page from a worker process. SearchPage is the caller's side: it starts
 * the worker, sends a Question as JSON and then the raw body, and waits for one Answer.
 * ServeAsPageSearch is the worker's side and has to receive the two messages in the same order.
 * Between them SearchAs reads the page as its type says, and as HTML for the queries that are
 * still without values. An error crosses back as its text and reason, and SearchPage throws it
 * again.
 */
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
    // One list per query, in the order of the queries.
    std::vector<std::vector<std::string>> values;
    base::Reason reason;  // of the error
};
BOOST_DESCRIBE_STRUCT(Answer, (), (error, values, reason))

std::optional<std::string> ValueOf(xmlNode* node, const HtmlQuery& query) {
    // An attribute wins over `value`, which is then not looked at.
    if (!query.attribute.empty()) return HtmlPage::Attribute(node, query.attribute);
    if (query.value == "string(.)") return HtmlPage::Text(node);
    return query.value == "." ? HtmlPage::Outer(node) : HtmlPage::Inner(node);
}

// Returns at least one value or throws, and SearchAs relies on that: an empty list there means a
// query without an answer.
std::vector<std::string> Search(const HtmlPage& page, const HtmlQuery& query, CssNames names) {
    const auto found = page.Find(query.isCss ? XPathOfCss(query.expression, names) : query.expression);
    if (!found)
        base::ThrowInternal(fmt::format("field:{} xpathnot a valid XPath expression", query.field),
                            base::Because("selector").At("extract").With("name", query.field));
    std::vector<std::string> values;
    std::size_t bytes = 0;
    for (xmlNode* node : *found) {
        auto value = ValueOf(node, query);
        // If the second of three nodes lacks the attribute, CSS gives two values, but XPath gives
        // three with "" in the middle.
        if (!value && query.isCss) continue;
        bytes += values.emplace_back(std::move(value).value_or("")).size();
        // Checked after each value, so that a query with many large matches stops early instead of
        // filling the memory first.
        CheckSizeOfValues(bytes);
    }
    if (values.empty())
        base::ThrowInternal(fmt::format("field:{} can not find matched elements", query.field),
                            base::Because("nothing_found").At("extract").With("name", query.field));
    return values;
}

std::optional<DataTree> ReadData(const Question& question, std::string_view bytes) {
    if (question.type == "xml") return ReadXml(bytes, question.contentType);
    if (question.type == "json") return ReadJson(base::DecodeText(bytes, question.contentType));
    return std::nullopt;
}

const HtmlPage& ReadHtml(const Question& question, std::string_view bytes) {
    std::string text = base::DecodePage(bytes, question.contentType);
    // libxml2 ends its strings at the first NUL, so one inside the page could cut off the text
    // after it.
    std::erase(text, '\0');
    return *new HtmlPage(text);  // never freed: that would only delay the answer
}

// An error of ReadData itself ends the whole search. An error of a single query in the data is
// only kept, and the query gets a second chance in the HTML.
Answer SearchAs(const Question& question, std::string_view bytes) {
    const std::size_t count = question.queries.size();
    Answer answer{.values = std::vector<std::vector<std::string>>(count)};
    std::vector<std::exception_ptr> failures(count);
    if (std::optional<DataTree> data = ReadData(question, bytes)) {
        const HtmlPage page(std::move(*data));
        for (std::size_t at = 0; at < count; ++at) try {
                answer.values[at] = Search(page, question.queries[at], CssNames::AsWritten);
            } catch (const base::Error&) {
                failures[at] = std::current_exception();
            }
    }
    // A rule may have been written for what HTML makes of such a file. The others don't change with it.
    const HtmlPage* html = nullptr;
    for (std::size_t at = 0; at < count; ++at) {
        if (!answer.values[at].empty()) continue;
        try {
            // Parsed at most once, and not at all when the data has answered every query.
            if (!html) html = &ReadHtml(question, bytes);
            answer.values[at] = Search(*html, question.queries[at], CssNames::Small);
        } catch (const base::Error&) {
            // With type "html" there was no first attempt, so the error of the HTML search goes
            // out.
            if (failures[at]) std::rethrow_exception(failures[at]);  // says more
            throw;
        }
    }
    // Search limits each query by itself. Two queries that each take two thirds of the limit pass
    // there and fail here.
    std::size_t size = 0;
    for (const auto& values : answer.values)
        for (const std::string& value : values) CheckSizeOfValues(size += value.size());
    return answer;
}

}  // namespace

std::vector<std::vector<std::string>> SearchPage(const http::Response& page, const std::string& type,
                                                 const std::vector<HtmlQuery>& queries,
                                                 std::chrono::steady_clock::time_point deadline,
                                                 const std::stop_token& stop) {
    if (queries.empty()) return {};
    scripts::WorkerProcess process(kArgument, kMaxMemory);
    const std::string content_type(page.headers.Get("Content-Type"));
    // The arguments are what ServeAsPageSearch looks for, and the question has to go before the
    // body.
    process.Send(json::Text(json::ToValue(Question{type, content_type, queries})));
    process.Send(page.body);
    auto answer = json::To<Answer>(json::Parse(process.Receive("the reading of the page", deadline, stop)));
    if (!answer.error.empty()) base::ThrowInternal(std::move(answer.error), std::move(answer.reason));
    // This also catches an error whose text is empty: the worker then sends no lists, while there
    // is at least one query here.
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
        // Whatever fails, a broken question included, becomes an answer, so that the caller learns
        // the reason.
        answer.error = error.what();
        answer.reason = base::ReasonOf(error);
    }
    // The process ends without running destructors or exit handlers, so main never goes on in the
    // worker.
    scripts::worker::Send(json::Text(json::ToValue(answer)));
    ::_exit(0);
}

}  // namespace nodes
