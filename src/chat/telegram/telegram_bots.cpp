/*
 * Brings messages and pressed buttons from Telegram into the chat, and carries answers and files
 * back. Updates come either by Listen, which polls, or by ReceiveCallback, which Telegram calls;
 * both lead to Receive, which hands presses to the two kinds of buttons and passes messages to the
 * flow. Telegram refuses polling while a webhook is set, so a bot uses one way at a time, and
 * TelegramPosition keeps the place for polling across restarts. Describe later turns a stored
 * update into input for an agent and downloads its files.
 */
#include "chat/telegram/telegram_bots.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>

#include "accounts/projects/projects.h"
#include "accounts/users.h"
#include "base/crypto/crypto.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "base/sleep.h"
#include "base/text/values.h"
#include "chat/bots/answer_queue.h"
#include "chat/bots/bot_problems.h"
#include "chat/bots/bots.h"
#include "chat/bots/chat_files.h"
#include "chat/bots/chat_texts.h"
#include "chat/bots/long_texts.h"
#include "chat/messages/awaited_replies.h"
#include "chat/messages/message_flow.h"
#include "chat/platforms/post.h"
#include "chat/platforms/telegram_markdown.h"
#include "chat/telegram/approval_buttons.h"
#include "chat/telegram/inline_buttons.h"
#include "chat/telegram/telegram_position.h"
#include "chat/telegram/telegram_registration.h"
#include "chat/telegram/update.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

constexpr auto kPollingTime = 10s;
// So often the server makes sure that Telegram still calls it: another program may have changed that.
constexpr auto kWebhookCheck = 1h;
// Of a bot that is asked for the first time, only what comes from now on counts.
constexpr std::int64_t kNewest = std::numeric_limits<std::int64_t>::max();
// Above 0, so the bot no longer counts as new, yet low enough that polling from the next number
// leaves out nothing that waits.
constexpr std::int64_t kOldest = 1;

// What agents can deal with, and of what else they say that they can't. All others, such as stickers, say nothing.
constexpr std::string_view kKinds[] = {"text", "photo", "document", "video", "audio", "location"};
constexpr std::pair<std::string_view, std::string_view> kUnreadKinds[] = {
    {"voice", "notice_voice_unheard"},   {"video_note", "notice_voice_unheard"}, {"contact", "notice_kind_unread"},
    {"poll", "notice_kind_unread"},      {"checklist", "notice_kind_unread"},    {"story", "notice_kind_unread"},
    {"paid_media", "notice_kind_unread"}};

// Gives the key of the notice for a kind that agents can't read, else an empty string. Empty alone
// doesn't mean that a message can be read: Read also compares it with `kKinds`.
std::string_view UnreadOf(const json::Object& message) {
    const auto* const kind =
        std::ranges::find_if(kUnreadKinds, [&](const auto& each) { return message.contains(each.first); });
    return kind == std::end(kUnreadKinds) ? "" : kind->second;
}

// A place has a name and an address, or only coordinates.
std::string TextOf(const json::Object& message) {
    if (std::string text = TextIn(&message, "text"); !text.empty()) return text;
    // Before the location, because Telegram sends a venue's coordinates along with it, and they
    // would hide its name.
    if (const json::Object* const venue = ObjectIn(message, "venue"))
        return fmt::format("{}, {}", TextIn(venue, "title"), TextIn(venue, "address"));
    const json::Object* const place = ObjectIn(message, "location");
    if (!place || !place->contains("latitude") || !place->contains("longitude")) return "";
    // Six decimals are about a tenth of a metre; 52.5 becomes "52.500000".
    return fmt::format("{:.6f}, {:.6f}", json::To<double>(place->at("latitude")),
                       json::To<double>(place->at("longitude")));
}

const json::Object& MessageOf(const json::Object& update) {
    const json::Object* const message = ObjectIn(update, "message");
    if (!message || !ObjectIn(*message, "chat")) base::ThrowInvalid("this Telegram update has no message");
    return *message;
}

// Whether somebody in a group means this bot: he answers it, or names it behind his command.
bool Addresses(const json::Object& message, const Bot& bot) {
    // A token starts with its bot's number and a colon. Comparing with the colon keeps bot 12 from
    // being taken for bot 123.
    const json::Object* const answered = ObjectIn(message, "reply_to_message");
    const std::int64_t author = NumberIn(answered ? ObjectIn(*answered, "from") : nullptr, "id");
    const std::string text = TextIn(&message, "text");
    // The "@" has to come before the first blank: "/list@bot x" counts, "/list a@b" doesn't. Which
    // bot is named isn't checked here but in IsForOtherBot.
    return (author != 0 && TokenOf(bot).starts_with(std::to_string(author) + ":")) ||
           (text.starts_with('/') && text.find('@') < text.find_first_of(" \t\r\n"));
}

Telegram::SentFile FindFile(Telegram& client, const std::string& token, const std::string& id) try {
    return client.FindFile(token, id);
} catch (const Refusal& refusal) {
    // Only this refusal is something the sender should hear about, and it is told by its words.
    // Others go on unchanged.
    if (refusal.Reason().find("file is too big") == std::string::npos) throw;
    throw UnfitMessage("notice_file_too_large", refusal.what());
}

}  // namespace

std::string TelegramBots::BotId(const Bot& bot) const { return bot.As<TelegramToken>().BotId(); }

bool TelegramBots::IsListenedTo(const Bot& bot) const {
    // Several credentials may hold the same token. Only one of them may poll, since Telegram
    // refuses a second getUpdates for a bot at the same time.
    const std::vector<Bot> credentials = services_.bots.OfAccount(*this, TokenOf(bot));
    const Bot* const serving = FindServing(credentials);
    return serving && serving->credentialId == bot.credentialId;
}

void TelegramBots::Listen(const Bot& bot, MessageFlow&, const std::stop_token& stop) {
    TelegramPosition position = services_.databases.Main()
                                    .Read([&](storage::Connection& connection) {
                                        return connection.Find<TelegramPosition>("where bot_id=?", bot.id);
                                    })
                                    .value_or(TelegramPosition{.botId = bot.id});
    while (!stop.stop_requested()) {
        // If the webhook can't be set, the loop goes on to poll below, so messages still come in
        // meanwhile.
        if (IsCalledBack(bot) && HasWebhook(bot)) {
            // Whatever Telegram can't deliver counts once the bot is asked again.
            if (std::exchange(position.updateId, kOldest) != kOldest) Store(position);
            base::Sleep(kWebhookCheck, stop);
            continue;
        }
        // Only a bot without a stored position is new; after the first answer the position is at
        // least `kOldest`.
        const bool is_first = position.updateId <= 0;
        // An offset also tells Telegram to forget all before it. With 41 stored, this asks from 42
        // and thereby confirms everything up to 41. The very first call doesn't wait, as it only
        // skips what is old.
        const json::Value updates =
            Poll(bot, is_first ? kNewest : position.updateId + 1, is_first ? 0s : kPollingTime, stop);
        // Poll returns null when it has only waited. An empty first answer must get through, or
        // the bot would stay new and skip the messages of the next round as well.
        if (!updates.is_array() || (updates.get_array().empty() && !is_first)) continue;
        // From now on all count, also those that come while nobody asks.
        if (is_first) position.updateId = kOldest;
        for (const json::Value& update : updates.get_array()) {
            // An entry that is no object also leaves the position as it is.
            if (!update.is_object()) continue;
            Receive(bot, update.get_object(), How::Polled);
            // After a quiet week, Telegram counts on from any number, perhaps a lower one.
            position.updateId = NumberIn(&update.get_object(), "update_id");
        }
        // Stored only after the whole batch was received. If Receive throws or the server stops
        // before this, Telegram delivers the batch again, so updates may come twice but aren't
        // lost.
        Store(position);
    }
}

void TelegramBots::Store(const TelegramPosition& position) {
    services_.databases.Main().Write([&](storage::Connection& connection) {
        // Most calls find a row. Only the first for a bot inserts one.
        if (connection.Update<TelegramPosition>("update_id=? where bot_id=?", position.updateId, position.botId) > 0)
            return;
        TelegramPosition row = position;
        connection.Insert(row);
    });
}

// Until Telegram accepts the address, the bot is asked for its messages, or keeps the webhook that it had.
bool TelegramBots::HasWebhook(const Bot& bot) {
    // A failure is noted and returned instead of thrown, because Listen can still poll.
    try {
        services_.registration.RegisterTelegramWebhook(*this, bot);
        services_.problems.Note(key, bot.id, "", {});
        return true;
    } catch (const base::Error& error) {
        services_.problems.Note(key, bot.id, error.what(), kPollingTime);
        return false;
    }
}

json::Value TelegramBots::Poll(const Bot& bot, std::int64_t offset, std::chrono::seconds patience,
                               const std::stop_token& stop) {
    try {
        // Telegram holds the call open for up to `patience` seconds until something comes. The
        // request's own limit is 40 seconds, well beyond that; a shorter one would break off quiet
        // polls.
        return services_.client.Call(
            TokenOf(bot), "getUpdates",
            {{"offset", offset}, {"limit", 100}, {"timeout", patience.count()}, {"allowed_updates", UpdateKinds()}},
            stop, kPollingTime + 30s);
    } catch (const Refusal& refusal) {
        // Telegram still delivers to a webhook, perhaps that of another program.
        if (refusal.Status() != 409) throw;
        // The bot is meant to have a webhook, and Telegram still uses an old one. There is nothing
        // to fetch, so this waits and returns null, whereupon Listen tries to register again.
        if (IsCalledBack(bot)) {
            base::Sleep(kPollingTime, stop);
            return {};
        }
        // A bot that polls must not keep a webhook. This round has brought nothing even if that is
        // now settled, so the refusal still goes to the caller.
        services_.registration.RegisterTelegramWebhook(*this, bot);
        throw;
    }
}

void TelegramBots::ReceiveCallback(const std::string& token, std::string_view secret, const json::Object& update) {
    // Whoever knows the address can call it, so the secret is compared before anything is read or
    // changed.
    if (!base::SameSecret(secret, services_.registration.WebhookSecret(token)))
        throw base::Error(base::codes::kPermissionDenied);
    const std::vector<Bot> bots = services_.bots.OfAccount(*this, token);
    if (bots.empty()) {
        // Its credential was deleted, or its project.
        services_.answers.Later("remove a webhook",
                                [this, token] { services_.client.Call(token, "deleteWebhook", {}); });
        return;
    }
    // Credentials that share the token get the update once, through the one that serves it.
    Receive(*FindServing(bots), update, How::CalledBack);
}

void TelegramBots::Receive(const Bot& bot, const json::Object& update, How how) {
    // The message below a pressed button lies inside `callback_query`, so an update of this kind
    // would fail the check for a message that follows.
    if (ObjectIn(update, "callback_query")) return Press(bot, update);
    const json::Object* const message = ObjectIn(update, "message");
    if (!message || !ObjectIn(*message, "chat")) return;
    ChatMessage read = Read(bot, update);
    if (IsForOtherBot(read)) return;
    // For these, what Read found about time and addressee is replaced: a group's message wants an
    // answer even if it doesn't name the bot, and only `date` still tells when it was sent.
    if (how == How::CalledBack) {
        read.sentAt = {};
        read.wantsAnswer = true;
    }
    services_.flow.Receive(*this, bot, read);
}

// A bot that may read all that is written in a group also gets the commands for others: "/list@other_bot".
bool TelegramBots::IsForOtherBot(const ChatMessage& message) try {
    // Only the first word counts. In "/list@other_bot today" it is "/list@other_bot" with the "@"
    // at 5, and what follows is compared with the bot's own name, whatever the case of its
    // letters.
    const std::string_view word = std::string_view(message.text).substr(0, message.text.find_first_of(" \t\r\n"));
    const std::size_t at = word.find('@');
    if (!message.chat.isGroup || !word.starts_with('/') || at == word.npos) return false;
    const Bot& bot = message.chat.bot;
    // Telegram is asked once for each bot id, and then the name is remembered. The limit of 5
    // seconds matters because the message waits for it.
    std::optional<std::string> name = names_.Find(bot.id);
    if (!name) {
        const json::Value self = services_.client.Call(TokenOf(bot), "getMe", {}, {}, 5s);
        name = TextIn(self.if_object(), "username");
        names_.Keep(bot.id, *name);
    }
    return !name->empty() && !base::SameIgnoringCase(word.substr(at + 1), *name);
} catch (const base::Error& error) {
    base::log::Warning("[telegram] nobody knows for which bot a command is: {}", error.what());
    // When the name can't be learned, the command counts as meant for this bot, so it isn't lost.
    return false;
}

void TelegramBots::Press(const Bot& bot, const json::Object& update) {
    try {
        // Each of them returns false for data without its own prefix, so the second is asked only
        // when the first doesn't know the button.
        if (services_.approvals.Press(bot, update) || services_.buttons.Press(bot, update)) return;
        base::log::Debug("[telegram] nobody knows the button that was pressed at the bot {}", bot.credentialId);
    } catch (const storage::Unavailable&) {
        // Must reach the caller: Listen then doesn't store its position, and the press comes again
        // once the database is back.
        throw;
    } catch (const storage::DuplicateKey&) {
        // Telegram has delivered it twice at once.
    } catch (const base::Error& error) {
        // Thrown, such an error would make Listen fetch the same batch over and over, and one bad
        // press would hold up all that follows.
        base::log::Error("[telegram] nothing can become of a pressed button: {} {}", error.what(), error.Cause());
    }
}

// Of a renewed token, only the part behind the bot's number is new.
void TelegramBots::IdChanged(const Bot& before, const Bot& after) {
    const auto number = [](const Bot& bot) {
        const std::string token = TokenOf(bot);
        return token.substr(0, token.find(':'));
    };
    // "123:old" and "123:new" are the same bot 123, whose waiting replies and buttons stay valid.
    // Under another number it is a different bot, and they don't carry over.
    if (number(before) != number(after)) return;
    // Buttons and waiting replies lie in the projects' databases, the position only in the main
    // one.
    for (storage::Database* const database : services_.databases.All())
        database->Write([&](storage::Connection& connection) {
            connection.Update<WaitForReplyAppInst>("cred_hash=? where cred_hash=?", after.id, before.id);
            connection.Update<InlineKeyboardAppInst>("bot_id=? where bot_id=?", after.id, before.id);
        });
    services_.databases.Main().Write([&](storage::Connection& connection) {
        // A bot has only one position. If the new id has its own already, renaming the old row
        // would break the unique index.
        if (!connection.Find<TelegramPosition>("where bot_id=?", after.id))
            connection.Update<TelegramPosition>("bot_id=? where bot_id=?", after.id, before.id);
    });
}

void TelegramBots::BotChanged(const Bot* before, const Bot* after) {
    const auto follow = [this](const Bot& bot) { services_.registration.RegisterTelegramWebhook(*this, bot); };
    const auto later = [&](const Bot& bot) {
        // The task gets copies of `follow` and the bot, since the references may no longer hold
        // when it runs.
        services_.answers.Later("remove a webhook", [follow, bot] { follow(bot); });
    };
    // A bot that is gone or has got another id may have left a webhook behind. If the id is the
    // same, the call for `after` covers both.
    if (before && !(after && after->id == before->id)) later(*before);
    if (!after) return;
    // Without its webhook such a bot isn't served as intended, so a failure goes to whoever saved
    // the change.
    if (IsCalledBack(*after)) return follow(*after);
    try {
        // For a bot that polls, this is only about removing a webhook. Failures other than a wrong
        // token are just logged, because Poll registers again when it meets one that is left.
        follow(*after);
    } catch (const Refusal& refusal) {
        // Only the user can mend a wrong token.
        if (refusal.Status() == 401 || refusal.Status() == 404)
            base::ThrowInternal(fmt::format("Webhook:Error:{}", refusal.what()),
                                base::OnPages("credentials.bot_unknown"));
        base::log::Error("can't remove a webhook: {}", refusal.what());
    } catch (const base::Error& error) {
        base::log::Error("can't remove a webhook: {}", error.what());
    }
}

void TelegramBots::CommandsChanged(const Bot& bot) { services_.registration.RegisterTelegramCommands(*this, bot); }
void TelegramBots::UpdateOldMenus() { services_.registration.UpdateOldMenus(*this); }

ChatMessage TelegramBots::Read(const Bot& bot, const json::Object& update) const {
    const json::Object& message = MessageOf(update);
    const json::Object* const from = ObjectIn(message, "from");
    // Telegram gives groups negative ids and private chats positive ones, so the sign tells them
    // apart below.
    const std::int64_t chat = NumberIn(ObjectIn(message, "chat"), "id");
    const std::int64_t number = NumberIn(&update, "update_id");
    const std::int64_t date = NumberIn(&message, "date");
    const std::string_view unread = UnreadOf(message);
    // Only in a group is the message's number kept for a reply. A sticker matches neither list and
    // thus says nothing, while a poll has an `unread` notice. The whole update is kept in `data`,
    // from which Describe reads it again.
    return {
        .id = std::to_string(number),
        // In a group, people see by the reply who is meant.
        .chat = {bot, std::to_string(chat), chat < 0 ? std::to_string(NumberIn(&message, "message_id")) : "", chat < 0},
        .sender = std::to_string(NumberIn(from, "id")),
        .senderName = TextIn(from, "username"),
        .text = TextOf(message),
        .caption = TextIn(&message, "caption"),
        .album = TextIn(&message, "media_group_id"),
        .mayHaveMore = message.contains("media_group_id"),
        .saysNothing = unread.empty() &&
                       std::ranges::none_of(kKinds, [&](std::string_view kind) { return message.contains(kind); }),
        .unread = unread,
        .sentAt = base::Time(std::chrono::seconds(date)),
        .date = date,
        .updateId = number,
        .wantsAnswer = chat >= 0 || Addresses(message, bot),
        .data = json::Text(update)};
}

json::Object TelegramBots::WithText(json::Object data, const std::string& text) const {
    // Describe takes the command from this field, so the new text replaces what was sent. `data`
    // has to hold a message already, or this throws.
    data["message"].as_object()["text"] = text;
    return data;
}

json::Object TelegramBots::WithCaption(json::Object data, const std::string& caption) const {
    // Describe puts the caption behind the notice about a file, so what is set here reaches the
    // agent with it.
    data["message"].as_object()["caption"] = caption;
    return data;
}

ai::BotAppResponseData TelegramBots::Describe(const Bot& bot, const json::Object& update, const std::string&) {
    const json::Object& message = MessageOf(update);
    const json::Object* const from = ObjectIn(message, "from");
    ai::BotAppResponseData output{.command = TextOf(message),
                                  .message = {.type = "text"},
                                  .from = {std::to_string(NumberIn(from, "id")), TextIn(from, "username"), "private"},
                                  .origin = json::Text(update)};
    const std::string token = TokenOf(bot);
    // Downloads a file, lists it in `output.files` and returns its path. The sender's name for the
    // file is preferred; photos have none, so Telegram's is used.
    const auto save = [&](const std::string& id, const std::string& name) {
        Telegram::SentFile file = FindFile(services_.client, token, id);
        return output.files.emplace_back(
            services_.files.Download(bot.project, key, name.empty() ? file.name : name, std::move(file.request)));
    };
    const std::string caption = message.contains("caption") ? "\n" + TextIn(&message, "caption") : "";
    const json::Value* const photos = message.if_contains("photo");
    // A message with text or a place is complete as it is, and nothing is downloaded.
    if (!output.command.empty()) {
    } else if (photos && photos->is_array() && !photos->get_array().empty()) {
        // The largest size comes last.
        const std::string path = save(TextIn(photos->get_array().back().if_object(), "file_id"), "");
        output.command = texts_("notice_user_uploaded_image", {"", path}) + caption;
    } else {
        // The first kind found is the only one used. A document's notice is named "file" in the
        // catalogue: "notice_user_uploaded_file".
        for (const std::string kind : {"document", "video", "audio"})
            if (const json::Object* const sent = ObjectIn(message, kind)) {
                const std::string name = TextIn(sent, "file_name");
                const std::string path = save(TextIn(sent, "file_id"), name);
                output.command =
                    texts_("notice_user_uploaded_" + (kind == "document" ? "file" : kind), {name, path}) + caption;
                break;
            }
    }
    // Still empty when the message holds nothing of these kinds.
    output.message.text = output.command;
    return output;
}

bool TelegramBots::Permits(const std::string& project, const std::vector<std::string>& users,
                           const std::string& sender) const {
    // An empty list means that everybody may write.
    if (users.empty()) return true;
    const auto ids = services_.users.GetTelegramIdsByNames(project, users);
    // "0" stands for a message without a known sender, which must not match a user whose stored id
    // happens to be "0".
    return sender != "0" && std::ranges::find(ids, sender) != ids.end();
}

bool TelegramBots::IsMember(const std::string& project, const std::string& sender) const {
    return services_.projects.HasWriterOnTelegram(project, sender);
}

// Marks that stand for themselves get longer, up to twice as long.
std::vector<std::string> TelegramBots::PiecesOf(const std::string& markdown) const {
    // The limit is checked on the converted text, since the conversion adds escapes that the
    // Markdown doesn't show.
    const auto fits = [](const std::string& piece) { return Telegram::Fits(ToTelegramMarkdown(piece)); };
    if (!markdown.empty() && fits(markdown)) return {markdown};
    std::vector<std::string> pieces = Split(markdown);
    // If a single piece gets too long, everything is split anew at half the size. Even a piece
    // that doubles then just reaches `kMaxText`.
    return std::ranges::all_of(pieces, fits) ? pieces : Split(markdown, kMaxText / 2);
}

void TelegramBots::SayPiece(const Chat& chat, const std::string&, const std::string& piece,
                            const std::stop_token& stop) {
    services_.client.SendMarkdown(TokenOf(chat.bot), chat.id, piece, stop, chat.replyTo);
}

void TelegramBots::SendFile(const Chat& chat, const base::NamedFile& file) {
    json::Object more = Telegram::ReplyTo(chat.replyTo);
    more["caption"] = file.name;
    services_.client.SendFile(TokenOf(chat.bot), chat.id, file, more);
}

// Whoever asks in a group gets the answer in private, unless he has never written to the bot there, or has blocked it.
void TelegramBots::Help(const ChatMessage& message, const std::string&, const std::string& text) {
    const auto say = [&](const json::Object& where) {
        for (const std::string& piece : Split(text, kMaxText, Markup::Html)) {
            // Each piece needs its own copy, because the body is moved away when it is sent.
            json::Object body = where;
            body["text"] = piece;
            body["parse_mode"] = "HTML";
            body["disable_web_page_preview"] = true;
            services_.client.CallWithMarkup(TokenOf(message.chat.bot), "sendMessage", std::move(body));
        }
    };
    try {
        // In Telegram, a private chat has the same id as the person, so the sender's id is enough.
        say({{"chat_id", message.sender}});
    } catch (const Refusal& refusal) {
        // Status 403 means that the bot may not write to this person. In a private chat there is
        // no other place for the answer, so the refusal goes on to the caller.
        if (!message.chat.isGroup || refusal.Status() != 403) throw;
        // Such a refusal meets the first piece already, so the group gets the whole text, as a
        // reply to the question.
        json::Object group = Telegram::ReplyTo(message.chat.replyTo);
        group["chat_id"] = message.chat.id;
        say(group);
    }
}

}  // namespace chat
