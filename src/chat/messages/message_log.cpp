/*
 * Keeps the record of which messages have been dealt with and which runs they started, and later
 * strips that record of what identifies people. Rows are spread over several databases: a caller
 * that knows the project goes straight to that project's database, while questions without a
 * project ask all of them. Marks against repeated delivery are written on the connection that
 * stores the message's outcome, so both are kept or lost together. A person's id changes to a
 * keyed digest once no run of his is left in a database, and changes back when he writes there
 * again. The digest must therefore come out the same each time.
 */
#include "chat/messages/message_log.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto/crypto.h"
#include "chat/bots/bot.h"
#include "runs/records/where_clause.h"

namespace chat {
namespace {

using namespace std::chrono_literals;

// Telegram keeps an update for a day.
constexpr auto kKeepMarks = 72h;
// In bytes. An id of 128 is stored as it is, one of 129 by its hash.
constexpr std::size_t kMaxId = 128;
// Nobody waits longer for an answer.
constexpr auto kLongestTalk = 1h;

// Some platforms have long ids.
std::string StoredId(const std::string& message_id) {
    // Marking and looking up both go through here; if one of them used the raw id, a long one
    // would never be found again.
    return message_id.size() <= kMaxId ? message_id : base::Sha256(message_id);
}

}  // namespace

// Asks one database after the other until one has the mark, since a mark lies wherever the outcome
// of its message was stored. A message without an id never counts as handled.
bool MessageLog::WasHandled(const std::string& bot_id, const std::string& message_id) {
    if (message_id.empty()) return false;
    return std::ranges::any_of(databases_.All(), [&](storage::Database* database) {
        return database->Read([&](storage::Connection& connection) {
            return connection.Count<HandledMessage>("where bot_id=? and message_id=?", bot_id, StoredId(message_id)) >
                   0;
        });
    });
}

// Writes on the caller's connection, so the mark vanishes if the caller's transaction fails, and
// the message can be handled when it comes again. Without an id there is nothing to recognize, so
// no row is written, which fits the answer of `WasHandled`.
void MessageLog::MarkHandled(storage::Connection& connection, const std::string& bot_id,
                             const std::string& message_id) {
    if (message_id.empty()) return;
    HandledMessage row{.botId = bot_id, .messageId = StoredId(message_id)};
    connection.Insert(row);
}

// With no project concerned, the mark goes to the main database, which `WasHandled` asks along
// with the others.
void MessageLog::MarkHandled(const std::string& bot_id, const std::string& message_id) {
    databases_.Main().Write([&](storage::Connection& connection) { MarkHandled(connection, bot_id, message_id); });
}

// Takes the message by value, since it fills in `day` and `isFirst` before the insert. The old
// rows must get their plain id back first: otherwise somebody known only by his digest would look
// like a newcomer and be counted as a second person.
void MessageLog::AddTelegramMsg(storage::Connection& connection, TelegramMsg message) const {
    // Most people aren't forgotten, and an update would lock rows that others are about to add.
    const std::string digest = DigestOf(message.userId);
    if (connection.Value<std::int64_t>("select 1 from telegram_msg where user_id=? limit 1", digest))
        connection.Execute("update telegram_msg set user_id=? where user_id=?", message.userId, digest);
    // The first ten characters are the date: "2025-03-01 08:15:00" becomes "2025-03-01".
    if (message.day.empty()) message.day = base::SecondsText(base::Now()).substr(0, 10);
    // Has to run before the insert, or the message would find itself and nobody would ever be
    // first.
    message.isFirst = !connection.Value<std::int64_t>(
        "select id from telegram_msg where bot_id=? and user_id=? limit 1", message.botId, message.userId);
    connection.Insert(message);
}

// The update sets `takes_more` to the value it has already; what matters is the number of rows,
// where 0 means that the question is closed. As a write it also holds these rows, so a `Close` of
// the same run waits until the new message is stored.
bool MessageLog::Join(const std::string& project, const TelegramMsg& message, const std::string& message_id) {
    return databases_.OfProject(project).Write([&](storage::Connection& connection) {
        // The run may have closed it meanwhile.
        if (connection.Update<TelegramMsg>("takes_more=? where execution_uid=? and takes_more=?", true,
                                           message.executionUid, true) == 0)
            return false;
        // The mark comes before the row: a message delivered twice throws here and isn't added to
        // the question again.
        MarkHandled(connection, message.botId, message_id);
        AddTelegramMsg(connection, message);
        return true;
    });
}

// Ids grow with each insert, so their order is that in which the messages were stored. A run that
// no message has started gives an empty list.
std::vector<TelegramMsg> MessageLog::QuestionOf(const std::string& project, const std::string& execution_uid) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        return connection.Select<TelegramMsg>("where execution_uid=? order by id", execution_uid);
    });
}

// Changes each row of the run, since a single open one would be enough for `Join` and `TakesMore`.
// Closing twice does no harm.
void MessageLog::Close(const std::string& project, const std::string& execution_uid) {
    databases_.OfProject(project).Write([&](storage::Connection& connection) {
        connection.Update<TelegramMsg>("takes_more=? where execution_uid=?", false, execution_uid);
    });
}

// Only a hint, as the run may close the question right after. `Join` checks again within its own
// transaction.
bool MessageLog::TakesMore(const std::string& project, const std::string& execution_uid) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        return connection.Count<TelegramMsg>("where execution_uid=? and takes_more=?", execution_uid, true) > 0;
    });
}

void MessageLog::MarkFirstMessages() {
    for (storage::Database* database : databases_.All())
        database->Write([](storage::Connection& connection) {
            // The oldest row of a table is surely the first of its person to its bot. If it is
            // marked, this database has been dealt with, and the costly update is spared at later
            // calls. An empty table needs nothing either.
            const auto oldest = connection.Find<TelegramMsg>("order by id limit 1");
            if (!oldest || oldest->isFirst) return;
            // MySQL reads a table that it changes only in a query of its own.
            constexpr std::string_view kFirsts =
                "(select id from (select min(id) as id from telegram_msg group by bot_id, user_id) as firsts)";
            // Takes the lowest id for each pair of bot and person: if rows 1 and 2 are from one
            // person and row 3 from another, to the same bot, then 1 and 3 are marked.
            connection.Execute(fmt::format("update telegram_msg set is_first=1 where id in {}", kFirsts));
        });
}

// The inner query bounds the work to the 200 latest rows of this person in this chat; only then
// are workflow and age compared. The id is bound twice: a message that isn't stored has id 0,
// which lifts the limit `id<?`.
std::vector<std::string> MessageLog::RunsBefore(const std::string& project, const TelegramMsg& message) {
    std::vector<std::string> latest = databases_.OfProject(project).Read([&](storage::Connection& connection) {
        return connection.List<std::string>(
            // Whoever writes each day may have a million earlier ones, and some of the latest are for other workflows.
            "select execution_uid from (select id, execution_uid, workflow_id, create_at from telegram_msg "
            "where bot_id=? and user_id=? and chat_id=? and (?=0 or id<?) order by id desc limit 200) as latest "
            "where workflow_id=? and create_at>? order by id desc limit 20",
            message.botId, message.userId, message.chatId, message.id, message.id, message.workflowId,
            base::Now() - kLongestTalk);
    });
    // A question of several messages has several rows with one run. Each run is kept where it
    // occurs first, so b, b, a becomes b, a and the latest stays in front.
    std::vector<std::string> runs;
    for (std::string& uid : latest)
        if (!uid.empty() && std::ranges::find(runs, uid) == runs.end()) runs.push_back(std::move(uid));
    return runs;
}

// Ids count separately in each database, so they order rows only within one. Between databases the
// time of creation decides.
std::optional<TelegramMsg> MessageLog::LastOf(const ChatMessage& message) {
    std::optional<TelegramMsg> last;
    for (storage::Database* database : databases_.All()) {
        auto found = database->Read([&](storage::Connection& connection) {
            return connection.Find<TelegramMsg>("where bot_id=? and user_id=? and chat_id=? order by id desc limit 1",
                                                message.chat.bot.id, message.sender, message.chat.id);
        });
        // When two are equally old, the one from the database asked first stays.
        if (found && (!last || found->createAt > last->createAt)) last = std::move(found);
    }
    return last;
}

std::vector<std::string> MessageLog::OpenRunsOf(const std::string& project, const ChatMessage& message) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        std::vector<std::string> uids;
        const storage::Bound values[] = {std::string_view(message.chat.bot.id), std::string_view(message.sender),
                                         std::string_view(message.chat.id)};
        // The inner query takes the 50 newest rows and the outer one turns them round: of ids 1 to
        // 60 it keeps 11 to 60 and begins with 11.
        for (const auto rows = connection.Run("select execution_uid from (select id, execution_uid from telegram_msg "
                                              "where bot_id=? and user_id=? and chat_id=? order by id desc limit 50) "
                                              "as latest where exists (select 1 from open_run where uid=execution_uid) "
                                              "order by id",
                                              values);
             rows->Next();)
            // The pictures of an album may have started one run.
            if (std::string uid = rows->Text(0); std::ranges::find(uids, uid) == uids.end())
                uids.push_back(std::move(uid));
        return uids;
    });
}

// The people must be read first, because the update below blanks the run's uid by which their rows
// are found.
void MessageLog::Forget(storage::Connection& connection, std::span<const storage::Bound> uids) const {
    const std::string of_runs = " where execution_uid " + runs::In(uids.size());
    std::vector<std::string> people;
    for (const auto rows = connection.Run("select distinct user_id from telegram_msg" + of_runs, uids); rows->Next();)
        people.push_back(rows->Text(0));
    // The rows themselves stay for the figures, and `user_id` is left alone here, since the same
    // person may have other runs.
    connection.Change("update telegram_msg set execution_uid='', msg='', user_first_name='', chat_id=''" + of_runs,
                      uids);
    // Must follow the update: only now do the rows of these runs no longer count as runs that a
    // person still has.
    ForgetPeople(connection, people);
}

void MessageLog::ForgetPeople(storage::Connection& connection, std::span<const std::string> people) const {
    // The latest first, since whoever writes each day may have a million forgotten ones. On MySQL his next message
    // would have to wait then.
    const std::string has_run = fmt::format("select 1 from telegram_msg where user_id=? and execution_uid>'' {}limit 1",
                                            connection.IsSqlite() ? "order by day desc " : "");
    // One remaining row with a run keeps the plain id in all his rows of this database. Other
    // databases aren't asked, as each is treated by itself.
    for (const std::string& person : people)
        if (!connection.Value<std::int64_t>(has_run, person))
            connection.Execute("update telegram_msg set user_id=? where user_id=?", DigestOf(person), person);
}

void MessageLog::ForgetLeftPeople(const std::stop_token& stop) {
    constexpr std::size_t kAtOnce = 100;
    for (storage::Database* database : databases_.All()) {
        // All digests have the same length, so a shorter id is one that hasn't been replaced yet.
        // Without this limit a second call would make digests of digests, which `AddTelegramMsg`
        // couldn't find again.
        const auto left = database->Read([&](storage::Connection& connection) {
            return connection.List<std::string>(
                "select distinct user_id from telegram_msg where execution_uid='' and user_id<>'' and "
                "length(user_id)<?",
                DigestOf("").size());
        });
        // Each hundred is a write of its own, so that others get their turn in between: 250 people
        // take three. A stop is heeded between them, and what is done by then stays done.
        for (std::span<const std::string> rest(left); !rest.empty() && !stop.stop_requested();) {
            const auto some = rest.first(std::min(rest.size(), kAtOnce));
            database->Write([&](storage::Connection& connection) { ForgetPeople(connection, some); });
            rest = rest.subspan(some.size());
        }
    }
}

// The same id and key give the same digest, by which `AddTelegramMsg` finds somebody who comes
// back. With another key, his old rows would no longer be found.
std::string MessageLog::DigestOf(std::string_view user_id) const { return base::HmacSha256Hex(user_id, key_); }

// Runs over all databases, as marks lie in each. Once its mark is gone, a message with that id
// would be taken for a new one.
void MessageLog::CleanUp() {
    for (storage::Database* database : databases_.All())
        database->Write([](storage::Connection& connection) {
            connection.Delete<HandledMessage>("where create_at<?", base::Now() - kKeepMarks);
        });
}

}  // namespace chat
