#include "chat/feishu/feishu_bots.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>
#include <initializer_list>

#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "base/text/values.h"
#include "chat/bots/answer_queue.h"
#include "chat/bots/chat_files.h"
#include "chat/bots/chat_texts.h"
#include "chat/bots/long_texts.h"
#include "chat/feishu/feishu_events.h"
#include "chat/messages/message_flow.h"

namespace chat {
namespace {

constexpr std::string_view kMessage = "im.message.receive_v1";
constexpr std::string_view kMenuClick = "application.bot.menu_v6";

// What workflows and agents can deal with.
constexpr std::string_view kKinds[] = {"text", "image", "file", "media", "post"};

// The text at the end of this path; "" when there is none.
std::string TextAt(const json::Object& object, std::initializer_list<std::string_view> path) {
    const json::Object* at = &object;
    const json::Value* value = nullptr;
    for (const std::string_view key : path) {
        value = at ? at->if_contains(key) : nullptr;
        at = value ? value->if_object() : nullptr;
    }
    return value && value->is_string() ? std::string(value->get_string()) : "";
}

std::int64_t NumberIn(std::string_view text) {
    std::int64_t number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// The content of a message is JSON within its JSON. Nothing when it isn't, as in samples that people write.
std::optional<std::string> TextOf(const std::string& content) try {
    return TextAt(json::To<json::Object>(json::Parse(content)), {"text"});
} catch (const base::Error&) {
    return std::nullopt;
}

// The rich text of a message: rows of texts, pictures and others.
struct Post {
    std::vector<json::Array> content;
};
BOOST_DESCRIBE_STRUCT(Post, (), (content))

const accounts::FeishuApp& AppOf(const Bot& bot) { return bot.As<accounts::FeishuApp>(); }

}  // namespace

std::string FeishuBots::BotId(const accounts::TypedCredential& credential) const {
    const auto& app = std::get<accounts::FeishuApp>(credential);
    return BotIdOf(app.appId, app.appSecret);
}

void FeishuBots::Listen(const Bot& bot, MessageFlow& flow, const std::stop_token& stop) {
    ReceiveEvents(apps_, AppOf(bot), stop, [&](json::Object event) { Receive(bot, flow, std::move(event)); });
}

void FeishuBots::Receive(const Bot& bot, MessageFlow& flow, json::Object event) {
    const std::string type = TextAt(event, {"header", "event_type"});
    if (type != kMessage && type != kMenuClick) return;
    // With it, others could pretend to be Feishu.
    event["header"].get_object()["token"] = "";
    ChatMessage message;
    try {
        message = Read(bot, event);
    } catch (const base::Error& error) {
        base::log::Warning("[feishu] ignored: {}", error.what());
        return;
    }
    if (type == kMessage && TextAt(event, {"event", "message", "chat_type"}) != "p2p")
        return answers_.Answer(bot, "refuse a message of a group", [this, message] {
            apps_.Reply(AppOf(message.chat.bot), message.id, "Quenrift暂未支持该模式");
        });
    if (message.id.empty() || message.date <= 0)
        return base::log::Warning("[feishu] the message \"{}\" has no id or time, ignored", message.id);
    flow.Receive(*this, bot, message);
}

ChatMessage FeishuBots::Read(const Bot& bot, const json::Object& event) const {
    const bool is_click = TextAt(event, {"header", "event_type"}) == kMenuClick;
    ChatMessage message{.isMenuClick = is_click, .data = json::Text(event)};
    if (is_click) {
        const std::string key = TextAt(event, {"event", "event_key"});
        message.id = TextAt(event, {"header", "event_id"});
        message.sender = TextAt(event, {"event", "operator", "operator_id", "open_id"});
        message.chat = {bot, message.sender, message.sender};
        message.text = key.starts_with('/') ? key : "/" + key;
        message.date = NumberIn(TextAt(event, {"header", "create_time"}));
    } else {
        message.id = TextAt(event, {"event", "message", "message_id"});
        message.sender = TextAt(event, {"event", "sender", "sender_id", "open_id"});
        message.chat = {bot, TextAt(event, {"event", "message", "chat_id"}), message.sender};
        const std::string kind = TextAt(event, {"event", "message", "message_type"});
        if (kind == "text") message.text = TextOf(TextAt(event, {"event", "message", "content"})).value_or("");
        message.saysNothing = std::ranges::find(kKinds, kind) == std::end(kKinds);
        message.isSpoken = kind == "audio";
        message.date = NumberIn(TextAt(event, {"event", "message", "create_time"}));
    }
    if (message.sender.empty()) base::ThrowInvalid("this Feishu event has no sender");
    message.sentAt = base::Time(std::chrono::milliseconds(message.date));
    return message;
}

ai::BotAppResponseData FeishuBots::Describe(const Bot& bot, const json::Object& event, const std::string& command) {
    const ChatMessage message = Read(bot, event);
    const std::string kind = TextAt(event, {"event", "message", "message_type"});
    ai::BotAppResponseData output{
        .command = message.text, .message = {.type = "text"}, .from = {message.sender, "", "private"}};
    const std::string written = TextAt(event, {"event", "message", "content"});
    if (kind == "text") {
        if (!TextOf(written)) output.command = command;
    } else {
        const auto content = json::To<json::Object>(json::Parse(written));
        const auto notice = [&](std::string_view text, std::string_view type) {
            const std::string path = output.files.emplace_back(Download(bot, message.id, type, content));
            return texts_(text, {std::filesystem::path(path).filename().native(), path});
        };
        if (kind == "image") output.command = notice("notice_user_uploaded_image", "image");
        else if (kind == "file" || kind == "media") output.command = notice("notice_user_uploaded_file", "file");
        else if (kind == "post") output.command = DescribePost(bot, message.id, content, output.files);
        else base::ThrowInvalid(kind + " is not supported");
    }
    output.message.text = output.command;
    return output;
}

std::string FeishuBots::DescribePost(const Bot& bot, const std::string& message_id, const json::Object& content,
                                     std::vector<std::string>& paths) {
    std::string text;
    bool has_pictures = false;
    for (const json::Array& row : json::To<Post>(content).content) {
        if (!text.empty()) text += '\n';
        for (const json::Value& each : row) {
            const auto part = json::To<json::Object>(each);
            text += TextAt(part, {"text"});
            if (TextAt(part, {"tag"}) != "img") continue;
            has_pictures = true;
            try {
                paths.push_back(Download(bot, message_id, "image", part));
            } catch (const base::Error& error) {
                base::log::Error("[feishu] a picture of the message {} is left out: {}", message_id, error.what());
            }
        }
    }
    text = base::Trim(text);
    if (!has_pictures) return text;
    if (text.empty()) text = texts_("notice_please_describe_picture");
    return texts_("notice_user_uploaded_images", {fmt::format("{}。{}", fmt::join(paths, "、"), text)});
}

std::string FeishuBots::Download(const Bot& bot, const std::string& message_id, std::string_view type,
                                 const json::Object& content) {
    const std::string name = type == "image" ? base::UUID() + ".jpg" : TextAt(content, {"file_name"});
    const std::string resource = TextAt(content, {fmt::format("{}_key", type)});
    std::string path;
    apps_.FetchResource(AppOf(bot), message_id, resource, type, [&](http::Outgoing request) {
        path = files_.Download(bot.project, key, name, std::move(request));
    });
    return path;
}

void FeishuBots::Say(const Chat& chat, const std::string&, const std::string& markdown, const std::stop_token& stop) {
    for (const std::string& piece : Split(markdown)) apps_.SendMarkdown(AppOf(chat.bot), chat.replyTo, piece, stop);
}

void FeishuBots::SendFile(const Chat& chat, const base::NamedFile& file) {
    apps_.SendFile(AppOf(chat.bot), chat.replyTo, file);
}

}  // namespace chat
