/*
 * Remembers which messages of a bot have been handled, so that one delivered again can be
 * recognised, and keeps rows of Telegram messages. Marks are written through a caller's connection
 * or to the main database, looked for in all databases, and deleted by CleanUp once they are old.
 */
#include "chat/bots/message_log.h"

#include <algorithm>

#include "base/crypto.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// Telegram keeps an update for a day.
constexpr auto kKeepMarks = 72h;
constexpr std::size_t kMaxId = 128;

// Some platforms have long ids.
std::string StoredId(const std::string& message_id) {
    // Marking and looking up both come through here, so a hashed id still finds its row.
    return message_id.size() <= kMaxId ? message_id : base::Sha256(message_id);
}

}  // namespace

bool MessageLog::WasHandled(const std::string& bot_id, const std::string& message_id) {
    // Messages without an id are never marked either; otherwise all those of a bot would count as
    // one.
    if (message_id.empty()) return false;
    return std::ranges::any_of(databases_.All(), [&](storage::Database* database) {
        return database->Read([&](storage::Connection& connection) {
            return connection.Count<HandledMessage>("where bot_id=? and message_id=?", bot_id, StoredId(message_id)) >
                   0;
        });
    });
}

void MessageLog::MarkHandled(storage::Connection& connection, const std::string& bot_id,
                             const std::string& message_id) {
    if (message_id.empty()) return;
    HandledMessage row{.botId = bot_id, .messageId = StoredId(message_id)};
    connection.Insert(row);
}

void MessageLog::MarkHandled(const std::string& bot_id, const std::string& message_id) {
    databases_.Main().Write([&](storage::Connection& connection) { MarkHandled(connection, bot_id, message_id); });
}

void MessageLog::AddTelegramMsg(storage::Connection& connection, TelegramMsg message) {
    // Whatever day the caller has set is overwritten.
    message.day = base::SecondsText(base::Now()).substr(0, 10);
    connection.Insert(message);
}

std::optional<TelegramMsg> MessageLog::LastOf(const std::string& project, std::int64_t workflow_id,
                                              const std::string& bot_id, const std::string& user_id) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        // The highest id is the row inserted last.
        return connection.Find<TelegramMsg>("where bot_id=? and user_id=? and workflow_id=? order by id desc limit 1",
                                            bot_id, user_id, workflow_id);
    });
}

void MessageLog::CleanUp() {
    for (storage::Database* database : databases_.All())
        database->Write([](storage::Connection& connection) {
            // Three times Telegram's day. A message that comes again after its mark is gone counts
            // as new.
            connection.Delete<HandledMessage>("where create_at<?", base::Now() - kKeepMarks);
        });
}

}  // namespace chat
