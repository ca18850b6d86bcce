#include "chat/platforms/post.h"

#include <fmt/format.h>

#include "base/utf8.h"
#include "base/values.h"

namespace chat {
namespace {

constexpr std::chrono::seconds kTimeout(10);
constexpr std::size_t kMaxAnswer = 1 << 20;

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

}  // namespace

json::Object Post(http::Client& client, const std::string& url, const json::Object& body, const Verdict& verdict,
                  std::stop_token stop) {
    http::Outgoing request{.method = "POST",
                           .url = std::string(base::Trim(url)),
                           .body = json::Text(body),
                           .timeLimit = kTimeout,
                           .sizeLimit = kMaxAnswer,
                           .stop = std::move(stop)};
    request.headers.Add("Content-Type", "application/json");
    const http::Response response = client.Send(request);

    const json::Value value = ReadAnswer(response.body);
    const json::Object* answer = value.if_object();
    const std::string reason = answer ? TextOf(*answer, verdict.reason) : "";
    if (response.status >= 300) throw Refusal(response.status, reason);
    if (!answer) throw Refusal(response.status, "the answer is not from this platform; check the address");
    const json::Value* code = answer->if_contains(verdict.code);
    if (code && *code != 0) throw Refusal(response.status, fmt::format("{} {}", json::Text(*code), reason));
    return *answer;
}

}  // namespace chat
