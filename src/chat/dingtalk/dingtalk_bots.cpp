/*
 * Receives what people write to a DingTalk robot over a WebSocket, and sends the answers back.
 * Listen reads frames and confirms them; a callback goes through Handle and Read into a
 * ChatMessage for the MessageFlow. That message carries its whole JSON in `data` and what an
 * answer needs in `replyTo`. Describe and RefusalOf work from the JSON, SayPiece and SendFile from
 * the reply, so nothing about a message is kept in the bot object between these steps. Fetching or
 * sending files needs the app's robot code, while answers in text can do without it for as long as
 * the message's own address is valid.
 */
#include "chat/dingtalk/dingtalk_bots.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <boost/algorithm/string/replace.hpp>

#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "base/text/utf8.h"
#include "base/text/values.h"
#include "chat/bots/chat_files.h"
#include "chat/bots/chat_texts.h"
#include "chat/dingtalk/robot_message.h"
#include "chat/messages/message_flow.h"
#include "chat/platforms/plain_text.h"
#include "http/client/websocket.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// What DingTalk sends over the connection. All but a farewell is answered, or it comes again.
struct Frame {
    std::string type;  // "SYSTEM", "EVENT" or "CALLBACK"
    json::Object headers;
    std::string data;

    // Missing headers and those that aren't strings read as empty, so that a comparison with a
    // topic just fails.
    std::string Header(std::string_view name) const {
        const json::Value* const value = headers.if_contains(name);
        return value && value->is_string() ? std::string(value->get_string()) : "";
    }
};
BOOST_DESCRIBE_STRUCT(Frame, (), (type, headers, data))

void Confirm(http::WebSocket& socket, const Frame& frame, const std::string& data) {
    // The messageId tells DingTalk which frame is answered. `data` is itself JSON as text, and for
    // a ping it is what came with it.
    socket.Send(json::Text(json::Object{
        {"code", 200},
        {"headers", json::Object{{"contentType", "application/json"}, {"messageId", frame.Header("messageId")}}},
        {"message", "OK"},
        {"data", data}}));
}

// Read, Describe and RefusalOf all parse through here, so each sees the same trimmed text and none
// works on JSON without a msgtype.
RobotMessage MessageOf(const json::Object& data) {
    auto message = json::To<RobotMessage>(data);
    if (message.msgtype.empty()) base::ThrowInvalid("this is no message of DingTalk");
    // In a group, a blank is left of the robot's name.
    message.text.content = base::Trim(message.text.content);
    return message;
}

// Serves both as the key of the text for the user and as the reason that RefusalOf gives.
constexpr std::string_view kNoRobotCode = "notice_dingtalk_robotcode_not_set";

// What is written beside the pictures of a text.
std::string TextOf(const json::Value& content) {
    // Items without a type are text, the others pictures. The pieces are joined with nothing
    // between them: "see ", a picture and "this" give "see this".
    std::string text;
    for (const RichTextItem& item : json::To<RichText>(content).richText)
        if (item.type.empty()) text += item.text;
    return std::string(base::Trim(text));
}

// What the list of chats shows of a message.
std::string TitleOf(const std::string& markdown) {
    constexpr std::size_t kMaxTitle = 40;
    const std::string text = ToPlainText(markdown);
    const std::string_view words = base::Trim(text);
    const std::string_view title = base::FirstCharacters(words.substr(0, words.find('\n')), kMaxTitle);
    // Must not be empty: SayPiece calls itself with this title when it has none, and would do so
    // without end.
    return title.empty() ? "..." : std::string(title);
}

// What agents can deal with. Somebody who only mentions the robot has written a text, too.
constexpr std::string_view kKinds[] = {"text", "richText", "picture", "file"};

// The key of a notice for kinds that can't be read, or empty for those in kKinds. "video", for
// example, gives "notice_kind_unread".
std::string_view UnreadOf(std::string_view kind) {
    if (kind == "audio") return "notice_voice_unheard";
    return std::ranges::find(kKinds, kind) == std::end(kKinds) ? "notice_kind_unread" : "";
}

// Where somebody has asked, there he gets what the robot sends.
DingtalkApps::Receiver ReceiverOf(const DingtalkReply& reply) {
    return reply.IsInGroup() ? DingtalkApps::Receiver{.group = reply.conversationId}
                             : DingtalkApps::Receiver{.person = reply.senderStaffId};
}

}  // namespace

std::string DingtalkBots::BotId(const Bot& bot) const {
    const auto app = bot.As<DingtalkApps::App>();
    // The robot code has no part in the id, so a bot stays the same when its code is added or
    // changed.
    return BotIdOf(app.clientId, app.clientSecret);
}

void DingtalkBots::Listen(const Bot& bot, MessageFlow& flow, const std::stop_token& stop) {
    // The address is good for one connection, so each call of Listen asks for a new one.
    http::WebSocket socket(client_.OpenStream(bot.As<DingtalkApps::App>(), stop), 10s, stop);
    while (true) {
        const auto received = socket.Read(1h);
        // A quiet hour is no reason to leave: the loop just reads on.
        if (!received) continue;
        // A frame that can't be parsed throws out of Listen and so ends this connection.
        const auto frame = json::To<Frame>(json::Parse(received->data));
        if (frame.type == "SYSTEM") {
            // The server is about to close the connection.
            if (frame.Header("topic") == "disconnect") return;
            if (frame.Header("topic") == "ping") Confirm(socket, frame, frame.data);
        } else if (frame.type == "EVENT") {
            // Events aren't used, but OpenStream subscribes to all of them, and without an answer
            // they would come again.
            Confirm(socket, frame, R"({"status":"SUCCESS","message":"success"})");
        } else if (frame.type == "CALLBACK") {
            // Confirmed only after Handle has returned. If it were done before, a message that the
            // flow failed to take would be lost.
            try {
                Handle(bot, flow, frame.data);
            } catch (const base::Error& error) {
                base::log::Error("[{}] a message to the bot {} has to come again: {}", key, bot.credentialId,
                                 error.what());
                // Skips the confirmation, which makes DingTalk deliver the message again.
                continue;
            }
            Confirm(socket, frame, R"({"response":{}})");
        }
    }
}

void DingtalkBots::Handle(const Bot& bot, MessageFlow& flow, const std::string& data) {
    ChatMessage message;
    try {
        message = Read(bot, json::To<json::Object>(json::Parse(data)));
    } catch (const base::Error& error) {
        base::log::Error("[{}] the bot {} can't read a message: {}", key, bot.credentialId, error.what());
        // Returns as if all were well, so that Listen confirms the message: it would be just as
        // unreadable the next time. Errors of `flow.Receive` do get through to Listen and cause a
        // repeat.
        return;
    }
    flow.Receive(*this, bot, message);
}

ChatMessage DingtalkBots::Read(const Bot& bot, const json::Object& data) const {
    const RobotMessage message = MessageOf(data);
    // `replyTo` holds just the fields of DingtalkReply, from which SayPiece and SendFile find
    // their way back. `data` keeps the whole message, since Describe needs the download codes in
    // it.
    return {
        .id = message.msgId,
        .chat = {bot, message.conversationId, json::Text(json::ToValue<DingtalkReply>(message)), message.IsInGroup()},
        .sender = message.Sender(),
        .senderName = message.senderNick,
        .text = message.text.content,
        .caption = message.msgtype == "richText" ? TextOf(message.content) : "",
        .mayHaveMore = message.msgtype == "picture",  // DingTalk doesn't tell which were sent together
        .unread = UnreadOf(message.msgtype),
        .sentAt = base::Time(std::chrono::milliseconds(message.createAt)),
        .date = message.createAt,
        .wantsAnswer = true,  // in a group, only those that mention the robot get here
        .data = json::Text(data)};
}

// The sender and the conversation stay as they were. With the type set to "text", Describe takes
// the new text and no longer looks at any pictures or files, and RefusalOf has no objection.
json::Object DingtalkBots::WithText(json::Object data, const std::string& text) const {
    data["msgtype"] = "text";
    data["text"] = json::Object{{"content", text}};
    return data;
}

ai::BotAppResponseData DingtalkBots::Describe(const Bot& bot, const json::Object& data, const std::string&) {
    const RobotMessage message = MessageOf(data);
    Files files;
    // DescribeContent downloads what the message holds and fills `files` on the way, so it has to
    // run before they are moved into the result.
    const std::string text = message.msgtype == "text" ? message.text.content : DescribeContent(bot, message, files);
    return {.command = text,
            .message = {.text = text, .type = "text"},
            .from = {message.Sender(), message.senderNick, "private"},
            .files = std::move(files)};
}

std::string DingtalkBots::DescribeContent(const Bot& bot, const RobotMessage& message, Files& files) {
    if (message.msgtype == "richText") return DescribeRichText(bot, message.content, files);
    // Other kinds give an empty text, and nothing is downloaded.
    if (message.msgtype != "picture" && message.msgtype != "file") return "";
    // A failed download of a single picture or file goes up to the caller, as nothing would be
    // left to describe. DescribeRichText goes on without the picture instead.
    const auto sent = json::To<SentFile>(message.content);
    if (message.msgtype == "file")
        return texts_("notice_user_uploaded_file", {sent.fileName, Save(bot, sent.downloadCode, sent.fileName, files)});
    return texts_("notice_user_uploaded_image", {"", Save(bot, sent.downloadCode, base::UUID() + ".jpg", files)});
}

std::string DingtalkBots::DescribeRichText(const Bot& bot, const json::Value& content, Files& files) {
    std::vector<std::string> pictures;
    for (const RichTextItem& item : json::To<RichText>(content).richText) {
        if (item.type.empty()) continue;
        try {
            pictures.push_back(Save(bot, item.downloadCode, base::UUID() + ".jpg", files));
        } catch (const base::Error& error) {
            base::log::Error("[{}] the bot {} can't fetch a picture: {}", key, bot.credentialId, error.what());
            // An empty entry keeps the places of the others: if the second of three fails, the
            // list reads "A、、C".
            pictures.emplace_back();
        }
    }
    std::string text = TextOf(content);
    if (text.empty()) text = texts_("notice_please_describe_picture");
    // Pictures A and B with the text "compare" give "A、B。compare" as the one parameter of the
    // notice.
    return texts_("notice_user_uploaded_images", {fmt::format("{}。{}", fmt::join(pictures, "、"), text)});
}

std::string DingtalkBots::Save(const Bot& bot, const std::string& download_code, const std::string& name,
                               Files& files) {
    const auto app = bot.As<DingtalkApps::App>();
    // FindFile needs the robot code. Checked here, its absence becomes a message that the user can
    // understand instead of a failed call.
    if (app.robotCode.empty()) throw UnfitMessage(kNoRobotCode, texts_(kNoRobotCode));
    // The download is added to `files` and returned as well, for the text that mentions it.
    return files.emplace_back(files_.Download(bot.project, key, name, {.url = client_.FindFile(app, download_code)}));
}

std::string_view DingtalkBots::RefusalOf(const ChatMessage& message) const {
    if (!message.chat.bot.As<DingtalkApps::App>().robotCode.empty()) return "";
    // Somebody who only mentions the robot has written a text, too.
    const bool is_text = MessageOf(json::To<json::Object>(json::Parse(message.data))).msgtype == "text";
    // Without a robot code plain text still works, since it needs no download. Rich text is turned
    // down even if it holds no picture.
    return is_text ? "" : kNoRobotCode;
}

void DingtalkBots::SayPiece(const Chat& chat, const std::string& title, const std::string& piece,
                            const std::stop_token& stop) {
    if (title.empty()) return SayPiece(chat, TitleOf(piece), piece, stop);
    const auto reply = json::To<DingtalkReply>(json::Parse(chat.replyTo));
    const auto app = chat.bot.As<DingtalkApps::App>();
    // The message's own address comes first, because it needs no robot code. Once its time, in
    // milliseconds, is over, the robot writes by itself, for which it needs its code and either a
    // group or the person's staff id.
    if (base::Now() < base::Time(std::chrono::milliseconds(reply.sessionWebhookExpiredTime)))
        client_.Answer(reply.sessionWebhook, title, piece, stop);
    else if (!app.robotCode.empty() && (reply.IsInGroup() || !reply.senderStaffId.empty()))
        client_.SendMarkdown(app, ReceiverOf(reply), title, piece, stop);
    else
        base::ThrowInvalid(
            "DingTalk takes no more answers to this message, and writing to the person needs a robot code");
}

void DingtalkBots::SendFile(const Chat& chat, const base::NamedFile& file) {
    const auto app = chat.bot.As<DingtalkApps::App>();
    // The message's own address is no way out here, even while it is valid: files go through the
    // robot.
    if (app.robotCode.empty()) base::ThrowInternal("DingTalk RobotCode is not configured, cannot send file to user");
    client_.SendFile(app, ReceiverOf(json::To<DingtalkReply>(json::Parse(chat.replyTo))), file);
}

void DingtalkBots::Help(const ChatMessage& message, const std::string& title, const std::string& text) {
    // This tip is written as plain text, of whose line breaks Markdown would make blanks.
    const bool is_tip = title == "===== help =====";
    // "a\nb" becomes "a\n\nb", two paragraphs in Markdown. Texts under other titles are passed on
    // unchanged.
    Say(message.chat, title, is_tip ? boost::replace_all_copy(text, "\n", "\n\n") : text, {});
}

}  // namespace chat
