/*
 * Keeps conversations as rows whose ids give their order, with the pictures that belong to
 * questions. New rows from Add and Replace pass through AddAll, which can cut off an old end of
 * the conversation in the same transaction. Summaries don't delete what they stand for:
 * AddSummaryMessage sets `summarized` on the older rows, GetActiveAgentMessages leaves these out,
 * and Cut clears the mark when the summary goes. CheckLastQuestion guards late answers and
 * pictures.
 */
#include "agents/sessions/agent_messages.h"

#include <algorithm>
#include <limits>

#include "base/reason.h"
#include "base/text/utf8.h"

namespace agents {
namespace {

// Also used for a limit out of range: 501 gives a page of 50, not of 500.
constexpr std::int64_t kUsualPage = 50;
constexpr std::int64_t kMaxPage = 500;
// The length of the column tool_name in schema.cpp; the two must stay equal.
constexpr std::size_t kMaxToolName = 100;

// Deletes the rows from `first` on that come before `end`, and brings back those whose summary goes.
std::int64_t Cut(storage::Connection& connection, const std::string& session, std::int64_t first, std::int64_t end) {
    const std::int64_t count =
        connection.Delete<AgentMessage>("where session_id=? and id>=? and id<?", session, first, end);
    // A picture carries the id of its question, so the same range finds those that go with the
    // deleted rows.
    connection.Delete<AgentPicture>("where session_id=? and question>=? and question<?", session, first, end);
    // Must come after the deletion, so that it finds the last summary still left. If there is
    // none, max(id) is null and 0 stands in, which brings back every row of the session.
    const auto summary = connection.Value<std::int64_t>(
        "select max(id) from agent_message where session_id=? and is_summary=1", session);
    // Say summary 5 stands for rows 1 to 4, and summary 9 for 5 to 8. Cutting from 9 leaves 5 as
    // the last summary: rows 5 to 8 are active again, while 1 to 4 stay hidden behind 5.
    connection.Update<AgentMessage>("summarized=0 where session_id=? and id>=? and summarized=1", session,
                                    summary.value_or(0));
    return count;
}

// Another process may have gone on with the conversation while this one was frozen.
void CheckLastQuestion(storage::Connection& connection, const std::string& session, std::int64_t question) {
    // A session without any question gives nothing here, which is unequal to every id and so
    // throws too.
    const auto last = connection.Value<std::int64_t>(
        "select id from agent_message where session_id=? and `role`='user' order by id desc limit 1", session);
    if (last != question) base::ThrowInvalid("the conversation has gone on without this answer");
}

}  // namespace

AgentMessage AgentMessages::Add(AgentMessage row) { return Replace(0, std::move(row)); }

// Rows that already have a uid keep it. A caller can so give uids once and hand the same rows to
// AddAll again after a failure.
void AgentMessages::GiveUids(std::vector<AgentMessage>& rows) {
    for (AgentMessage& row : rows)
        if (row.uid.empty()) row.uid = uids_.GenerateUid();
}

// With `first` or `question` given, there must be at least one row, and all must be of one
// session: only the first row is asked for it.
std::vector<AgentMessage> AgentMessages::AddAll(std::vector<AgentMessage> rows, std::int64_t first,
                                                std::int64_t question) {
    // Done before the first try: the catch below can only find the rows again by uids known on
    // this side.
    GiveUids(rows);
    for (AgentMessage& row : rows) row.toolName = base::FirstCharacters(row.toolName, kMaxToolName);
    try {
        return databases_.Main().Write([&](storage::Connection& connection) {
            // Works on a copy, so `rows` stays as it was given for the catch below.
            std::vector<AgentMessage> stored = rows;
            for (AgentMessage& row : stored) connection.Insert(row);
            // The new rows are already in the table, so with `question` given none of them may be
            // a user's: it would itself be the last question. Throwing from here undoes the
            // inserts.
            if (question > 0) CheckLastQuestion(connection, stored.front().sessionId, question);
            // Ends before the first new row. With `first` 12 and new rows 20 and 21, rows 12 to 19
            // of the session go.
            if (first > 0) Cut(connection, stored.front().sessionId, first, stored.front().id);
            return stored;
        });
    } catch (const storage::DuplicateKey&) {
        // An earlier try had succeeded, but its answer was lost.
        return databases_.Main().Read([&](storage::Connection& connection) {
            // Rows are stored all or none, so one that exists means that all do. If one were
            // missing after all, value() would throw.
            for (AgentMessage& row : rows) row = connection.Find<AgentMessage>("where uid=?", row.uid).value();
            return rows;
        });
    }
}

AgentMessage AgentMessages::Replace(std::int64_t first, AgentMessage row) {
    std::vector<AgentMessage> rows;
    // Moved in on its own, as an initializer list would copy the row with all its text.
    rows.push_back(std::move(row));
    return std::move(AddAll(std::move(rows), first).front());
}

void AgentMessages::UpdateAgentMessageMetadata(const std::string& uid, const std::string& metadata) {
    if (uid.empty()) return;
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Update<AgentMessage>("metadata=? where uid=?", metadata, uid);
    });
}

void AgentMessages::UpdateAgentToolMessage(const std::string& uid, const std::string& arguments,
                                           const std::string& result, const std::string& metadata) {
    if (uid.empty()) return;
    databases_.Main().Write([&](storage::Connection& connection) {
        // The result is bound twice, since content repeats tool_result for a tool's row; keep both
        // the same.
        connection.Update<AgentMessage>("tool_args=?, tool_result=?, content=?, metadata=? where uid=?", arguments,
                                        result, result, metadata, uid);
    });
}

// A summary is itself a row with summarized=0, so it is among these. It gets its id when it is
// stored and therefore comes behind rows after `last_id` that are still active.
std::vector<AgentMessage> AgentMessages::GetActiveAgentMessages(const std::string& session) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<AgentMessage>("where session_id=? and summarized=0 order by id", session);
    });
}

void AgentMessages::AddSummaryMessage(const std::string& session, const std::string& summary, std::int64_t last_id) {
    const std::string uid = uids_.GenerateUid();
    databases_.Main().Write([&](storage::Connection& connection) {
        // An earlier summary up to `last_id` is marked too, so the new text must also cover what
        // that one said. Marking and inserting share one transaction, or rows could vanish from
        // the active ones with nothing in their place.
        connection.Update<AgentMessage>("summarized=1 where session_id=? and id<=? and summarized=0", session, last_id);
        AgentMessage row{.uid = uid, .sessionId = session, .role = "summary", .content = summary, .isSummary = 1};
        connection.Insert(row);
    });
}

std::vector<AgentMessage> AgentMessages::GetAllAgentMessages(const std::string& session) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<AgentMessage>("where session_id=? order by id", session);
    });
}

// The pattern goes to SQL as it is: % and _ in it are wildcards unless the caller escapes them.
std::vector<std::string> AgentMessages::GetToolResults(const std::string& session, std::string_view like) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::string>(
            "select tool_result from agent_message where session_id=? and tool_result like ? order by id", session,
            like);
    });
}

AgentMessages::Page AgentMessages::GetAgentMessagesPage(const std::string& session, std::int64_t before_id,
                                                        std::int64_t limit) {
    if (limit < 1 || limit > kMaxPage) limit = kUsualPage;
    Page page;
    page.list = databases_.Main().Read([&](storage::Connection& connection) {
        // Asks for one row more than the page holds, to learn whether older ones exist without
        // counting. `before_id` is bound twice: below 1 it lifts the limit on ids, else it sets
        // it.
        return connection.Select<AgentMessage>("where session_id=? and (?<1 or id<?) order by id desc limit ?", session,
                                               before_id, before_id, limit + 1);
    });
    page.hasMore = std::ssize(page.list) > limit;
    // The extra row is the oldest and still stands last, so it must go before the list is turned
    // round. With a limit of 50 and 51 rows found, the newest 50 remain.
    if (page.hasMore) page.list.pop_back();
    std::ranges::reverse(page.list);
    return page;
}

std::vector<AgentMessage> AgentMessages::GetAgentMessagesFrom(const std::string& session, std::int64_t id) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Select<AgentMessage>("where session_id=? and id>=? order by id", session, id);
    });
}

void AgentMessages::CheckUserMessage(const std::string& session, std::int64_t id, std::int64_t last_seen) {
    // Both answers come from one Read, and the errors are thrown after it. `newer` counts only the
    // user's messages: with `last_seen` 30, an answer with id 31 doesn't matter, but a question
    // with id 34 does.
    const auto [row, newer] = databases_.Main().Read([&](storage::Connection& connection) {
        return std::pair(
            connection.Find<AgentMessage>("where session_id=? and id=?", session, id),
            connection.Count<AgentMessage>("where session_id=? and `role`='user' and id>?", session, last_seen));
    });
    if (!row) base::ThrowInvalid("message not found", base::OnPages("agent.message_gone"));
    if (row->role != "user") base::ThrowInvalid("only user message can be edited");
    if (last_seen > 0 && newer > 0)
        base::ThrowInvalid("there are newer messages in this session", base::OnPages("agent.said_meanwhile"));
}

void AgentMessages::AddPicture(AgentPicture picture) {
    try {
        databases_.Main().Write([&](storage::Connection& connection) {
            // Comes before the insert, so a repeated try throws once a newer question is there,
            // even if the picture had been stored.
            CheckLastQuestion(connection, picture.sessionId, picture.question);
            connection.Insert(picture);
        });
    } catch (const storage::DuplicateKey&) {
        // An earlier try had succeeded, but its answer was lost.
    }
}

std::optional<AgentPicture> AgentMessages::GetPicture(const std::string& uid) {
    return databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Find<AgentPicture>("where uid=?", uid); });
}

// The number returned counts messages only, not the pictures deleted with them.
std::int64_t AgentMessages::ClearAgentMessages(const std::string& session) {
    return databases_.Main().Write([&](storage::Connection& connection) {
        connection.Delete<AgentPicture>("where session_id=?", session);
        return connection.Delete<AgentMessage>("where session_id=?", session);
    });
}

std::int64_t AgentMessages::DeleteAgentMessagesFrom(const std::string& session, std::int64_t id) {
    return databases_.Main().Write([&](storage::Connection& connection) {
        // The end is exclusive, so the largest number stands for "to the end of the session".
        return Cut(connection, session, id, std::numeric_limits<std::int64_t>::max());
    });
}

}  // namespace agents
