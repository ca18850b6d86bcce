#include "accounts/messages/messages.h"

#include <fmt/chrono.h>
#include <fmt/ranges.h>

#include "accounts/page_of_all.h"
#include "accounts/projects/projects.h"
#include "base/crypto/crypto.h"

namespace accounts {
namespace {

const std::string kOwned = fmt::format("where user=? and {}", kMayAsk);

std::tm LocalNow() { return fmt::localtime(std::chrono::system_clock::to_time_t(base::Now())); }

Message RowOf(const Notice& notice, const std::tm& now) {
    Message row{.user = notice.user,
                .project = notice.project,
                .title = notice.title,
                .msgType = notice.type,
                .date = notice.isDaily ? fmt::format("{:%Y%m%d}", now) : "",
                .content = notice.content,
                .count = 1,
                .sender = notice.sender,
                .executionUid = notice.executionUid};
    row.md5 = base::MD5(row.project + row.user + row.title + row.content + row.date);
    return row;
}

// Counts the notice if the user has it already. Others may add it at the same moment.
void Store(storage::Connection& connection, Message row) {
    const auto count_up = [&] {
        return connection.Update<Message>("count=count+1 where user=? and md5=? and date=?", row.user, row.md5,
                                          row.date) > 0;
    };
    if (count_up()) return;
    try {
        connection.Insert(row);
    } catch (const storage::DuplicateKey&) {
        count_up();
    }
}

void MarkRead(storage::Connection& connection, const std::string& user, std::int64_t id) {
    connection.Update<Message>("status=? where id=? and user=? and status=?", Message::kRead, id, user,
                               Message::kUnread);
}

}  // namespace

void Messages::Add(storage::Connection& connection, const Notice& notice) {
    Store(connection, RowOf(notice, LocalNow()));
}

void Messages::SetTaskRead(storage::Connection& connection, const std::string& user, std::string_view words) {
    const std::string inside = storage::Containing(words);
    const std::string at_end = inside.substr(0, inside.size() - 1);
    connection.Update<Message>(
        "status=? where user=? and status=? and (title like ? escape '!' or content like ? escape '!')", Message::kRead,
        user, Message::kUnread, inside, at_end);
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
    const std::string silenced = GetSilencedProjects(databases_, user);
    return PageOfAll<Message>(databases_, kOwned + " and (?=0 or status=?)", limit, offset, user, silenced, status,
                              status);
}

std::int64_t Messages::GetUnReadMessageCount(const std::string& user) {
    const auto count = [&](const std::string& silenced) {
        std::int64_t sum = 0;
        for (storage::Database* database : databases_.All())
            sum += database->Read([&](storage::Connection& connection) {
                return connection.Count<Message>(kOwned + " and status=?", user, silenced, Message::kUnread);
            });
        return sum;
    };
    // Every open page asks again and again, mostly for nothing.
    return count("") == 0 ? 0 : count(GetSilencedProjects(databases_, user));
}

std::optional<Message> Messages::GetMessage(const std::string& user, std::int64_t id) {
    for (storage::Database* database : databases_.All()) {
        auto found = database->Read([&](storage::Connection& connection) {
            return connection.Find<Message>("where id=? and user=?", id, user);
        });
        if (!found) continue;
        if (found->status != Message::kRead)
            database->Write([&](storage::Connection& connection) { MarkRead(connection, user, id); });
        found->status = Message::kRead;
        return found;
    }
    return std::nullopt;
}

void Messages::SetMessagesRead(const std::string& user, const Ids& ids) {
    ChangeAll(ids, [&](storage::Connection& connection) {
        if (!ids)
            connection.Update<Message>("status=? where user=? and status=?", Message::kRead, user, Message::kUnread);
        else
            for (const std::int64_t id : *ids) MarkRead(connection, user, id);
    });
}

void Messages::DeleteMessages(const std::string& user, const Ids& ids) {
    ChangeAll(ids, [&](storage::Connection& connection) {
        if (!ids) connection.Delete<Message>("where user=?", user);
        else
            for (const std::int64_t id : *ids) connection.Delete<Message>("where id=? and user=?", id, user);
    });
}

void Messages::ForgetUser(const std::string& name) {
    DeleteMessages(name, std::nullopt);
    OnEach(databases_,
           [&](storage::Database& database) { ReplaceAsker(databases_, database, "message", "sender", name); });
}

void Messages::ForgetRuns(storage::Connection& connection, std::span<const storage::Bound> uids) {
    const std::vector<std::string_view> marks(uids.size(), "?");
    connection.Change(fmt::format("delete from message where execution_uid in ({})", fmt::join(marks, ",")), uids);
}

void Messages::StopLeftWork() {
    const auto exists = [&](const std::string& project) {
        return databases_.Main().Read(
            [&](storage::Connection& connection) { return connection.Count<Project>("where uuid=?", project) > 0; });
    };
    OnEach(databases_, [&](storage::Database& database) {
        const auto projects = database.Read([](storage::Connection& connection) {
            return connection.List<std::string>("select distinct project from message where project<>''");
        });
        for (const std::string& project : projects)
            if (!exists(project))
                database.Write(
                    [&](storage::Connection& connection) { connection.Delete<Message>("where project=?", project); });
    });
}

// A notice's id doesn't tell in which database it lies.
void Messages::ChangeAll(const Ids& ids, const storage::Database::Job& change) {
    if (ids && ids->empty()) return;
    for (storage::Database* database : databases_.All()) database->Write(change);
}

}  // namespace accounts
