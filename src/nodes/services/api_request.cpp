/*
 * Sends one HTTP request described by the node's settings and turns the answer into a JSON object.
 * The constructor checks the settings and fixes the method and time limits in request_. Run then
 * adds the address, body, headers and stop token to the same request_, sends it, and hands the
 * response to Output. An answer of whatever status counts as a result, with the status under
 * "code"; only a base::Error from sending makes the node fail.
 */
#include <re2/re2.h>

#include <boost/algorithm/string/case_conv.hpp>
#include <boost/algorithm/string/replace.hpp>

#include <algorithm>
#include <charconv>
#include <map>

#include "base/crypto/crypto.h"
#include "base/text/encoding.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "engine/parameters/path.h"
#include "http/client/client.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// The pieces that aren't empty.
std::vector<std::string_view> Cut(std::string_view text, std::string_view separator) {
    // With the separator "&", "a&&b" gives "a" and "b": the second search finds the separator at
    // 0, so nothing is pushed. The pieces are views into the text, which must outlive them.
    std::vector<std::string_view> pieces;
    while (!text.empty()) {
        const auto end = std::min(text.find(separator), text.size());
        if (end > 0) pieces.push_back(text.substr(0, end));
        text.remove_prefix(std::min(end + separator.size(), text.size()));
    }
    return pieces;
}

// Calls a web service and gives its answer.
class ApiRequest final : public engine::BaseApp {
public:
    // The two objects are read while the members are initialized, so bad JSON in them is reported
    // before a wrong timeout, method or address.
    ApiRequest(const engine::NodeSetup& setup, http::Client& client)
        : BaseApp(setup),
          client_(client),
          headers_(ReadObject<std::map<std::string, std::string>>("headers", "invalid headers parameters")),
          query_(ReadObject<std::map<std::string, json::Value>>("query_parameters", "invalid query parameters")) {
        const double timeout = Settings().Number("timeout");
        // A timeout of 0.1 or less, so also 0 or a negative one, becomes 10 seconds, and 100000 is
        // cut to 86400. The refusal below is left for a fraction above 0.1 that is 0 as an
        // integer.
        const std::int64_t seconds = timeout > 0.1 ? std::min<std::int64_t>(Settings().Integer("timeout"), 86'400) : 10;
        if (seconds <= 0) Refuse("timeout should > 0", base::Because("no_time").At("timeout"));
        const std::string method = Settings().Text("method");
        request_.method = boost::to_upper_copy(method);
        // The comparison is made in upper case, so "get" passes as "GET", while the refusal quotes
        // the method as it was written.
        if (std::ranges::find(kMethods, request_.method) == std::end(kMethods))
            Refuse(method + " method is not allowed, only get/post/put/delete/head/patch is supported");
        if (Settings().Trimmed("url").empty()) Refuse("url should be set", base::Because("empty").At("url"));
        request_.timeLimit = request_.connectLimit = std::chrono::seconds(seconds);
    }

    engine::Outcome Run() override {
        request_.url = UrlWithQuery();
        request_.body = Settings().Text("body");
        AddHeaders();
        request_.stop = StopToken();
        try {
            // Output is built inside the try as well, so a base::Error from decoding the body is
            // reported like one from sending.
            return Done(Output(client_.Send(request_)));
        } catch (const base::Error& error) {
            // The code kInvalidParams marks a request that couldn't be made at all. The prefix
            // goes to the log only; the failure itself carries the plain words.
            const bool sent = error.Code() != base::codes::kInvalidParams;
            Error((sent ? "request error" : "new request error") + std::string(error.what()));
            base::Reason reason = base::ReasonOf(error);
            // The reason points to the setting to look at: "pairs" to the headers, "too_slow" to
            // the timeout, any other code to the address. With "no_answer" it stays as it came.
            if (reason.code != "no_answer")
                reason.setting = reason.code == "pairs" ? "headers" : reason.code == "too_slow" ? "timeout" : "url";
            return Fail(error.what(), std::move(reason));
        }
    }

private:
    static constexpr std::string_view kMethods[] = {"GET", "POST", "PUT", "DELETE", "HEAD", "PATCH"};

    // An empty setting gives an empty map. Broken JSON and JSON of another shape end in the same
    // refusal, which names the key.
    template <class T>
    T ReadObject(std::string_view key, const char* refusal) const {
        const std::string text = Settings().Text(key);
        if (text.empty()) return {};
        try {
            return json::To<T>(json::Parse(text));
        } catch (const base::Error&) {
            base::ThrowInvalid(refusal, base::Because("pairs").At(key));
        }
    }

    // The address's own parameters and the settings', sorted by name.
    std::string UrlWithQuery() const {
        // Without settings, "/p?b=2&a#top" becomes "/p?a=&b=2": the fragment is cut off, the pairs
        // are decoded and sorted, and "a" gets an empty value. Values of one name keep their
        // order, the address's own before those of the setting.
        std::string url = Settings().Trimmed("url");
        url.resize(std::min(url.find('#'), url.size()));
        const auto question = std::min(url.find('?'), url.size());
        std::map<std::string, std::vector<std::string>> sorted;
        // The pieces look into url, so it may be shortened only after this loop; the map holds
        // decoded copies. Without a "?", question is the size of url and the cap on question + 1
        // leaves an empty query.
        for (const std::string_view pair : Cut(std::string_view(url).substr(std::min(question + 1, url.size())), "&")) {
            const auto equals = std::min(pair.find('='), pair.size());
            // Only the first "=" divides, so "a=b=c" is the name "a" with the value "b=c".
            sorted[Unescape(pair.substr(0, equals))].push_back(
                Unescape(pair.substr(std::min(equals + 1, pair.size()))));
        }
        for (const auto& [name, value] : query_) {
            // A list becomes one parameter for each element, under the name with "[]" added; an
            // empty list adds none.
            if (!value.is_array()) sorted[name].push_back(engine::TextOf(value));
            else
                for (const json::Value& element : value.get_array())
                    sorted[name + "[]"].push_back(engine::TextOf(element));
        }
        url.resize(question);
        char separator = '?';
        for (const auto& [name, values] : sorted)
            for (const std::string& value : values) {
                url += separator + Escape(name) + "=" + Escape(value);
                separator = '&';
            }
        return url;
    }

    // A space goes out as "+": "a b" is first "a%20b", then "a+b".
    static std::string Escape(const std::string& text) {
        return boost::replace_all_copy(http::EncodePercent(text), "%20", "+");
    }

    // Text that can't be decoded, "100%" for example, is taken literally.
    static std::string Unescape(std::string_view text) {
        return http::DecodePercent(text, true).value_or(std::string(text));
    }

    // An empty "Host" from the setting is left out, while other headers are set even when empty.
    // The X-Source headers follow the setting's own, so the run has the last word on them.
    void AddHeaders() {
        if (const std::string cookies = Cookies(); !cookies.empty()) request_.headers.Add("Cookie", cookies);
        for (const auto& [name, value] : headers_)
            if (!value.empty() || !base::SameIgnoringCase(name, "Host")) request_.headers.Set(name, value);
        // Lets a called workflow know which run called it.
        request_.headers.Set("X-Source-Execution-Uid", Execution().Uid());
        request_.headers.Set("X-Source-Node-Id", App().instId);
        request_.headers.Set("X-Source-Node-Name", App().name);
        if (const std::int64_t depth = Execution().Record().agentDepth; depth > 0)
            request_.headers.Set("X-Source-Agent-Depth", std::to_string(depth));
    }

    // The pieces that have a name and a value.
    std::string Cookies() const {
        // For "a=1; b; c=3" this gives "a=1; c=3". Only "; " with its space divides, so "a=1;b=2"
        // stays one piece.
        const std::string text = Settings().Trimmed("cookie");
        std::string kept;
        for (const std::string_view piece : Cut(text, "; "))
            if (piece.find('=') != piece.npos) kept.append(kept.empty() ? "" : "; ").append(piece);
        return kept;
    }

    static json::Value Output(const http::Response& response) {
        std::map<std::string, std::vector<std::string>> headers;
        // Names that differ only in spelling meet under one canonical name, and each keeps a list,
        // even for a single value.
        for (const auto& [name, value] : response.headers.Fields()) headers[http::CanonicalName(name)].push_back(value);
        // This is the length the server declares, not the size of the body. from_chars leaves -1
        // in place when the header is missing, isn't a number or overflows.
        std::int64_t length = -1;
        const std::string_view declared = response.headers.Get("Content-Length");
        std::from_chars(declared.data(), declared.data() + declared.size(), length);
        json::Object output{{"code", response.status}, {"content_length", length}, {"header", json::ToValue(headers)}};
        if (IsFile(response)) {
            output.emplace("body", base::Base64(response.body));
            output.emplace("encoding", "base64");
        } else {
            output.emplace("body", Body(base::DecodeText(response.body, response.headers.Get("Content-Type"))));
        }
        return output;
    }

    // Whether the body would be damaged as a text: it isn't UTF-8, and nothing says that it is a text of another
    // encoding.
    static bool IsFile(const http::Response& response) {
        // Compiled once, at the first call. "application/vnd.api+json" matches, since the optional
        // group takes "vnd.api+" before "json"; "application/pdf" and an empty type don't, so such
        // a body is a file unless it is UTF-8.
        static const RE2 texts(
            R"((?i)\s*(?:text/.*|.*;\s*charset=.*|)"
            R"([^/;]*/(?:[^;]*[+.-])?(?:json|xml|javascript|ecmascript|yaml|sql|x-www-form-urlencoded)\s*(?:;.*)?))");
        return !base::IsUtf8(response.body) && !RE2::FullMatch(response.headers.Get("Content-Type"), texts);
    }

    // An object or a list is parsed; everything else stays a string, also "null".
    static json::Value Body(const std::string& text) {
        json::Value value = engine::StrToJsonObj(text);
        return value.is_null() ? json::Value(text) : value;
    }

    http::Client& client_;
    const std::map<std::string, std::string> headers_;
    const std::map<std::string, json::Value> query_;
    // Filled in two steps: method and time limits by the constructor, the rest by Run.
    http::Outgoing request_;
};

}  // namespace

void AddApiRequest(engine::Factory& factory, const Services& services) {
    factory.Add<ApiRequest>("api-request", services.client);
}

}  // namespace nodes
