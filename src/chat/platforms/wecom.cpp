/*
 * Posts messages to a WeCom group's webhook, once each, by `Post`; `kWecomVerdict` tells it where
 * the answer holds the code and its meaning.
 */
#include "chat/platforms/wecom.h"

namespace chat {

json::Object Wecom::PostToGroup(const std::string& webhook, const json::Object& message, std::stop_token stop) {
    return Post(client_, webhook, message, kWecomVerdict, std::move(stop));
}

void Wecom::SendToGroup(const std::string& webhook, const std::string& markdown, std::stop_token stop) {
    PostToGroup(webhook, {{"msgtype", "markdown"}, {"markdown", json::Object{{"content", markdown}}}}, std::move(stop));
}

}  // namespace chat
