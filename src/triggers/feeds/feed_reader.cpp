/*
 * Reads feeds and lists of feeds for the server, with the parsing done in a separate process under
 * limits of memory and time. Ask runs in the server: it fetches the document if given an address,
 * starts the worker, and sends a Question and then the text. ServeAsFeedParser is the worker's
 * side: it receives both in that order, lets Work do the parsing, and sends back one Answer.
 * Errors travel inside the Answer and are thrown again in the server.
 */
#include "triggers/feeds/feed_reader.h"

#include <fmt/format.h>
#include <re2/re2.h>
#include <sys/resource.h>
#include <unistd.h>

#include <boost/algorithm/string/classification.hpp>
#include <boost/algorithm/string/split.hpp>
#include <boost/algorithm/string/trim.hpp>

#include <map>

#include "base/log/log.h"
#include "base/reason.h"
#include "base/text/encoding.h"
#include "http/client/client.h"
#include "http/status.h"
#include "scripts/processes/worker_process.h"
#include "triggers/feeds/feed.h"
#include "triggers/feeds/opml.h"

namespace triggers {
namespace {

constexpr std::string_view kArgument = "--feed-parser";
constexpr auto kTimeLimit = std::chrono::seconds(60);
constexpr std::size_t kMaxBytes = 20 << 20;                 // of a document
constexpr std::size_t kMaxAnswerBytes = 2 * kMaxBytes;      // of what is made of it
constexpr std::int64_t kMaxMemory = std::int64_t(1) << 30;  // of the worker
constexpr rlim_t kMaxCpuSeconds = 10;                       // many attributes or namespaces take the XML parser hours
constexpr std::size_t kMaxItems = 100'000;

// What a Question can want: the whole feed, its entries with their keys, or the addresses in an
// OPML list.
constexpr std::string_view kFeed = "feed";
constexpr std::string_view kEntries = "entries";
constexpr std::string_view kOpml = "opml";

// The worker gets this, then the document's text, and gives one Answer.
struct Question {
    std::string wanted;
    std::string address;
    std::string encoding;
};
BOOST_DESCRIBE_STRUCT(Question, (), (wanted, address, encoding))

struct Answer {
    std::string error;  // "" when there was none
    json::Value result;
};
BOOST_DESCRIBE_STRUCT(Answer, (), (error, result))

bool IsAddress(std::string_view source) { return source.starts_with("http"); }

// Any status outside 200 to 299 is an error, with the status attached to the reason. The address
// goes along as the base for relative links.
FeedDocument Fetch(http::Client& client, const std::string& address, const std::stop_token& stop) {
    const http::Response response =
        client.Send({.url = address, .timeLimit = kTimeLimit, .sizeLimit = kMaxBytes, .stop = stop});
    if (response.status < 200 || response.status > 299)
        base::ThrowInternal(fmt::format("http error: {} {}", response.status, http::StatusText(response.status)),
                            base::Because("status").With("status", std::to_string(response.status)));
    return {.text = response.body,
            .address = address,
            .encoding = base::EncodingNamedIn(response.headers.Get("Content-Type"))};
}

// As text, "2026-03-02T09:05:07+01:00" becomes "2026-03-02 09:05:07".
std::string WithoutZone(std::string date) {
    // Needs "" or at least 19 characters, which is what FeedDate gives. The offset is cut off, not
    // applied, so the time stays that of the feed's own zone.
    if (date.empty()) return date;
    date.resize(19);
    date[10] = ' ';
    return date;
}

// "" when nothing tells the entry from others.
std::string KeyOf(const FeedItem& item) {
    // The date is used as written, so that an entry whose date can't be parsed still gets a key
    // from it.
    const std::string& date = item.published.empty() ? item.updated : item.published;
    if (!item.link.empty()) return item.link;
    if (!item.guid.empty()) return item.guid;
    return item.title.empty() && date.empty() ? item.description : item.title + " " + date;
}

std::vector<KnownEntry> EntriesOf(const Feed& feed) {
    // Counts how many entries share each link. The keys are views into the feed's items, which
    // outlive the map.
    std::map<std::string_view, int> links;
    for (const FeedItem& item : feed.items) ++links[item.link];
    std::vector<KnownEntry> entries;
    for (const FeedItem& item : feed.items) {
        KnownEntry known{.key = KeyOf(item),
                         .entry = {.feedTitle = feed.title,
                                   .feedLink = feed.link,
                                   .feedDescription = feed.description,
                                   .feedAuthor = feed.author.name,
                                   .title = item.title,
                                   .description = item.description.empty() ? item.content : item.description,
                                   .link = item.link,
                                   .imgUrl = item.image.url,
                                   .imgTitle = item.image.title,
                                   .updated = WithoutZone(item.updatedParsed),
                                   .published = WithoutZone(item.publishedParsed)}};
        // Without a key the entry couldn't be told from others, so it is left out.
        if (known.key.empty()) continue;
        known.otherKey = known.key;
        if (!item.link.empty()) known.otherKey += " " + item.guid + item.title;
        // A link shared by several entries can't identify one. With link "L", guid "7" and title
        // "A", the key is "L" and the other key "L 7A"; if a second entry also has "L", the two
        // are swapped. Entries without a link have equal keys, so for them the swap changes
        // nothing.
        if (links.at(item.link) > 1) std::swap(known.key, known.otherKey);
        entries.push_back(std::move(known));
    }
    return entries;
}

json::Value Work(const Question& question, std::string text) {
    if (question.wanted == kOpml) return json::ToValue(OPML(text).Feeds());
    // Only the list of entries may come from a truncated document; a whole feed or one wanted for
    // its fields must be complete.
    const Feed feed = ParseFeed({.text = std::move(text),
                                 .address = question.address,
                                 .encoding = question.encoding,
                                 .mayBeCutOff = question.wanted == kEntries});
    if (feed.items.size() > kMaxItems) base::ThrowInternal(fmt::format("more than {} entries", kMaxItems));
    return question.wanted == kFeed ? json::ToValue(feed) : json::ToValue(EntriesOf(feed));
}

}  // namespace

json::Value FeedReader::Read(const std::string& source) const { return Ask(kFeed, source); }

std::vector<KnownEntry> FeedReader::Entries(const std::string& source) const {
    return json::To<std::vector<KnownEntry>>(Ask(kEntries, source));
}

std::vector<std::string> FeedReader::FeedsOf(const std::string& opml) const {
    return json::To<std::vector<std::string>>(Ask(kOpml, opml));
}

json::Value FeedReader::Ask(std::string_view wanted, const std::string& source) const {
    // Set before the fetch, so both steps share the 60 seconds: after a fetch of 20, the worker
    // has 40 left.
    const auto deadline = std::chrono::steady_clock::now() + kTimeLimit;
    // An OPML source is always the document itself, even if it begins like an address.
    const bool is_address = wanted != kOpml && IsAddress(source);
    base::log::Info("fetch:{}", is_address ? http::WithoutSecrets(source) : "a document in the workflow");
    const FeedDocument document = is_address ? Fetch(client_, source, stop_) : FeedDocument{.text = source};
    scripts::WorkerProcess process(kArgument, kMaxMemory);
    // The worker receives exactly two messages, the question first; a change of the order has to
    // be made on both sides.
    process.Send(json::Text(json::ToValue(Question{std::string(wanted), document.address, document.encoding})));
    process.Send(document.text);
    auto answer = json::To<Answer>(json::Parse(process.Receive("the reading of the feed", deadline, stop_)));
    if (!answer.error.empty()) base::ThrowInternal(std::move(answer.error));
    return std::move(answer.result);
}

std::vector<std::string> SplitSources(std::string_view text) {
    std::string trimmed(text);
    boost::trim(trimmed);
    // A feed's own text isn't a list.
    if (trimmed.starts_with('<') || trimmed.starts_with('{')) return {trimmed};
    // A comma or semicolon may be part of an address, unless another one begins behind it.
    static const RE2 kBetween(R"([\s,;]*\s[\s,;]*|[,;]+(https?://))");
    // The group puts back the start of the address that the second alternative has consumed; for
    // the first alternative it is empty. So "A, B" becomes two lines, while "A,B" is split only if
    // B begins with a web scheme.
    RE2::GlobalReplace(&trimmed, kBetween, "\n\\1");
    std::vector<std::string> pieces;
    boost::split(pieces, trimmed, boost::is_any_of("\n"));
    for (std::string& piece : pieces) boost::trim_if(piece, boost::is_any_of(" \t\r,;"));
    // Text made only of white space or separators ends as an empty list.
    std::erase(pieces, "");
    return pieces;
}

// Returns only when Begin doesn't accept the arguments. Otherwise the process serves one question
// and ends through _exit, which runs no exit handlers or static destructors.
void ServeAsFeedParser(std::span<const char* const> arguments) {
    if (!scripts::worker::Begin(arguments, kArgument)) return;
    // Counts processor time, not waiting, and is set before any of the document is received. The
    // kernel ends a process that exceeds it.
    const rlimit limit{.rlim_cur = kMaxCpuSeconds, .rlim_max = kMaxCpuSeconds};
    ::setrlimit(RLIMIT_CPU, &limit);
    Answer answer;
    try {
        const auto question = json::To<Question>(json::Parse(scripts::worker::Receive()));
        answer.result = Work(question, scripts::worker::Receive());
    } catch (const std::exception& error) {
        answer.error = error.what();
    }
    std::string text = json::Text(json::ToValue(answer));
    // A small feed can grow in JSON, as every entry repeats the feed's title and description. An
    // answer above 40 MiB is replaced by an error, so the server still gets a valid Answer.
    if (text.size() > kMaxAnswerBytes)
        text = json::Text(json::ToValue(Answer{.error = fmt::format("more than {} MiB", kMaxAnswerBytes >> 20)}));
    scripts::worker::Send(text);
    ::_exit(0);
}

}  // namespace triggers
