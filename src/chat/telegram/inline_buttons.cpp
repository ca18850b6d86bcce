/*
 * Lets people choose by buttons in Telegram where a run goes on. AddInlineKeyboardAppInst stores a
 * button and returns the data that leads back to it; Press looks it up, and Store keeps the first
 * press and offers it to the waiting node. If no node takes it yet, the press stays in the row,
 * where FindPress finds it until Take clears it.
 */
#include "chat/telegram/inline_buttons.h"

#include <charconv>

#include "base/crypto/crypto.h"
#include "chat/bots/answer_queue.h"
#include "chat/bots/chat_texts.h"
#include "chat/messages/awaited_replies.h"
#include "chat/telegram/update.h"

namespace chat {
namespace {

constexpr std::string_view kPrefix = "inlinekeyboard#";

// Whether nothing comes of a press, since the run has ended without it.
bool IsOver(storage::Connection& connection, const InlineKeyboardAppInst& button) {
    // A button that is done is never over: its press is stored and may still have to be delivered.
    return button.status == InlineKeyboardAppInst::kTodo &&
           !connection.Value<std::int64_t>("select 1 from open_run where uid=?", button.executionUid);
}

}  // namespace

std::string InlineButtons::AddInlineKeyboardAppInst(const std::string& project, InlineKeyboardAppInst button) {
    // Replaces whatever id the caller has set. The row is written before the data is returned, so
    // a press can't come before its button exists.
    button.id = base::RandomId();
    databases_.OfProject(project).Write([&](storage::Connection& connection) { connection.Insert(button); });
    return std::string(kPrefix) + std::to_string(button.id);
}

bool InlineButtons::Press(const Bot& bot, const json::Object& update) {
    const json::Object* const query = ObjectIn(update, "callback_query");
    const std::string data = TextIn(query, "data");
    if (!data.starts_with(kPrefix)) return false;
    std::int64_t id = 0;
    // If no number can be read, the id stays 0 and is looked up as such.
    std::from_chars(data.data() + kPrefix.size(), data.data() + data.size(), id);
    json::Object answer{{"callback_query_id", TextIn(query, "id")}};
    // A press doesn't tell the project, so the databases are searched in turn. The bot has to
    // match too: a button's number doesn't count at another bot.
    for (storage::Database* database : databases_.All()) {
        bool is_over = false;
        auto button = database->Read([&](storage::Connection& connection) {
            auto found = connection.Find<InlineKeyboardAppInst>("where id=? and bot_id=?", id, bot.id);
            is_over = found && IsOver(connection, *found);
            return found;
        });
        if (!button) continue;
        if (is_over) answer["text"] = texts_("approval_mail.gone");
        else Store(*database, *button, update);
        break;
    }
    // Until then, the button shows that it is at work.
    answers_.Answer(bot, "answer the press of a button",
                    [client = client_, token = bot.As<TelegramToken>().accessToken,
                     answer = std::move(answer)]() mutable { client.Call(token, "answerCallbackQuery", answer); });
    // Also for a button that wasn't found, since the prefix shows that it belongs here. Its press
    // gets an empty answer, which ends the waiting.
    return true;
}

void InlineButtons::Store(storage::Database& database, InlineKeyboardAppInst& button, json::Object update) {
    // A repeated press skips this block and works with what the row holds: a press not yet taken
    // is delivered again, while one already taken is empty and does nothing.
    if (button.status == InlineKeyboardAppInst::kTodo) {
        // Telegram tells only the button's number.
        update["button"] = {{"name", button.btnName}, {"key", button.btnKey}};
        button.press = json::Text(update);
        const auto changed = database.Write([&](storage::Connection& connection) {
            return connection.Update<InlineKeyboardAppInst>("status=?, press=? where id=? and status=?",
                                                            InlineKeyboardAppInst::kDone, button.press, button.id,
                                                            InlineKeyboardAppInst::kTodo);
        });
        if (changed == 0) return;
    }
    // Also after a crash between the two. If the node doesn't wait yet, it looks for the press when it begins to: the
    // message with the button may still wait for a written reply, and the press ends that.
    if (!button.press.empty() &&
        !replies_.Deliver(button.executionUid, button.btnValue, button.press,
                          [&](storage::Connection& connection) { Take(connection, button.id); }))
        database.Write([&](storage::Connection& connection) { replies_.Wake(connection, button.executionUid); });
}

std::optional<InlineKeyboardAppInst> InlineButtons::FindPress(const std::string& project,
                                                              const std::string& execution_uid,
                                                              const std::string& node) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        // Take empties `press`, so a taken one no longer matches.
        return connection.Find<InlineKeyboardAppInst>(
            "where execution_uid=? and btn_value=? and press<>'' order by update_at, id", execution_uid, node);
    });
}

void InlineButtons::Take(storage::Connection& connection, std::int64_t id) {
    // The status stays "done", so pressing again doesn't start anything. Running on the caller's
    // connection lets this be stored together with the delivery.
    connection.Execute("update inline_keyboard_app_inst set press='' where id=?", id);
}

}  // namespace chat
