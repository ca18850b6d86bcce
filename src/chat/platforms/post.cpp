#include "chat/platforms/post.h"

#include <fmt/format.h>

#include <algorithm>
#include <optional>

#include "base/reason.h"
#include "base/sleep.h"
#include "base/text/utf8.h"
#include "base/text/values.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

constexpr std::chrono::seconds kTimeout(10);
constexpr std::size_t kMaxAnswer = 1 << 20;
constexpr int kMaxAttempts = 3;
constexpr std::chrono::milliseconds kPause = 1s;
constexpr std::chrono::milliseconds kMaxPause = 30s;

// Null for a page of a proxy or of another site, which is no answer of a platform.
json::Value ReadAnswer(const std::string& body) {
    try {
        return json::Parse(body);
    } catch (const base::Error&) {
        return nullptr;
    }
}

std::string TextOf(const json::Object& answer, std::string_view key) {
    const json::Value* value = answer.if_contains(key);
    return value && value->is_string() ? base::ToUtf8(value->get_string()) : std::string();
}

json::Object Judge(const http::Response& response, const Verdict& verdict) {
    const json::Value value = ReadAnswer(response.body);
    const json::Object* answer = value.if_object();
    const std::string reason = answer ? TextOf(*answer, verdict.reason) : "";
    const json::Value* code = answer ? answer->if_contains(verdict.code) : nullptr;
    const std::string shown = code ? json::Text(*code) : "";
    if (response.status >= 300) throw Refusal(response.status, reason, shown);
    if (!answer) throw Refusal(response.status, "the answer is not from this platform; check the address");
    if (code && *code != 0 && *code != "" && *code != "0") throw Refusal(response.status, reason, shown);
    return *answer;
}

// How long the platform wants to be left alone; nothing when asking again is of no use.
std::optional<std::chrono::milliseconds> PauseAfter(const http::Response& response, int attempt) {
    if (response.status != 429 && response.status < 500) return std::nullopt;
    std::int64_t seconds = http::RetryAfter(response).count();
    // Telegram says it in the body.
    boost::system::error_code missing;
    const json::Value answer = ReadAnswer(response.body);
    if (const json::Value* after = answer.find_pointer("/parameters/retry_after", missing); after && after->is_int64())
        seconds = after->get_int64();
    return seconds > 0 ? std::chrono::seconds(seconds) : kPause * attempt;
}

// Nothing when the connection has broken and there is another attempt. Nobody knows whether the request has arrived: a
// second message is better than none.
std::optional<http::Response> Send(http::Client& client, const http::Outgoing& request, int attempt) try {
    return client.Send(request);
} catch (const base::Error& error) {
    if (attempt == kMaxAttempts || base::ReasonOf(error).code != "no_connection") throw;
    return std::nullopt;
}

}  // namespace

bool IsFinal(const base::Error& error) {
    const auto* const refusal = dynamic_cast<const Refusal*>(&error);
    if (!refusal) return error.Code() == base::codes::kInvalidParams;
    // WeCom's "system busy" and "too often", and "too often" of DingTalk's and Feishu's robots, come with status 200.
    constexpr std::string_view kLater[] = {"-1", "45009", "130101", "9499", "11232", "flowControlledStaffIdList"};
    if (std::ranges::find(kLater, refusal->PlatformCode()) != std::end(kLater)) return false;
    return !refusal->PlatformCode().empty() &&
           (refusal->Status() < 300 || refusal->Status() == 400 || refusal->Status() == 403);
}

json::Object Ask(http::Client& client, const http::Outgoing& request, const Verdict& verdict) {
    for (int attempt = 1;; ++attempt) {
        const std::optional<http::Response> response = Send(client, request, attempt);
        const auto pause = response ? PauseAfter(*response, attempt) : kPause * attempt;
        if (response && (!pause || attempt == kMaxAttempts || *pause > kMaxPause)) return Judge(*response, verdict);
        base::Sleep(*pause, request.stop);
    }
}

json::Object Post(http::Client& client, const std::string& url, const json::Object& body, const Verdict& verdict,
                  std::stop_token stop) {
    http::Outgoing request{.method = "POST",
                           .url = std::string(base::Trim(url)),
                           .body = json::Text(body),
                           .timeLimit = kTimeout,
                           .sizeLimit = kMaxAnswer,
                           .stop = std::move(stop)};
    request.headers.Add("Content-Type", "application/json");
    return Judge(client.Send(request), verdict);
}

}  // namespace chat
