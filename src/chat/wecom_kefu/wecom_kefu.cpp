#include "chat/wecom_kefu/wecom_kefu.h"

#include "chat/bots/long_texts.h"
#include "chat/wecom_kefu/kefu_message.h"

namespace chat {
namespace {

constexpr std::size_t kMaxKefuText = 2048;

}  // namespace

std::string WecomKefu::BotId(const accounts::TypedCredential& credential) const {
    const auto& app = std::get<accounts::WeiXinWork>(credential);
    return app.corpId + "/" + app.agentId;
}

ChatMessage WecomKefu::Read(const Bot& bot, const json::Object& data) const {
    const auto message = json::To<KfMessage>(data);
    if (message.openKfid.empty()) base::ThrowInvalid("this message of the customer service names no account");
    Bot account = bot;
    account.id = message.openKfid;
    return {.id = message.msgid,
            .chat = {std::move(account), message.externalUserid, message.msgid},
            .sender = message.externalUserid,
            .text = message.text ? message.text->content : "",
            .isEvent = message.msgtype == "event",
            .sentAt = base::Time(std::chrono::seconds(message.sendTime)),
            .date = message.sendTime,
            .data = json::Text(data)};
}

json::Object WecomKefu::Send(const Chat& chat, std::string_view kind, const json::Object& content,
                             std::stop_token stop) {
    json::Object message{{"touser", chat.id}, {"open_kfid", chat.bot.id}};
    if (!chat.replyTo.empty()) message["msgid"] = chat.replyTo;
    message[kind] = content;
    message["msgtype"] = kind;
    return api_.Post(AppOf(chat.bot), "/cgi-bin/kf/send_msg", message, std::move(stop));
}

void WecomKefu::SendText(Chat chat, const std::string& text, const std::stop_token& stop) {
    for (const std::string& piece : Split(text, kMaxKefuText)) {
        WeixinApi::Require(Send(chat, "text", {{"content", piece}}, stop));
        chat.replyTo.clear();  // which may be named once
    }
}

void WecomKefu::Say(const Chat& chat, const std::string&, const std::string& markdown, const std::stop_token& stop) {
    SendText(chat, markdown, stop);
}

void WecomKefu::SendFile(const Chat& chat, const base::NamedFile& file) {
    const std::string id = api_.UploadTmpFile(AppOf(chat.bot), "file", file.name, file.content);
    WeixinApi::Require(Send(chat, "file", {{"media_id", id}}));
}

}  // namespace chat
