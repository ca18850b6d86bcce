#include "chat/platforms/feishu.h"

#include "chat/platforms/post.h"

namespace chat {

void Feishu::SendToGroup(const std::string& webhook, const std::string& title, const std::string& markdown,
                         std::stop_token stop) {
    const json::Object head{{"title", json::Object{{"tag", "plain_text"}, {"content", title}}}, {"template", "red"}};
    const json::Object text{{"tag", "markdown"}, {"content", markdown}};
    const json::Object body{{"msg_type", "interactive"},
                            {"card", json::Object{{"header", head}, {"elements", json::Array{text}}}}};
    Post(client_, webhook, body, {.code = "code", .reason = "msg"}, std::move(stop));
}

}  // namespace chat
