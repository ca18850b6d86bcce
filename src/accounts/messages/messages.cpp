#include "accounts/messages/messages.h"

#include <fmt/chrono.h>

#include "accounts/page_of_all.h"
#include "base/crypto.h"

namespace accounts {
namespace {

std::tm LocalNow() { return fmt::localtime(std::chrono::system_clock::to_time_t(base::Now())); }

Message RowOf(const Notice& notice, const std::tm& now) {
    Message row{.user = notice.user,
                .project = notice.project,
                .title = notice.title,
                .msgType = notice.type,
                .date = fmt::format("{:%Y%m%d}", now),
                .content = notice.content,
                .count = 1};
    row.md5 = base::MD5(row.project + row.user + row.title + row.content + row.date);
    return row;
}

void Store(storage::Connection& connection, Message row) {
    const bool repeats =
        connection.Update<Message>("count=count+1 where user=? and md5=? and date=?", row.user, row.md5, row.date) > 0;
    if (!repeats) connection.Insert(row);
}

// Calls `act` with each database and the ids that it is about: all of them, or one after the other.
template <class Act>
void ForEachId(storage::Databases& databases, const std::optional<std::vector<std::int64_t>>& ids, const Act& act) {
    if (ids && ids->empty()) return;
    for (storage::Database* database : databases.All()) {
        database->Write([&](storage::Connection& connection) {
            if (!ids) return act(connection, "", 0);
            for (const std::int64_t id : *ids) act(connection, " and id=?", id);
        });
    }
}

}  // namespace

void Messages::Add(storage::Connection& connection, const Notice& notice) {
    Store(connection, RowOf(notice, LocalNow()));
}

void Messages::AddOrUpdateMessage(const Notice& notice) {
    const std::tm now = LocalNow();
    const Message row = RowOf(notice, now);
    // Counted up to shortly after midnight. The first to set the counter to 1 writes the row.
    const std::string key = "msg_md5_" + row.md5;
    const state::Cache::Counter claim[] = {{key, 90'000 - 3600 * now.tm_hour}};
    bool is_claimed = false;
    try {
        if (cache_.CountTogether(claim).front() > 1) return;
        is_claimed = true;
    } catch (const base::Error&) {
        // Without the cache a repeat only costs a write.
    }
    try {
        databases_.OfProject(notice.project).Write([&](storage::Connection& connection) { Store(connection, row); });
    } catch (...) {
        if (is_claimed) cache_.DeleteCacheValue(key);
        throw;
    }
}

Page<Message> Messages::GetMessageList(const std::string& user, std::int64_t status, std::int64_t limit,
                                       std::int64_t offset) {
    if (status == 0) return PageOfAll<Message>(databases_, "where user=?", limit, offset, user);
    return PageOfAll<Message>(databases_, "where user=? and status=?", limit, offset, user, status);
}

std::int64_t Messages::GetUnReadMessageCount(const std::string& user) {
    std::int64_t count = 0;
    for (storage::Database* database : databases_.All())
        count += database->Read([&](storage::Connection& connection) {
            return connection.Count<Message>("where user=? and status=?", user, Message::kUnread);
        });
    return count;
}

std::optional<Message> Messages::GetMessage(const std::string& user, std::int64_t id) {
    for (storage::Database* database : databases_.All()) {
        auto found = database->Read([&](storage::Connection& connection) {
            return connection.Find<Message>("where id=? and user=?", id, user);
        });
        if (!found) continue;
        if (found->status != Message::kRead) SetMessagesRead(user, std::vector{id});
        found->status = Message::kRead;
        return found;
    }
    return std::nullopt;
}

void Messages::SetMessagesRead(const std::string& user, const std::optional<std::vector<std::int64_t>>& ids) {
    ForEachId(databases_, ids, [&](storage::Connection& connection, const std::string& narrower, std::int64_t id) {
        const std::string where = "status=? where user=? and status=?" + narrower;
        if (id == 0) connection.Update<Message>(where, Message::kRead, user, Message::kUnread);
        else connection.Update<Message>(where, Message::kRead, user, Message::kUnread, id);
    });
}

void Messages::DeleteMessages(const std::string& user, const std::optional<std::vector<std::int64_t>>& ids) {
    ForEachId(databases_, ids, [&](storage::Connection& connection, const std::string& narrower, std::int64_t id) {
        if (id == 0) connection.Delete<Message>("where user=?", user);
        else connection.Delete<Message>("where user=?" + narrower, user, id);
    });
}

}  // namespace accounts
