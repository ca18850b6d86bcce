/*
 * Keeps the rows of chats in llm_chat_history, in the database of their project. A conversation is
 * a project, workflow, app instance, user and bot type, and its rows fall into sessions. No
 * session is deleted when it ends: one of its rows gets is_session_finish=1, and LastEnd and
 * SelectActive work out from this what still counts. Summaries work alike, as the rows that they
 * replace are only marked as summarized. Methods that need the latest rows select them by
 * descending order with a limit and turn them round afterwards.
 */
#include "ai/history/chat_history.h"

#include <fmt/format.h>

#include <algorithm>
#include <limits>
#include <optional>

namespace ai {
namespace {

using Rows = std::vector<LLMChatHistory>;

constexpr std::int64_t kMaxRows = 500;
constexpr std::int64_t kUsualRows = 200;
// Bound to "limit ?" when all rows are wanted, so that one statement serves both cases.
constexpr std::int64_t kNoLimit = std::numeric_limits<std::int64_t>::max();

// A limit out of range gives the usual number, not the nearest bound: 500 stays 500, but 501 and 0
// both become 200.
std::int64_t RowsFor(std::int64_t limit) { return limit >= 1 && limit <= kMaxRows ? limit : kUsualRows; }

Rows OldestFirst(Rows newest_first) {
    std::reverse(newest_first.begin(), newest_first.end());
    return newest_first;
}

// Has five placeholders, so each statement that uses it must bind project, workflowId, appInstId,
// userId and botType first and in this order.
constexpr std::string_view kOfConversation =
    "project=? and workflow_id=? and app_inst_id=? and user_id=? and bot_type=? ";

// Left open on purpose: the statement adds a condition on "other" and closes the bracket.
constexpr std::string_view kOfSameSession =
    "select 1 from llm_chat_history as other where other.session_id=llm_chat_history.session_id and";

// The row that ended the session before. A session ends once: what a run says late can't end the next one. In this
// order an index leads to it, however much was said.
std::int64_t LastEnd(storage::Connection& connection, const Conversation& conversation) {
    // A finish row is passed over when its session has an earlier one. If session A ends at id 10
    // and a late row ends it again at 25, the result is 10, and a session B that began at 11 stays
    // active. Without any end the result is 0, which excludes no positive id.
    return connection
        .Value<std::int64_t>(fmt::format("select id from llm_chat_history where {} and is_session_finish=1 and not "
                                         "exists ({} other.id<llm_chat_history.id and other.is_session_finish=1) "
                                         "order by create_at desc, id desc limit 1",
                                         kOfConversation, kOfSameSession),
                             conversation.project, conversation.workflowId, conversation.appInstId, conversation.userId,
                             conversation.botType)
        .value_or(0);
}

// The rows of the conversation that belong to no ended session, also none that a run has added late.
template <class... Values>
Rows SelectActive(storage::Connection& connection, const Conversation& conversation, std::string_view rest,
                  const Values&... values) {
    // Bound twice below, for the row itself and for its session. With an end at 40, row 45 is left
    // out if its session has an unfinished row 38, since that session began before the end. A
    // session that starts at 41 is kept.
    const std::int64_t end = LastEnd(connection, conversation);
    // The text in "rest" comes last in the statement, so its values are bound after all the
    // others.
    return connection.Select<LLMChatHistory>(
        fmt::format("where {0} and id>? and is_session_finish=0 and not exists ({1} other.is_session_finish=1) "
                    "and not exists ({1} other.is_session_finish=0 and other.id<=?) {2}",
                    kOfConversation, kOfSameSession, rest),
        conversation.project, conversation.workflowId, conversation.appInstId, conversation.userId,
        conversation.botType, end, end, values...);
}

// Looks across ended sessions too, unlike SelectActive, so the row found may be the very one that
// ended a session.
std::optional<LLMChatHistory> FindNewest(storage::Connection& connection, const Conversation& conversation) {
    // A summary never stands for the newest ones.
    return connection.Find<LLMChatHistory>(
        fmt::format("where {} and summarized=0 order by id desc limit 1", kOfConversation), conversation.project,
        conversation.workflowId, conversation.appInstId, conversation.userId, conversation.botType);
}

// Of a session with 250 rows that have content, the first 50 are left out, as the newest count.
Rows SelectSession(storage::Connection& connection, const std::string& id) {
    return OldestFirst(connection.Select<LLMChatHistory>("where session_id=? and content<>'' order by id desc limit ?",
                                                         id, kUsualRows));
}

// A question stops waiting when its session ends or when its age reaches kAnswerTime exactly.
// GetOpenQuestions has the same time limit in its SQL, so the two must change together.
bool WaitsForAnswer(const LLMChatHistory& newest) {
    return newest.msgType == kQuestion && !newest.isSessionFinish && base::Now() - newest.createAt < kAnswerTime;
}

}  // namespace

// The row's project chooses the database and must be set. The lambda has a copy of its own, which
// would be const in there without "mutable".
std::int64_t ChatHistory::AddLLMChatHistory(LLMChatHistory row) {
    return databases_.OfProject(row.project).Write([row](storage::Connection& connection) mutable {
        return connection.Insert(row);
    });
}

void ChatHistory::DeleteLLMChatHistory(const std::string& project, std::int64_t id) {
    databases_.OfProject(project).Write([&](storage::Connection& connection) {
        connection.Delete<LLMChatHistory>("where project=? and id=?", project, id);
    });
}

// Rows with the role "user" stay, the results of tools among them, and so does a row that ended a
// session. Afterwards the run can count as one without an answer in GetUnanswered.
void ChatHistory::ForgetAnswers(const std::string& project, const std::string& execution_uid) {
    databases_.OfProject(project).Write([&](storage::Connection& connection) {
        connection.Delete<LLMChatHistory>(
            "where execution_uid=? and project=? and is_session_finish=0 and role='assistant'", execution_uid, project);
    });
}

Rows ChatHistory::GetLlmChatHistoryList(const Conversation& conversation, std::int64_t limit,
                                        std::chrono::minutes age) {
    return databases_.OfProject(conversation.project).Read([&](storage::Connection& connection) {
        // Needed for two decisions: from when the age counts, and whether steps are added to the
        // limit. For a question of 10:00 that still waits at 10:30, an age of 20 minutes reaches
        // back to 9:40 instead of 10:10.
        const Rows newest = SelectActive(connection, conversation, "and summarized=0 order by id desc limit 1");
        // The time in which nobody answers a question doesn't count.
        const base::Time now =
            !newest.empty() && WaitsForAnswer(newest.front()) ? newest.front().createAt : base::Now();
        // Nor do the steps of a run without an answer, and the questions since: what the model doesn't read, it would
        // do again.
        std::int64_t steps = 0;
        if (!newest.empty() && newest.front().role == "user") {
            // Finds the latest row that is an answer or the result of a tool, passing over plain
            // questions. If it is an answer, nothing was left undone and steps stays 0.
            const Rows last =
                SelectActive(connection, conversation, "and (role='assistant' or log<>'') order by id desc limit 1");
            // Counts from the first row of that run to the end of the session. If the run began at
            // id 50 and a new question has id 58, with all nine rows in this session and none
            // empty, steps is 9 and a limit of 10 becomes 19. Without an executionUid the run
            // can't be told apart, so nothing is added.
            if (!last.empty() && last.front().role == "user" && !last.front().executionUid.empty())
                steps = connection.Count<LLMChatHistory>(
                    "where session_id=? and content<>'' and id>=(select min(id) from llm_chat_history "
                    "where execution_uid=? and session_id=?)",
                    last.front().sessionId, last.front().executionUid, last.front().sessionId);
        }
        // Summarized rows are not left out here, unlike in GetActiveLLMChatHistory. A limit of 0
        // or less means all rows within the age.
        return OldestFirst(SelectActive(connection, conversation,
                                        "and content<>'' and create_at>=? order by create_at desc, id desc limit ?",
                                        now - age, limit > 0 ? limit + steps : kNoLimit));
    });
}

// Has neither a limit nor an age. Rows that AddLLMChatSummary has marked drop out.
Rows ChatHistory::GetActiveLLMChatHistory(const Conversation& conversation) {
    return databases_.OfProject(conversation.project).Read([&](storage::Connection& connection) {
        return SelectActive(connection, conversation, "and content<>'' and summarized=0 order by id");
    });
}

Rows ChatHistory::GetOpenQuestion(const Conversation& conversation) {
    return databases_.OfProject(conversation.project).Read([&](storage::Connection& connection) -> Rows {
        const auto newest = FindNewest(connection, conversation);
        // The newest row decides alone: once anything follows the question, it is no longer open.
        if (!newest || !WaitsForAnswer(*newest)) return {};
        return SelectSession(connection, newest->sessionId);
    });
}

Rows ChatHistory::GetUnanswered(const Conversation& conversation, const std::string& execution_uid) {
    return databases_.OfProject(conversation.project).Read([&](storage::Connection& connection) -> Rows {
        // With a uid, the last row of that run counts, even if the conversation has gone on since.
        // User and bot type are not compared then.
        const auto newest = execution_uid.empty() ? FindNewest(connection, conversation)
                                                  : connection.Find<LLMChatHistory>(
                                                        "where execution_uid=? and project=? and workflow_id=? and "
                                                        "app_inst_id=? order by id desc limit 1",
                                                        execution_uid, conversation.project, conversation.workflowId,
                                                        conversation.appInstId);
        // A last row by the user means that the model hasn't spoken after it, be it a question or
        // the result of a tool.
        if (!newest || newest->role != "user" || base::Now() - newest->createAt >= kAnswerTime) return {};
        Rows rows = SelectSession(connection, newest->sessionId);
        // The results of tools are a user's words, too, and name their tool in the log.
        const bool has_done_something =
            std::ranges::any_of(rows, [](const auto& row) { return row.role == "user" && !row.log.empty(); });
        // A question without any result of a tool among the rows read gives an empty list.
        return has_done_something ? rows : Rows();
    });
}

// Replaces the rows up to last_id by one summary for GetActiveLLMChatHistory, in all sessions of
// the conversation and not just in session_id.
bool ChatHistory::AddLLMChatSummary(const Conversation& conversation, const std::string& session_id,
                                    const std::string& summary, std::int64_t last_id) {
    return databases_.OfProject(conversation.project).Write([=](storage::Connection& connection) {
        // When no row changes, no summary is added. So a second call with the same last_id returns
        // false instead of storing the summary twice. Earlier summaries are never marked, because
        // of is_summary=0.
        if (connection.Update<LLMChatHistory>(
                fmt::format("summarized=1 where {} and id<=? and summarized=0 and is_summary=0", kOfConversation),
                conversation.project, conversation.workflowId, conversation.appInstId, conversation.userId,
                conversation.botType, last_id) == 0)
            return false;
        LLMChatHistory row;
        // The summary needs all five fields of the conversation, or the queries with
        // kOfConversation wouldn't find it.
        row.project = conversation.project;
        row.workflowId = conversation.workflowId;
        row.appInstId = conversation.appInstId;
        row.userId = conversation.userId;
        row.botType = conversation.botType;
        row.sessionId = session_id;
        row.role = "system";
        row.msgType = "summary";
        row.isSummary = 1;
        row.content = summary;
        // The start of the current day in seconds since the clock's epoch: 90000 would become
        // 86400.
        row.date = std::chrono::duration_cast<std::chrono::seconds>(
                       std::chrono::floor<std::chrono::days>(base::Now()).time_since_epoch())
                       .count();
        connection.Insert(row);
        return true;
    });
}

bool ChatHistory::HasEnded(const Conversation& conversation, const std::string& session_id) {
    return databases_.OfProject(conversation.project).Read([&](storage::Connection& connection) {
        // Follows the rule of SelectActive: a session is over if it has a finish row, or any row
        // at or before the last end. With an end at 40, a session with row 38 has ended even
        // without a finish row of its own. One without rows hasn't.
        return connection.Count<LLMChatHistory>("where session_id=? and (id<=? or is_session_finish=1)", session_id,
                                                LastEnd(connection, conversation)) > 0;
    });
}

Rows ChatHistory::GetOpenQuestions(const std::string& project, const std::string& user_id,
                                   const std::string& bot_type) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        Rows questions = connection.Select<LLMChatHistory>(
            "where project=? and user_id=? and bot_type=? and msg_type=? and is_session_finish=0 and create_at>? "
            "order by id desc",
            project, user_id, bot_type, kQuestion, base::Now() - kAnswerTime);
        // The query spans all workflows and app instances of the user, so each question is checked
        // against its own conversation. Of questions 12 and 15 in the same one only 15 stays, and
        // neither does once row 16 follows.
        std::erase_if(questions, [&](const LLMChatHistory& row) {
            const auto newest = FindNewest(connection, {project, row.workflowId, row.appInstId, user_id, bot_type});
            return !newest || newest->id != row.id;
        });
        return questions;
    });
}

void ChatHistory::SetEndSession(const Conversation& conversation) {
    databases_.OfProject(conversation.project).Write([=](storage::Connection& connection) {
        // The newest row of all may be a question of a node that remembers nothing else.
        Rows rows = SelectActive(connection, conversation, "and summarized=0 order by id desc limit 1");
        if (auto newest = FindNewest(connection, conversation)) rows.push_back(*std::move(newest));
        // Both rows were read before the first update, which would otherwise hide the active one.
        // Often they are the same row, and setting the flag again changes nothing. One marked row
        // is enough to end a session, as the others are found through its session_id.
        for (const LLMChatHistory& row : rows)
            connection.Update<LLMChatHistory>("is_session_finish=1 where id=?", row.id);
    });
}

// Ended conversations are included, as the flag isn't looked at.
std::vector<Conversation> ChatHistory::ConversationsOf(const std::string& project, const std::string& user_id,
                                                       const std::string& bot_type) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        std::vector<Conversation> conversations;
        const storage::Bound values[] = {std::string_view(project), std::string_view(user_id),
                                         std::string_view(bot_type)};
        // The columns are read by position, so Integer(0) and Text(1) must match the order in the
        // select.
        for (const auto rows = connection.Run("select distinct workflow_id, app_inst_id from llm_chat_history "
                                              "where project=? and user_id=? and bot_type=?",
                                              values);
             rows->Next();)
            conversations.push_back({project, rows->Integer(0), rows->Text(1), user_id, bot_type});
        return conversations;
    });
}

Rows ChatHistory::ListAppChatHistory(const std::string& project, std::int64_t workflow_id,
                                     const std::string& app_inst_id, std::int64_t limit, std::int64_t offset) {
    // Without a workflow and an app instance there is nothing to list, so the database isn't
    // asked.
    if (workflow_id <= 0 || app_inst_id.empty()) return {};
    return databases_.OfProject(project).Read([&](storage::Connection& connection) {
        // Pages count back from the newest row: a limit of 50 with an offset of 50 gives the 51st
        // to 100th newest, oldest first. A negative offset counts as 0.
        return OldestFirst(connection.Select<LLMChatHistory>(
            "where project=? and workflow_id=? and app_inst_id=? and content<>'' order by id desc limit ? offset ?",
            project, workflow_id, app_inst_id, RowsFor(limit), std::max<std::int64_t>(0, offset)));
    });
}

Rows ChatHistory::GetConversationHistory(const std::string& project, const Wanted& wanted, std::int64_t limit,
                                         std::int64_t offset) {
    return databases_.OfProject(project).Read([&](storage::Connection& connection) -> Rows {
        // An empty filter matches every row, which is why each value is bound twice: once for the
        // test against '' and once for the comparison. If all are empty, the newest row of the
        // project is taken.
        const auto newest = connection.Find<LLMChatHistory>(
            "where project=? and (?='' or execution_uid=?) and (?='' or app_inst_id=?) and (?='' or user_id=?) "
            "and (?='' or session_id=?) order by id desc limit 1",
            project, wanted.executionUid, wanted.executionUid, wanted.appInstId, wanted.appInstId, wanted.userId,
            wanted.userId, wanted.sessionId, wanted.sessionId);
        if (!newest) return {};
        // The row found only names the session, which is then read whole, including rows of other
        // runs and rows without content. Pages count from the oldest row here, unlike in
        // ListAppChatHistory.
        return connection.Select<LLMChatHistory>(
            "where project=? and app_inst_id=? and user_id=? and session_id=? order by id limit ? offset ?", project,
            newest->appInstId, newest->userId, newest->sessionId, RowsFor(limit), std::max<std::int64_t>(0, offset));
    });
}

}  // namespace ai
