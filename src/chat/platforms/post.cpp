/*
 * Sends requests to chat platforms and sorts what comes back into answers and kinds of failure.
 * Send marks an answer that broke off as Unconfirmed, and Judge turns a bad status or a platform's
 * own error code into a Refusal. Post makes one attempt and Ask up to three. The remaining
 * functions let callers decide from an exception whether to give up, to wait or to send again.
 */
#include "chat/platforms/post.h"

#include <fmt/format.h>

#include "base/backoff.h"
#include "base/log/log.h"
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
constexpr std::chrono::milliseconds kMaxPause = 30s;
// Of a node that sends something.
constexpr base::Backoff kBackoff(4s, 30s);
constexpr std::chrono::milliseconds kMaxPauses = 2min;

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

// Empty if the code is missing or the number 0. A detail is joined on, so an `errcode` of 88 with
// a `sub_code` of "90018" gives "88/90018", the form in which the lists of busy codes name it.
std::string CodeOf(const json::Object& answer, const Verdict& verdict) {
    const json::Value* const value = answer.if_contains(verdict.code);
    if (!value || *value == 0) return "";
    const std::string code = value->is_string() ? TextOf(answer, verdict.code) : json::Text(*value);
    const std::string detail = verdict.detail.empty() ? "" : TextOf(answer, verdict.detail);
    return detail.empty() ? code : code + "/" + detail;
}

std::chrono::seconds WantedPause(const http::Response& response, const json::Value& answer, const Verdict& verdict) {
    // Taking an error code makes find_pointer return null for a missing path instead of throwing.
    // A pause named in the answer goes before the one in the headers.
    boost::system::error_code missing;
    const json::Value* const after = verdict.pause.empty() ? nullptr : answer.find_pointer(verdict.pause, missing);
    return after && after->is_int64() ? std::chrono::seconds(after->get_int64()) : http::RetryAfter(response);
}

json::Object Judge(const http::Response& response, const Verdict& verdict) {
    const json::Value value = ReadAnswer(response.body);
    const json::Object* const answer = value.if_object();
    const std::string reason = answer ? TextOf(*answer, verdict.reason) : "";
    const std::string code = answer ? CodeOf(*answer, verdict) : "";
    // The status comes first, since a failure may bring a page that isn't JSON; its reason and
    // code are then empty.
    if (response.status >= 300)
        throw Refusal(response.status, reason, code, verdict.IsBusy(code), {}, WantedPause(response, value, verdict));
    if (!answer) throw Refusal(response.status, "the answer is not from this platform; check the address");
    // Platforms also refuse with a status below 300. CodeOf drops the number 0, but a "0" sent as
    // a string gets this far and means success.
    if (!code.empty() && code != "0") throw Refusal(response.status, reason, code, verdict.IsBusy(code), *answer);
    return *answer;
}

// Nobody knows whether a request has arrived whose connection has broken before any answer: a second message is better
// than none.
bool IsBroken(const base::Error& error) {
    // Has to come first: an Unconfirmed can carry "no_answer" as well, and would otherwise be sent
    // again at once.
    if (IsUnconfirmed(error)) return false;
    const std::string code = base::ReasonOf(error).code;
    return code == "no_connection" || code == "no_answer";
}

http::Response Send(http::Client& client, const http::Outgoing& message) try {
    http::Response response = client.Send(message);
    // Where the platform names no length, only the text tells that its end is missing.
    if (response.status < 300 && response.body.starts_with('{') && ReadAnswer(response.body).is_null())
        throw Unconfirmed(base::Error(base::codes::kInternal, "the platform's answer was cut off"));
    return response;
} catch (const http::HalfAnswer& error) {
    throw Unconfirmed(error);
}

}  // namespace

Unconfirmed::Unconfirmed(const base::Error& error)
    : Failure(error.Code(), error.what(), base::ReasonOf(error, base::Because("no_answer"))) {}

base::Time RepeatTimeAfter(const std::exception& error) {
    return IsUnconfirmed(error) ? base::Now() + Unconfirmed::kPause : base::Time();
}

// Swallows base::Error alone; other exceptions still reach the caller.
void SendAgain(const std::function<void()>& send) try { send(); } catch (const base::Error& error) {
    base::log::Warning("a message that goes out again counts as delivered: {}", error.what());
}

bool IsFinal(const base::Error& error) {
    const auto* const refusal = dynamic_cast<const Refusal*>(&error);
    if (!refusal) return error.Code() == base::codes::kInvalidParams;
    // A refusal without a platform's code, such as a proxy's bare 403, isn't final. Nor is one
    // with a code under another status, such as 401 or 500.
    return !refusal->IsBusy() && !refusal->PlatformCode().empty() &&
           (refusal->Status() < 300 || refusal->Status() == 400 || refusal->Status() == 403);
}

bool MayHaveArrived(const base::Error& error) {
    const std::string code = base::ReasonOf(error).code;
    return code == "too_slow" || code == "no_answer";
}

std::optional<std::chrono::milliseconds> PauseAfter(const base::Error& error, std::chrono::milliseconds age) {
    if (IsUnconfirmed(error)) return Unconfirmed::kPause;
    const auto* const refusal = dynamic_cast<const Refusal*>(&error);
    // A refusal is worth a wait only if the platform is busy, and another error only if the
    // connection broke.
    if (refusal ? !refusal->IsBusy() : !IsBroken(error)) return std::nullopt;
    const std::chrono::milliseconds wanted = refusal ? refusal->Pause() : 0s;
    const auto pause = std::max(kBackoff.ForAge(age), wanted);
    // The limit holds for the age and the next pause together: at 95 s, a wanted pause of 30 s
    // would end at 125 s, beyond the 120 s, so there is none.
    return age + pause <= kMaxPauses ? std::optional(pause) : std::nullopt;
}

// Repeats a request while the platform is busy or the connection breaks. With `is_message`, an
// answer that was cut off becomes Unconfirmed and is thrown at once, because a repeat could
// deliver the message twice.
json::Object Ask(http::Client& client, const http::Outgoing& request, const Verdict& verdict, bool is_message) {
    base::Backoff backoff(1s, kMaxPause);
    for (int attempt = 1;; ++attempt) {
        base::Backoff::Pause pause = backoff.Next();
        try {
            return Judge(is_message ? Send(client, request) : client.Send(request), verdict);
        } catch (const Refusal& refusal) {
            if (refusal.Pause() > 0s) pause = refusal.Pause();
            // A platform that asks for more than 30 s gets no second attempt here; the caller
            // receives the Refusal with its pause.
            if (!refusal.IsBusy() || attempt == kMaxAttempts || pause > kMaxPause) throw;
        } catch (const base::Error& error) {
            if (attempt == kMaxAttempts || !IsBroken(error)) throw;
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
    // There is no repeat here: callers can ask PauseAfter when to try again.
    return Judge(Send(client, request), verdict);
}

}  // namespace chat
