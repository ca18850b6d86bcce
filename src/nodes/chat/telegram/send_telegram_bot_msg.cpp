#include <re2/re2.h>

#include <algorithm>

#include "accounts/accounts.h"
#include "base/text/values.h"
#include "chat/bots/bots.h"
#include "chat/bots/long_texts.h"
#include "chat/bundle.h"
#include "chat/messages/awaited_replies.h"
#include "chat/messages/run_chats.h"
#include "chat/platforms/post.h"
#include "chat/platforms/telegram_markdown.h"
#include "chat/telegram/inline_buttons.h"
#include "nodes/chat/telegram/telegram_node.h"
#include "nodes/nodes.h"
#include "nodes/waiting_time.h"

namespace nodes {
namespace {

using Origin = chat::RunChats::Origin;

constexpr std::chrono::seconds kLookAgain{30};

constexpr std::string_view kPlain = "InlineKeyboard";  // the mode of texts without formatting
constexpr std::string_view kParseModes[] = {"Markdown", "Html", kPlain};
using Method = std::pair<std::string_view, std::string_view>;
constexpr Method kMethods[] = {{"image", "sendPhoto"},
                               {"video", "sendVideo"},
                               {"gif", "sendAnimation"},
                               {"audio", "sendAudio"},
                               {"file", "sendDocument"}};

struct ButtonData {
    std::int64_t index = 0;
    std::string name;
    std::string key;
    std::string value;  // the address, or the node to which the button leads
    std::string type;   // "site" or "appinst"
};
BOOST_DESCRIBE_STRUCT(ButtonData, (), (index, name, key, value, type))

struct RespData {
    json::Value result = "ok";
    json::Value reply;
    bool isTimeout = false;
};
BOOST_DESCRIBE_STRUCT(RespData, (), (result, reply, isTimeout))

std::optional<Origin> OriginOf(const engine::NodeSetup& setup, chat::Bundle& chat) {
    if (engine::Settings(setup.parameters).Text("chatid_type") != "Message") return std::nullopt;
    auto origin = chat.runChats.OriginOf(setup.run);
    return origin && origin->platform.key == "telegram" ? std::move(origin) : std::nullopt;
}

// Unless another one is chosen, the bot answers to which the message has come.
std::optional<chat::TelegramToken> BotOf(const engine::NodeSetup& setup, const std::optional<Origin>& origin) {
    if (!origin || engine::Settings(setup.parameters).Integer("cred") > 0) return std::nullopt;
    return origin->message.chat.bot.As<chat::TelegramToken>();
}

std::string Escaped(std::string_view text, std::string_view parse_mode) {
    std::string escaped;
    for (const char c : text) {
        if (parse_mode == "Markdown" && std::string_view("_*`[").find(c) != std::string_view::npos) escaped += '\\';
        if (parse_mode != "Html") escaped += c;
        else if (c == '<') escaped += "&lt;";
        else if (c == '>') escaped += "&gt;";
        else if (c == '&') escaped += "&amp;";
        else escaped += c;
    }
    return escaped;
}

// Writes to a chat. If it waits for the reply, its first step stores that it waits, the next one sends the message once
// no earlier question is open there, and a further one finds the reply or that it is too late. After a crash, a message
// that may not have gone out is sent again.
class SendTelegramBotMsg final : public TelegramNode {
public:
    SendTelegramBotMsg(const engine::NodeSetup& setup, accounts::Accounts& accounts, chat::Bundle& chat,
                       http::Client& client, const config::CmdFlag& settings)
        : SendTelegramBotMsg(setup, accounts, chat, client, settings, OriginOf(setup, chat)) {}

    engine::Outcome Run() override try {
        if (auto reply = Answer()) {
            chat_.runChats.NoteReply(Execution(), chat_id_);
            return Done(json::ToValue(RespData{.reply = engine::StrToJsonObj(*std::move(reply))})).Writing(Forget());
        }
        if (Settings().Text("chatid_type") == "Message" && !origin_)
            return Fail("Invalid UpdateID", base::Because("no_chat").At("chatid_type"));
        if (!waits_) return Done(Send());
        const bool is_out = Kept("result").has_value();
        const bool is_over = is_out && Kept("isTimeout")->as_bool();
        // The node to which the button leads takes the press.
        if ((is_out || HasProbablyArrived()) && !is_over)
            if (const auto button = PressedButton())
                return Done(json::ToValue(RespData{.reply = json::Value(button->btnName)})).Writing(Forget());
        if (TimedOut() || is_over) return SayTooLate();
        if (is_out) return Wait(*Instance().output);

        const runs::InstanceKey key = Key();
        chat::WaitForReplyAppInst row{.project = key.project,
                                      .executionUid = key.executionUid,
                                      .nodeId = key.nodeId,
                                      .index = key.index,
                                      .loopIndex = key.loopIndex,
                                      .credHash = bot_id_,
                                      .receiver = receiver_,
                                      .token = Token()};
        const json::Value unsent = Instance().output.value_or(nullptr);
        if (!chat_.runChats.MayAsk(Execution(), row))
            return Wait(unsent).Writing(
                [row](storage::Connection& connection) { chat::AwaitedReplies::Withdraw(connection, row); });
        const auto turn = chat_.replies.TurnOf(row);
        // The node before it signals its turn, unless its project lies in another database.
        if (turn == chat::AwaitedReplies::Turn::Later) return Wait(unsent).AgainAt(base::Now() + kLookAgain);
        if (turn == chat::AwaitedReplies::Turn::NotStored)
            return Wait(unsent).Writing([&replies = chat_.replies, row](storage::Connection& connection) {
                replies.AddWaitForReplyAppInst(connection, row);
            });
        json::Value output = Send();
        return Wait(std::move(output), timeout_.count() > 0 ? base::Now() + timeout_ : base::Time());
    } catch (const storage::Unavailable&) {
        throw;
    } catch (const base::Error& error) {
        Error(error.what());
        engine::Outcome outcome = Unsent(error, chat_.runChats, chat_id_);
        // Nobody answers a question that hasn't arrived.
        const bool has_asked = outcome.kind == engine::Outcome::Kind::Waits && chat::IsUnconfirmed(error);
        return has_asked ? std::move(outcome) : std::move(outcome).Writing(Forget());
    }

    static void Cancelled(storage::Connection& connection, const runs::InstanceKey& key, runs::CancelReason) {
        chat::AwaitedReplies::Remove(connection, key);
    }

private:
    SendTelegramBotMsg(const engine::NodeSetup& setup, accounts::Accounts& accounts, chat::Bundle& chat,
                       http::Client& client, const config::CmdFlag& settings, std::optional<Origin> origin)
        : TelegramNode(setup, accounts.credentials, client, settings, BotOf(setup, origin)),
          chat_(chat),
          origin_(std::move(origin)),
          bot_id_(bot_.BotId()),
          chat_id_(ChatId()),
          receiver_(origin_ ? chat::AwaitedReplies::ReceiverOf(origin_->message) : chat_id_),
          parse_mode_(Settings().Text("msg_type") == "text" ? Settings().Text("parse_mode") : std::string(kPlain)),
          waits_(Settings().Flag("wait_for_reply")),
          timeout_(WaitingTime(Settings(), "timeout")) {
        if (std::ranges::find(kParseModes, parse_mode_) == std::end(kParseModes))
            Refuse("parse mode should be set, only Markdown/Html/InlineKeyboard is required");
        if (const json::Value* list = Settings().Find("button_list"); list && list->is_array())
            buttons_ = json::To<std::vector<ButtonData>>(*list);
        if (waits_ && Execution().IsFast())
            Refuse("wait_for_reply needs the engine \"standard\"",
                   base::Because("too_long_for_fast").At("wait_for_reply"));
    }

    std::string ChatId() const {
        if (origin_) return origin_->message.chat.id;
        return Settings().Text("chatid_type") == "Message" ? "" : std::to_string(Id("chat_id"));
    }

    // One that leads on within the run.
    std::optional<chat::InlineKeyboardAppInst> PressedButton() {
        const runs::InstanceKey key = Key();
        for (const ButtonData& button : buttons_)
            if (button.type == "appinst")
                if (auto press = chat_.inlineButtons.FindPress(key.project, key.executionUid, button.value))
                    return press;
        return std::nullopt;
    }

    runs::Write Forget() const {
        if (!waits_) return {};
        return [key = Key()](storage::Connection& connection) { chat::AwaitedReplies::Remove(connection, key); };
    }

    json::Value Send() {
        const std::string kind = Settings().Text("msg_type");
        if (kind == "text") return json::ToValue(RespData{.result = SendMessage()});
        const auto* const method = std::ranges::find(kMethods, kind, &Method::first);
        if (method == std::end(kMethods)) base::ThrowInvalid("msg_type should be text/image/video/gif/audio/file");
        SendWithCaption(method->second);
        chat_.runChats.NoteAnswer(Execution(), chat_id_);
        return json::ToValue(RespData{.reply = "ok"});
    }

    // A caption that is too long follows the file as a message.
    void SendWithCaption(std::string_view method) {
        bool is_file_out = HasBegun();
        const auto cut = [&](const std::string& whole) {
            if (is_file_out) return chat::Split(whole);
            if (chat::Telegram::Fits(whole, chat::Telegram::kMaxCaption)) return std::vector{whole};
            std::vector<std::string> pieces = chat::Split(whole);
            pieces.insert(pieces.begin(), "");
            return pieces;
        };
        SendText(Settings().Text("caption"), cut, [&](const Piece& piece) {
            if (std::exchange(is_file_out, true)) SendPiece(piece);
            else SendFile(method, piece);
        });
    }

    void SendFile(std::string_view method, const Piece& caption) {
        const engine::FilledText uri = FileName("uri");
        if (uri.text.empty() || uri.text == "/")
            base::ThrowInvalid("no file is named", base::Because("empty").At("uri"));
        json::Object more = Reply();
        more["caption"] = caption.text;
        const auto file = Load(chat_.files, uri, chat::Telegram::kMaxFile);
        if (caption.isLast) AddButtons(more);
        telegram_.SendAs(method, bot_.accessToken, chat_id_, file, more, StopToken());
    }

    json::Value SendMessage() {
        const std::string text = Settings().Text("text");
        if (base::Trim(text).empty()) {
            if (chat_.runChats.AsksNothing(Execution())) return "empty message, ignore";
            base::ThrowInvalid("the message is empty", base::Because("empty").At("text"));
        }
        const auto cut = [this](const std::string& whole) {
            const auto markup = parse_mode_ == "Html" ? chat::Markup::Html : chat::Markup::Markdown;
            return chat::Telegram::Fits(whole) ? std::vector{whole} : chat::Split(whole, chat::kMaxText, markup);
        };
        SendText(text, cut, [this](const Piece& piece) { SendPiece(piece); });
        chat_.runChats.NoteAnswer(Execution(), chat_id_);
        return "ok";
    }

    // In a group, people see by the reply who is meant.
    json::Object Reply() const {
        return origin_ ? chat::Telegram::ReplyTo(origin_->message.chat.replyTo) : json::Object();
    }

    // Telegram would take the underscores of an address or of "order A_12_B" for formatting, and leave them out.
    std::string Marked(const std::string& text) const {
        static const re2::RE2 kWithinWord(R"([\pL\pN]_[\pL\pN])");
        if (parse_mode_ != "Markdown" || !Settings().Flag("escape_text") || !re2::RE2::PartialMatch(text, kWithinWord))
            return text;
        std::string marked = chat::ToTelegramMarkdown(text);
        return chat::Telegram::Fits(marked) ? marked : text;
    }

    // A cut may tear marks apart, which then show as they stand.
    void SendPiece(const Piece& piece) {
        json::Object message = Reply();
        message["chat_id"] = chat_id_;
        message["text"] = Marked(piece.text);
        if (piece.isLast) AddButtons(message);
        if (parse_mode_ != kPlain) message["parse_mode"] = parse_mode_;
        try {
            telegram_.Call(bot_.accessToken, "sendMessage", message, StopToken());
        } catch (const chat::Refusal& refusal) {
            if (!(piece.isCut || Settings().Flag("escape_text")) ||
                std::string_view(refusal.what()).find("can't parse entities") == std::string_view::npos)
                throw;
            Warn(std::string("parse error retry again with escape text: ") + refusal.what());
            const std::string escaped = Escaped(piece.text, parse_mode_);
            if (chat::Telegram::Fits(escaped)) message["text"] = escaped;
            else message.erase("parse_mode");
            telegram_.Call(bot_.accessToken, "sendMessage", message, StopToken());
        }
    }

    void AddButtons(json::Object& message) {
        json::Array rows;
        for (const ButtonData& button : buttons_) {
            json::Object shown{{"text", button.name}};
            if (button.type == "site") shown["url"] = button.value;
            else if (button.type == "appinst")
                shown["callback_data"] = chat_.inlineButtons.AddInlineKeyboardAppInst(
                    Execution().Record().project, {.botId = bot_id_,
                                                   .executionUid = Execution().Uid(),
                                                   .btnName = button.name,
                                                   .btnKey = button.key,
                                                   .btnValue = button.value});
            else continue;
            rows.push_back(json::Array{std::move(shown)});
        }
        if (!rows.empty()) message["reply_markup"] = {{"inline_keyboard", std::move(rows)}};
    }

    engine::Outcome SayTooLate() {
        const json::Value output = json::ToValue(RespData{.reply = "", .isTimeout = true});
        if (const std::string text = Settings().Text("timeout_reply"); !text.empty()) try {
                SendOnce([&] {
                    telegram_.CallWithMarkup(bot_.accessToken, "sendMessage",
                                             {{"chat_id", chat_id_}, {"text", text}, {"parse_mode", "HTML"}},
                                             StopToken());
                });
            } catch (const base::Error& error) {
                engine::Outcome outcome = Unsent(error, chat_.runChats, chat_id_, output.as_object());
                if (outcome.kind == engine::Outcome::Kind::Waits) return outcome;
                Warn(std::string("the text after the time-out can't be sent: ") + error.what());
            }
        return Done(output).Writing(Forget());
    }

    chat::Bundle& chat_;
    const std::optional<Origin> origin_;  // of a node that answers in the chat where the run was started
    const std::string bot_id_;
    const std::string chat_id_;
    const std::string receiver_;  // who is to reply
    const std::string parse_mode_;
    const bool waits_;
    const std::chrono::seconds timeout_;
    std::vector<ButtonData> buttons_;
};

}  // namespace

void AddSendTelegramBotMsg(engine::Factory& factory, const Services& services) {
    factory.Add<SendTelegramBotMsg>("send-telegram-bot-msg", services.accounts, services.chat, services.client,
                                    services.settings);
}

}  // namespace nodes
