/*
 * Posts messages to DingTalk's group robots and signs the requests whose robot has a secret.
 * SendToGroup wraps Markdown into a message for PostToGroup, which puts the time and the signature
 * into the URL.
 */
#include "chat/platforms/dingtalk.h"

#include <fmt/format.h>

#include "base/crypto/crypto.h"
#include "base/text/values.h"

namespace chat {

std::string Dingtalk::Sign(std::int64_t timestamp, std::string_view secret) {
    // The secret is both the HMAC's key and the second line of what is signed. Percent-encoding is
    // needed because a "+" of Base64 would be read as a space in a query.
    return http::EncodePercent(base::Base64(base::HmacSha256(fmt::format("{}\n{}", timestamp, secret), secret)));
}

json::Object Dingtalk::PostToGroup(const std::string& webhook, const std::string& secret, const json::Object& message,
                                   std::stop_token stop) {
    std::string url(base::Trim(webhook));
    if (!secret.empty()) {
        const std::int64_t now = base::Now().time_since_epoch().count();
        url += fmt::format("{}timestamp={}&sign={}", url.find('?') == url.npos ? "?" : "&", now, Sign(now, secret));
    }
    return Post(client_, url, message, kOldDingtalkVerdict, std::move(stop));
}

void Dingtalk::SendToGroup(const std::string& webhook, const std::string& secret, const std::string& title,
                           const std::string& markdown, std::stop_token stop) {
    PostToGroup(webhook, secret,
                {{"msgtype", "markdown"}, {"markdown", json::Object{{"title", title}, {"text", markdown}}}},
                std::move(stop));
}

}  // namespace chat
