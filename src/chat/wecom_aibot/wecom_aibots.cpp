/*
 * Connects the bots to the chat logic in both directions. Listen turns frames into messages and
 * queues them for the flow, away from the thread that reads the connection. Answers go through
 * Send, which repeats what the platform was too busy for; Respond answers under the request id of
 * a message, and Request starts an exchange of its own. SayPiece tries the first and falls back on
 * the second, while a file needs several requests in a row. Read and Describe work on the reduced
 * JSON that BuildWecomTriggerData makes, not on the frame.
 */
#include "chat/wecom_aibot/wecom_aibots.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>

#include "base/backoff.h"
#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "base/sleep.h"
#include "base/text/values.h"
#include "chat/bots/answer_queue.h"
#include "chat/bots/chat_texts.h"
#include "chat/bots/long_texts.h"
#include "chat/commands/bot_commands.h"
#include "chat/messages/message_flow.h"
#include "chat/platforms/wecom.h"
#include "chat/wecom_aibot/aibot_talk.h"
#include "chat/wecom_aibot/mention.h"
#include "chat/wecom_aibot/received_messages.h"
#include "runs/runs.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// A new process may take over the connections meanwhile.
constexpr std::chrono::milliseconds kPatience = 60s;
constexpr int kMaxAttempts = 3;
constexpr base::Backoff kBackoff(1s, 30s);

constexpr std::string_view kRespond = "aibot_respond_msg";
constexpr std::string_view kWelcome = "aibot_respond_welcome_msg";
constexpr std::string_view kSend = "aibot_send_msg";

constexpr std::size_t kMaxAiBotText = 20480;  // bytes of one message
constexpr std::size_t kMaxFile = 20 << 20;
constexpr std::size_t kChunk = 512 << 10;

// What people see or hear in the chat. Everything else arrives as a file.
struct MediaKind {
    std::string_view extension;
    std::string_view name;
    std::size_t maxSize;
};
constexpr MediaKind kMediaKinds[] = {{".jpg", "image", 10 << 20},
                                     {".jpeg", "image", 10 << 20},
                                     {".png", "image", 10 << 20},
                                     {".mp4", "video", 10 << 20},
                                     {".amr", "voice", 2 << 20}};

// The members of a message that workflows get, and the members of those that are objects.
struct Part {
    std::string_view key;
    std::vector<std::string_view> members = {};
};
// An entry without members is a string, one with members an object; what isn't listed doesn't
// reach workflows, apart from mixed and req_id.
const Part kParts[] = {{"msgid"},
                       {"aibotid"},
                       {"chatid"},
                       {"chattype"},
                       {"msgtype"},
                       {"from", {"userid"}},
                       {"text", {"content"}},
                       {"image", {"url", "aeskey"}},
                       {"voice", {"content", "url", "aeskey"}},
                       {"file", {"url", "aeskey"}},
                       {"video", {"url", "aeskey"}}};

const json::Object* ObjectIn(const json::Object& object, std::string_view key) {
    const json::Value* const value = object.if_contains(key);
    return value ? value->if_object() : nullptr;
}
// Takes null, so that it can be put around ObjectIn; a missing member and one that isn't a string
// both give "".
std::string TextIn(const json::Object* object, std::string_view key) {
    const json::Value* const value = object ? object->if_contains(key) : nullptr;
    return value && value->is_string() ? std::string(value->get_string()) : "";
}

// The answer goes out under the message's request id.
json::Object BuildWecomTriggerData(const WsFrame& frame) {
    json::Object data;
    for (const Part& part : kParts) {
        if (part.members.empty()) {
            // Strings are set even when the frame lacks them, as ""; an object is set just when
            // the frame has it.
            data[part.key] = TextIn(&frame.body, part.key);
        } else if (const json::Object* const object = ObjectIn(frame.body, part.key)) {
            json::Object& kept = data[part.key].emplace_object();
            for (const std::string_view member : part.members) kept[member] = TextIn(object, member);
        }
    }
    // Copied whole, because its items nest deeper than kParts can describe.
    if (const json::Object* const mixed = ObjectIn(frame.body, "mixed")) data["mixed"] = *mixed;
    data["req_id"] = frame.headers.reqId;
    return data;
}

// An .amr of 1 MB is a voice message, one of 3 MB a file, as is whatever has an extension that
// isn't in the table. The comparison is in lower case, so .PNG counts as .png.
std::string_view MediaType(const std::filesystem::path& file, std::size_t size) {
    const std::string extension = base::Lower(file.extension().native());
    const auto* const kind = std::ranges::find(kMediaKinds, extension, &MediaKind::extension);
    return kind == std::end(kMediaKinds) || size > kind->maxSize ? "file" : kind->name;
}

// The texts of a message that has pictures between them.
std::string MixedText(const json::Object& data) {
    const json::Object* const mixed = ObjectIn(data, "mixed");
    const json::Value* const items = mixed ? mixed->if_contains("msg_item") : nullptr;
    // Items without a text object are skipped: text, picture, text gives two lines.
    std::vector<std::string> texts;
    if (items && items->is_array())
        for (const json::Value& item : items->get_array())
            if (const json::Object* const text = item.is_object() ? ObjectIn(item.get_object(), "text") : nullptr)
                texts.push_back(TextIn(text, "content"));
    return fmt::format("{}", fmt::join(texts, "\n"));
}

// What the bot can't take of such a message: the key of a text that says so.
std::string_view UnreadOf(std::string_view kind, const std::string& text) {
    // A voice message that comes with its words can be read like a text.
    if (kind == "voice" && !text.empty()) return "";
    return UnreadIn(kind == "mixed" ? "image" : kind);
}

Refusal RefusalIn(const WsFrame& answer) { return WecomRefusal(answer.errcode, answer.errmsg); }

json::Object Markdown(std::string_view text) {
    return {{"msgtype", "markdown"}, {"markdown", json::Object{{"content", text}}}};
}

}  // namespace

std::string WecomAiBots::BotId(const Bot& bot) const {
    const auto account = bot.As<WecomAiBot::Account>();
    return BotIdOf(account.id, account.secret);
}

void WecomAiBots::Listen(const Bot& bot, MessageFlow& flow, const std::stop_token& stop) {
    const auto receive = [&](const ChatMessage& message) {
        // An exception that leaves this function makes ReceivedMessages try the message again.
        // ServerEnds is caught, so the message counts as done and the chat gets a notice instead.
        try {
            flow.Receive(*this, bot, message);
        } catch (const runs::ServerEnds&) {
            // WeCom won't deliver it again.
            answers_.Answer(bot, "refuse a message", [this, chat = message.chat, text = texts_("notice_run_failed")] {
                // The empty stop token never requests a stop, so a request on the token of Listen
                // doesn't reach this call.
                Say(chat, "===== notice =====", text, {});
            });
        }
    };
    // The locals go in reverse order: way first, so that the connection is no longer offered to
    // senders, and later messages, which waits for its queue while flow and bot are still there.
    ReceivedMessages messages(receive, stop);
    const auto connection = std::make_shared<WecomAiBot>(url_, bot.As<WecomAiBot::Account>(), stop);
    std::shared_ptr<void> way;
    connection->Listen({.onAuthenticated = [&] { way = connections_.Add(bot.id, connection); },
                        .onMessage =
                            [&](const WsFrame& frame) {
                                const std::string event = TextIn(ObjectIn(frame.body, "event"), "eventtype");
                                if (event == "enter_chat") return Welcome(bot, frame.headers.reqId);
                                if (event == "disconnected_event")
                                    base::ThrowInternal("somebody else has connected as this bot");
                                if (frame.cmd != "aibot_msg_callback") return;
                                try {
                                    messages.Add(Read(bot, BuildWecomTriggerData(frame)));
                                } catch (const base::Error& error) {
                                    // A message without a sender is dropped here and the
                                    // connection goes on; other errors, such as a full queue, end
                                    // it.
                                    if (error.Code() != base::codes::kInvalidParams) throw;
                                    base::log::Warning("[wecom-aibot {}] a message is ignored: {}", bot.credentialId,
                                                       error.what());
                                }
                            }});
}

// Somebody has opened the chat for the first time today. WeCom waits 5 s for this answer.
void WecomAiBots::Welcome(const Bot& bot, const std::string& req_id) {
    const BotHelp help = bot.Help();
    const std::string text =
        help.enableBuiltinCmd && !help.helpCmdTip.empty() ? help.helpCmdTip : "你好！有什么可以帮您的？";
    // Queued, because this is the listening thread: waiting here for the acknowledgement would
    // keep it from being read. With a patience of 0 s the welcome is tried once.
    answers_.Answer(bot, "welcome somebody", [this, chat = Chat{bot, "", req_id}, text] {
        Respond(chat, kWelcome, {{"msgtype", "text"}, {"text", json::Object{{"content", text}}}}, 0s, {});
    });
}

std::string WecomAiBots::TextOf(const Bot& bot, const json::Object& data) const {
    const std::string kind = TextIn(&data, "msgtype");
    const std::string text = kind == "mixed"                     ? MixedText(data)
                             : kind == "text" || kind == "voice" ? TextIn(ObjectIn(data, kind), "content")
                                                                 : "";
    // In a private chat an @ is part of what is said and stays.
    if (TextIn(&data, "chatid").empty() || text.find('@') == text.npos) return text;
    // Looking up the commands is spared when there is no slash, as WithoutMention compares them
    // just at slashes.
    const bool may_command = text.find('/') != text.npos;
    std::string said = WithoutMention(text, may_command ? commands_.OfBot(key, bot.id) : std::vector<ChatBot>());
    // Who only calls the bot wants something of it, too.
    return said.empty() && kind == "text" ? text : said;
}

ChatMessage WecomAiBots::Read(const Bot& bot, const json::Object& data) const {
    const std::string sender = TextIn(ObjectIn(data, "from"), "userid");
    if (sender.empty()) base::ThrowInvalid("cannot extract userid from trigger data");
    const std::string req_id = TextIn(&data, "req_id");
    const std::string id = TextIn(&data, "msgid");
    // Only groups have an id of their own.
    const std::string group = TextIn(&data, "chatid");
    const std::string text = TextOf(bot, data);
    // In a private chat the sender's id is the chat's, too; the request id goes along, since
    // answers are sent under it.
    return {.id = id.empty() ? req_id : id,
            .chat = {bot, group.empty() ? sender : group, req_id, !group.empty()},
            .sender = sender,
            .senderName = sender,
            .text = text,
            .unread = UnreadOf(TextIn(&data, "msgtype"), text),
            .date = std::chrono::duration_cast<std::chrono::seconds>(base::Now().time_since_epoch()).count(),
            .wantsAnswer = true,  // in a group, only those that mention the bot get here
            .data = json::Text(data)};
}

json::Object WecomAiBots::WithText(json::Object data, const std::string& text) const {
    // Both change together: TextOf picks the member to read by msgtype, so a voice message would
    // otherwise keep its old words.
    data["msgtype"] = "text";
    data["text"] = json::Object{{"content", text}};
    return data;
}

ai::BotAppResponseData WecomAiBots::Describe(const Bot& bot, const json::Object& data, const std::string&) {
    const ChatMessage message = Read(bot, data);
    const std::string kind = TextIn(&data, "msgtype");
    ai::BotAppResponseData output{.message = {.type = "text"},
                                  .from = {message.sender, message.sender, TextIn(&data, "chattype")}};
    // Words win over the kind: a voice message with words gives these, one without gives "[voice
    // message]", and a file gives a notice.
    if (kind == "text" || !message.text.empty()) output.command = message.text;
    else if (kind == "file" || kind == "image") output.command = texts_("notice_user_uploaded_" + kind, {kind, ""});
    else output.command = fmt::format("[{} message]", kind);
    output.message.text = output.command;
    return output;
}

WsFrame WecomAiBots::Send(const Bot& bot, const WsFrame& frame, std::chrono::milliseconds patience,
                          const std::stop_token& stop) {
    base::Backoff backoff = kBackoff;
    for (int attempt = 1;; ++attempt) {
        WsFrame answer = connections_.Send(bot.id, frame, patience, stop);
        // Without patience the first answer is returned, even a busy one, so drafts don't pause in
        // this loop. After the third attempt a busy refusal is returned like other answers, and
        // the caller has to check it.
        if (patience == 0s || attempt == kMaxAttempts || !RefusalIn(answer).IsBusy()) return answer;
        base::Sleep(backoff.Next(), stop);
    }
}

bool WecomAiBots::Respond(const Chat& chat, std::string_view command, json::Object body,
                          std::chrono::milliseconds patience, const std::stop_token& stop) {
    // false tells the caller to find another way, which a chat without a request id needs from the
    // start.
    if (chat.replyTo.empty()) return false;
    const WsFrame answer = Send(
        chat.bot, {.cmd = std::string(command), .headers = {chat.replyTo}, .body = std::move(body)}, patience, stop);
    // 0 is also the code of the empty frame that stands for a missing acknowledgement, so such an
    // answer isn't sent a second time by another way.
    if (answer.errcode == 0) return true;
    // With patience, a platform still busy after all attempts makes this throw, because false
    // would let SayPiece send the same text by another way. Without patience the result is false,
    // which ends the updates of a draft in AiBotTalk.
    if (patience > 0s && RefusalIn(answer).IsBusy()) throw RefusalIn(answer);
    base::log::Info("[wecom-aibot {}] no more answers to {}: errcode={}, errmsg={}", chat.bot.credentialId,
                    chat.replyTo, answer.errcode, answer.errmsg);
    return false;
}

json::Object WecomAiBots::Request(const Bot& bot, std::string_view command, json::Object body,
                                  const std::stop_token& stop) {
    // A new id for each request gives it a queue of its own, so it doesn't wait behind other
    // replies.
    WsFrame answer =
        Send(bot, {.cmd = std::string(command), .headers = {GenerateReqID(command)}, .body = std::move(body)},
             kPatience, stop);
    if (answer.errcode != 0) throw RefusalIn(answer);
    return std::move(answer.body);
}

std::vector<std::string> WecomAiBots::PiecesOf(const std::string& markdown) const {
    return Split(markdown, kMaxAiBotText);
}

void WecomAiBots::SayPiece(const Chat& chat, const std::string&, const std::string& piece,
                           const std::stop_token& stop) {
    json::Object message = Markdown(piece);
    // message is copied here, since the fallback needs it again with the chat's id.
    if (Respond(chat, kRespond, message, kPatience, stop)) return;
    message["chatid"] = chat.id;
    Request(chat.bot, kSend, std::move(message), stop);
}

bool WecomAiBots::ReplyStream(const Chat& chat, const std::string& stream_id, const std::string& markdown, bool is_last,
                              const std::stop_token& stop) {
    // AiBotTalk passes the text from its beginning, not what was added: "Hel", then "Hello" under
    // the same stream id. Updates don't wait for a lost connection, as a later one makes up for
    // them; the last one waits up to 60 s.
    return Respond(chat, kRespond,
                   {{"msgtype", "stream"},
                    {"stream", json::Object{{"id", stream_id}, {"finish", is_last}, {"content", markdown}}}},
                   is_last ? kPatience : 0s, stop);
}

void WecomAiBots::SendFile(const Chat& chat, const base::NamedFile& file) {
    if (file.content.size > kMaxFile)
        base::ThrowInternal(fmt::format("file size {} bytes exceeds 20MB limit", file.content.size));
    const std::string content = file.content.Read();
    const std::size_t size = content.size();
    // Rounded up: 1,300,000 bytes make 3 chunks, the last of 251,424 bytes. An empty file still
    // has one, empty chunk.
    const std::size_t chunks = std::max<std::size_t>((size + kChunk - 1) / kChunk, 1);
    const std::string_view type = MediaType(file.name, size);
    const json::Object begun = Request(chat.bot, "aibot_upload_media_init",
                                       {{"type", type},
                                        {"filename", file.name},
                                        {"total_size", size},
                                        {"total_chunks", chunks},
                                        {"md5", base::MD5(content)}});
    const std::string upload = TextIn(&begun, "upload_id");
    // Also reached when the acknowledgement didn't come in time, as the body is empty then.
    if (upload.empty()) base::ThrowInternal("upload media init returned empty upload_id");
    for (std::size_t at = 0; at < chunks; ++at)
        Request(chat.bot, "aibot_upload_media_chunk",
                {{"upload_id", upload},
                 {"chunk_index", at},
                 {"base64_data", base::Base64(std::string_view(content).substr(at * kChunk, kChunk))}});
    const json::Object finished = Request(chat.bot, "aibot_upload_media_finish", {{"upload_id", upload}});
    const std::string media = TextIn(&finished, "media_id");
    if (media.empty()) base::ThrowInternal("upload media finish returned empty media_id");
    // type serves twice: as msgtype and as the name of the member that holds the media id, so an
    // image has its id under "image".
    Request(chat.bot, kSend, {{"chatid", chat.id}, {"msgtype", type}, {type, json::Object{{"media_id", media}}}});
}

std::unique_ptr<agents::BotChat> WecomAiBots::Talk(const ChatMessage& message, const std::stop_token& stop) {
    return std::make_unique<AiBotTalk>(*this, message.chat, message.sender, texts_, stop);
}

}  // namespace chat
