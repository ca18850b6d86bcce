#include "chat/platforms/post.h"

#include <fmt/format.h>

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

std::string CodeOf(const json::Object& answer, const Verdict& verdict) {
    const json::Value* const value = answer.if_contains(verdict.code);
    if (!value || *value == 0) return "";
    const std::string code = value->is_string() ? TextOf(answer, verdict.code) : json::Text(*value);
    const std::string detail = verdict.detail.empty() ? "" : TextOf(answer, verdict.detail);
    return detail.empty() ? code : code + "/" + detail;
}

json::Object Judge(const http::Response& response, const Verdict& verdict) {
    const json::Value value = ReadAnswer(response.body);
    const json::Object* const answer = value.if_object();
    const std::string reason = answer ? TextOf(*answer, verdict.reason) : "";
    const std::string code = answer ? CodeOf(*answer, verdict) : "";
    if (response.status >= 300) throw Refusal(response.status, reason, code, verdict.IsBusy(code));
    if (!answer) throw Refusal(response.status, "the answer is not from this platform; check the address");
    if (!code.empty() && code != "0") throw Refusal(response.status, reason, code, verdict.IsBusy(code), *answer);
    return *answer;
}

// How long the platform wants to be left alone; 0 when it doesn't say.
std::chrono::seconds WantedPause(const http::Response& response, const Verdict& verdict) {
    boost::system::error_code missing;
    const json::Value answer = verdict.pause.empty() ? json::Value() : ReadAnswer(response.body);
    const json::Value* const after = answer.find_pointer(verdict.pause, missing);
    return after && after->is_int64() ? std::chrono::seconds(after->get_int64()) : http::RetryAfter(response);
}

}  // namespace

bool IsFinal(const base::Error& error) {
    const auto* const refusal = dynamic_cast<const Refusal*>(&error);
    if (!refusal) return error.Code() == base::codes::kInvalidParams;
    return !refusal->IsBusy() && !refusal->PlatformCode().empty() &&
           (refusal->Status() < 300 || refusal->Status() == 400 || refusal->Status() == 403);
}

json::Object Ask(http::Client& client, const http::Outgoing& request, const Verdict& verdict) {
    for (int attempt = 1;; ++attempt) {
        std::chrono::milliseconds pause = kPause * attempt;
        try {
            const http::Response response = client.Send(request);
            if (response.status >= 300)
                if (const auto wanted = WantedPause(response, verdict); wanted > 0s) pause = wanted;
            return Judge(response, verdict);
        } catch (const Refusal& refusal) {
            if (!refusal.IsBusy() || attempt == kMaxAttempts || pause > kMaxPause) throw;
        } catch (const base::Error& error) {
            // Nobody knows whether the request has arrived: a second message is better than none.
            if (attempt == kMaxAttempts || base::ReasonOf(error).code != "no_connection") throw;
        }
        base::Sleep(pause, request.stop);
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
