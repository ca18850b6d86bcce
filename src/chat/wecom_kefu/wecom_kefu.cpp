/*
 * Turns what WeCom delivers into chat messages and sends the answers, within the number that WeCom
 * takes for one message of the customer. The count is kept in the cache under the account and the
 * message answered, so separate calls of Send share it. Send counts an answer before the request
 * and takes it back when WeCom refuses it. SendText reads the count first, joins the pieces that
 * no longer fit, and hands the rest to Send one at a time. A failing cache is logged and doesn't
 * stop the sending.
 */
#include "chat/wecom_kefu/wecom_kefu.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <array>

#include "base/log/log.h"
#include "chat/bots/long_texts.h"
#include "chat/platforms/post.h"
#include "chat/wecom_kefu/kefu_message.h"
#include "state/cache.h"

namespace chat {
namespace {

constexpr std::size_t kMaxKefuText = 2048;
constexpr std::size_t kMaxMessageId = 32;  // WeCom gives longer ones, too, and refuses them
// So many messages WeCom takes for each one of the customer, and for so long.
constexpr std::int64_t kMaxAnswers = 5;
constexpr std::int64_t kAnswerSeconds = 48 * 3600;

std::string AnswersKey(const Chat& chat) { return "kefu_answers#" + chat.bot.id + "#" + chat.replyTo; }

}  // namespace

std::string WecomKefu::BotId(const Bot& bot) const {
    const auto app = bot.As<WeiXinWork>();
    return app.corpId + "/" + app.agentId;
}

// Puts the account's id in place of the bot's in a copy, so chat.bot.id names the account from
// here on: AnswersKey and Send rely on that. An event carries no words of the customer, so it
// wants no answer, but it may bring the code for a greeting.
ChatMessage WecomKefu::Read(const Bot& bot, const json::Object& data) const {
    const auto message = json::To<KfMessage>(data);
    if (message.openKfid.empty()) base::ThrowInvalid("this message of the customer service names no account");
    Bot account = bot;
    account.id = message.openKfid;
    return {.id = message.msgid,
            .chat = {.bot = std::move(account),
                     .id = message.externalUserid,
                     .replyTo = message.msgid,
                     .greeting = message.event ? message.event->welcomeCode : ""},
            .sender = message.externalUserid,
            .text = message.text ? message.text->content : "",
            .upload = message.image ? std::filesystem::path(message.image->mediaUrl).filename() : "",
            .saysNothing = message.msgtype == "event",
            .unread = UnreadIn(message.msgtype),
            .sentAt = base::Time(std::chrono::seconds(message.sendTime)),
            .date = message.sendTime,
            .wantsAnswer = message.msgtype != "event",
            .data = json::Text(data)};
}

json::Object WecomKefu::WithText(json::Object data, const std::string& text) const {
    data["msgtype"] = "text";
    data["text"] = json::Object{{"content", text}};
    return data;
}

// The code is compared as text, since that is how a refusal holds it. Errors of another type, such
// as a broken connection, give false.
bool WecomKefu::IsForColleague(const base::Error& error) {
    const auto* const refusal = dynamic_cast<const Refusal*>(&error);
    return refusal && refusal->PlatformCode() == std::to_string(kForColleague);
}

// How many answers the message has that this chat is about.
std::int64_t WecomKefu::AnswersTo(const Chat& chat) try {
    // A missing count and a cache that fails both read as 0, which is why SendText also looks at
    // the count in its Rest.
    return static_cast<std::int64_t>(cache_.GetCacheValueFloat64(AnswersKey(chat)).value_or(0));
} catch (const base::Error& error) {
    base::log::Debug("can't tell how many answers {} has: {}", chat.replyTo, error.what());
    return 0;
}

// Counts one more, before it is sent: another one may go out at the same time. Without the cache, each is the first.
std::int64_t WecomKefu::BeginAnswer(const Chat& chat) try {
    return cache_.CountTogether(std::array{state::Cache::Counter{AnswersKey(chat), kAnswerSeconds}}).front();
} catch (const base::Error& error) {
    base::log::Debug("can't count the answers to {}: {}", chat.replyTo, error.what());
    return 1;
}

// Overwrites the count instead of adding to it, and lets it last another 48 hours.
void WecomKefu::NoteAnswers(const Chat& chat, std::int64_t count) try {
    cache_.SetCacheValue(AnswersKey(chat), std::to_string(count), kAnswerSeconds);
} catch (const base::Error& error) {
    base::log::Debug("can't count the answers to {}: {}", chat.replyTo, error.what());
}

// Nothing when the time for a greeting is over.
std::optional<json::Object> WecomKefu::Greet(const Chat& chat, const json::Object& text,
                                             const std::stop_token& stop) try {
    return api_.Call(AppOf(chat.bot), "/cgi-bin/kf/send_msg_on_event",
                     {{"code", chat.greeting}, {"msgtype", "text"}, {"text", text}}, stop);
} catch (const Refusal& refusal) {
    // A busy refusal goes on to the caller, and Send takes the count back. After another refusal
    // Send tries an ordinary message instead.
    if (refusal.IsBusy()) throw;
    base::log::Info("[{}] {} can't be greeted any more: {}", key, chat.id, refusal.what());
    return std::nullopt;
}

json::Object WecomKefu::Send(const Chat& chat, std::string_view kind, const json::Object& content,
                             const std::stop_token& stop) {
    const std::int64_t number = BeginAnswer(chat);
    const bool is_first = number == 1;
    try {
        // The greeting's code serves for the first answer alone, and only for text. When Greet
        // returns nothing, the same content goes out below under the same number.
        if (is_first && kind == "text" && !chat.greeting.empty())
            if (auto answer = Greet(chat, content, stop)) return *std::move(answer);
        json::Object message{{"touser", chat.id}, {"open_kfid", chat.bot.id}};
        // It may be named once.
        if (is_first && !chat.replyTo.empty() && chat.replyTo.size() <= kMaxMessageId) message["msgid"] = chat.replyTo;
        message[kind] = content;
        message["msgtype"] = kind;
        return api_.Call(AppOf(chat.bot), "/cgi-bin/kf/send_msg", message, stop);
    } catch (const Refusal&) {
        // Only a refusal proves that nothing has arrived. After other errors the message may have
        // reached the customer, so it stays counted.
        NoteAnswers(chat, number - 1);  // WeCom hasn't taken it
        throw;
    }
}

std::vector<std::string> WecomKefu::PiecesOf(const std::string& markdown) const {
    return Split(markdown, kMaxKefuText);
}

void WecomKefu::SendText(const Chat& chat, Rest rest, const std::stop_token& stop,
                         const std::function<void(const Rest&)>& keep) {
    // A restart may have emptied the cache.
    const std::int64_t known = AnswersTo(chat);
    // BeginAnswer counts on from the cache, so the higher number has to be there before the first
    // Send.
    if (rest.answers > known) NoteAnswers(chat, rest.answers);
    rest.answers = std::max(rest.answers, known);
    const std::int64_t max = chat.greeting.empty() ? kMaxAnswers : 1;
    // With 3 answers given, 5 - 3 = 2 pieces may go. Of four pieces, the second to the fourth are
    // then joined into one, cut to kMaxKefuText. At least one piece is tried even when the number
    // is used up; the maximum is taken before the cast, as a negative difference would become a
    // huge size.
    const auto left = static_cast<std::size_t>(std::max<std::int64_t>(max - rest.answers, 1));
    std::vector<std::string>& pieces = rest.pieces;
    if (pieces.size() > left) {
        const auto last = pieces.begin() + static_cast<std::ptrdiff_t>(left) - 1;
        *last = Truncated(fmt::format("{}", fmt::join(last, pieces.end(), "\n")), kMaxKefuText, " …");
        pieces.resize(left);
    }
    const bool is_long = pieces.size() > 1;
    for (; !pieces.empty(); pieces.erase(pieces.begin())) {
        // Counted before `keep`, so what is kept already includes the piece about to go. That
        // piece is erased only after it has been sent, so it is still the first one when Send
        // throws.
        ++rest.answers;
        if (is_long && keep) keep(rest);
        const auto send = [&] { Send(chat, "text", {{"content", pieces.front()}}, stop); };
        // The flag is cleared at its first use: the pieces after that one are sent the plain way.
        if (std::exchange(rest.isRepeated, false)) SendAgain(send);
        else send();
    }
}

void WecomKefu::SayPiece(const Chat& chat, const std::string&, const std::string& piece, const std::stop_token& stop) {
    SendText(chat, {.pieces = {piece}}, stop);
}

void WecomKefu::SendFile(const Chat& chat, const base::NamedFile& file) {
    // The upload runs before Send begins, so a file that can't be uploaded uses up no answer.
    Send(chat, "file", {{"media_id", api_.UploadTmpFile(AppOf(chat.bot), "file", file.name, file.content)}});
}

}  // namespace chat
