/*
 * Sends texts and cards to Feishu's group robots. Both methods build a JSON body and hand it to
 * Post with kFeishuVerdict, so that a refusal comes back as an exception. SendText carries its
 * signature in the body, and SendToGroup sends none.
 */
#include "chat/platforms/feishu.h"

#include <fmt/format.h>

#include "base/crypto/crypto.h"
#include "base/time.h"

namespace chat {

json::Object Feishu::SendText(const std::string& webhook, const std::string& secret, const std::string& text,
                              bool for_all, std::stop_token stop) {
    // Seconds, where DingTalk's URL takes milliseconds. The signature and the body must share this
    // one value, since the receiver can only check the signature against the timestamp it gets.
    // Without a secret, 0 and an empty signature are sent.
    const std::int64_t now =
        secret.empty() ? 0 : std::chrono::duration_cast<std::chrono::seconds>(base::Now().time_since_epoch()).count();
    // The key is what other platforms sign, and nothing is signed with it.
    const std::string sign =
        secret.empty() ? "" : base::Base64(base::HmacSha256("", fmt::format("{}\n{}", now, secret)));
    const json::Object body{
        {"content", json::Object{{"text", for_all ? text + "\n<at user_id=\"all\">所有人</at>" : text}}},
        {"msg_type", "text"},
        {"timestamp", now},
        {"sign", sign}};
    return Post(client_, webhook, body, kFeishuVerdict, std::move(stop));
}

void Feishu::SendToGroup(const std::string& webhook, const std::string& title, const std::string& markdown,
                         std::stop_token stop) {
    const json::Object head{{"title", json::Object{{"tag", "plain_text"}, {"content", title}}}, {"template", "red"}};
    const json::Object text{{"tag", "markdown"}, {"content", markdown}};
    const json::Object body{{"msg_type", "interactive"},
                            {"card", json::Object{{"header", head}, {"elements", json::Array{text}}}}};
    Post(client_, webhook, body, kFeishuVerdict, std::move(stop));
}

}  // namespace chat
