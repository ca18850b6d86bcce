#include "chat/platforms/wecom.h"

#include "chat/platforms/post.h"

namespace chat {

void Wecom::SendToGroup(const std::string& webhook, const std::string& markdown, std::stop_token stop) {
    const json::Object body{{"msgtype", "markdown"}, {"markdown", json::Object{{"content", markdown}}}};
    Post(client_, webhook, body, {.code = "errcode", .reason = "errmsg"}, std::move(stop));
}

}  // namespace chat
