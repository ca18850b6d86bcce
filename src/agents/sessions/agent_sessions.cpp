/*
 * Stores sessions in the main database and reads them back, each method with its own Read or Write
 * there. Deleting changes the status and keeps the row, so the lookups and the list ask for
 * kActive. The list is ordered by update_at, which a change through Update renews and a plain
 * Execute leaves alone; whoever adds a write chooses between the two. Writes go by uid alone,
 * while GetAgentSessionByUid and the list also compare the person and the project.
 */
#include "agents/sessions/agent_sessions.h"

#include <algorithm>
#include <iterator>
#include <limits>

#include "agents/sessions/agent_message.h"
#include "agents/sessions/agent_picture.h"
#include "agents/tracing/delete_traces.h"
#include "base/log/log.h"

namespace agents {

AgentSession AgentSessions::CreateAgentSessionWithSource(AgentSession session) {
    // A uid that the caller has set is replaced.
    session.uid = uids_.GenerateUid();
    return databases_.Main().Write([&session](storage::Connection& connection) {
        // The insert works on a copy, and the caller gets that copy back as it was stored.
        AgentSession stored = session;
        connection.Insert(stored);
        return stored;
    });
}

std::optional<AgentSession> AgentSessions::GetAgentSession(const std::string& uid) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<AgentSession>("where uid=? and status=?", uid, AgentSession::kActive);
    });
}

std::optional<AgentSession> AgentSessions::GetAgentSessionByUid(const std::string& uid, const std::string& user,
                                                                const std::string& project) {
    auto session = GetAgentSession(uid);
    // A session of somebody else looks just like one that doesn't exist.
    return session && session->user == user && session->project == project ? session : std::nullopt;
}

accounts::Page<AgentSession> AgentSessions::GetAgentSessions(const std::string& user, const std::string& project,
                                                             const Wanted& wanted) {
    // The folder is bound twice: an empty one makes the first half true and lets all folders
    // through. Each query that uses this text must bind the same six values in this order.
    std::string rest = "where `user`=? and project=? and status=? and archived=? and (?='' or folder_uid=?)";
    // The source stands in the text itself, so the scope doesn't change the number of values to
    // bind.
    if (wanted.scope == "chat") rest += " and source<>'scheduled_task'";
    if (wanted.scope == "scheduled") rest += " and source='scheduled_task'";
    // The query always has a limit, so "all" becomes the largest number there is.
    const std::int64_t size = wanted.pageSize > 0 ? wanted.pageSize : std::numeric_limits<std::int64_t>::max();
    // Pages count from 1: page 3 of 20 skips 2 * 20 = 40 rows. Page 0 or less is read as the
    // first, and without a page size nothing is skipped.
    const std::int64_t pages = wanted.page > 1 && wanted.pageSize > 0 ? wanted.page - 1 : 0;
    return databases_.Main().Read([&](storage::Connection& connection) {
        // The total ignores the paging, and with eachFolder it is still one number for all folders
        // together.
        accounts::Page<AgentSession> page{
            .total = connection.Count<AgentSession>(rest, user, project, AgentSession::kActive, wanted.archived,
                                                    wanted.folder, wanted.folder)};
        // What `more` binds comes after the six values of `rest` and before limit and offset, as
        // the placeholders do in the text.
        const auto add = [&](const std::string& more, const auto&... values) {
            // The id decides between sessions with the same time, so that their order is the same
            // for each page.
            std::ranges::move(
                connection.Select<AgentSession>(rest + more + " order by update_at desc, id desc limit ? offset ?",
                                                user, project, AgentSession::kActive, wanted.archived, wanted.folder,
                                                wanted.folder, values..., size, pages * wanted.pageSize),
                std::back_inserter(page.list));
        };
        // With eachFolder, limit and offset hold for each folder by itself: three folders and a
        // page size of 20 give up to 60 sessions. Sessions in no folder form a group of their own,
        // with an empty folder_uid.
        if (!wanted.eachFolder) add("");
        else
            for (const std::string& folder :
                 connection.List<std::string>("select distinct folder_uid from agent_session " + rest, user, project,
                                              AgentSession::kActive, wanted.archived, wanted.folder, wanted.folder))
                add(" and folder_uid=?", folder);
        return page;
    });
}

void AgentSessions::UpdateAgentSessionTime(const std::string& uid) {
    // Setting the uid to itself changes nothing, but it goes through Update and so renews the
    // time.
    databases_.Main().Write(
        [&](storage::Connection& connection) { connection.Update<AgentSession>("uid=? where uid=?", uid, uid); });
}

void AgentSessions::UpdateAgentSessionTitle(const std::string& uid, const std::string& title) {
    databases_.Main().Write([&](storage::Connection& connection) {
        // Clearing the flag keeps a later NameUnnamed from replacing this title.
        connection.Update<AgentSession>("title=?, is_unnamed=? where uid=?", title, false, uid);
    });
}

void AgentSessions::NameUnnamed(const std::string& uid, const std::string& title) {
    databases_.Main().Write([&](storage::Connection& connection) {
        // The flag is tested in the statement that writes, so no other title can slip in between
        // test and write.
        connection.Update<AgentSession>("title=?, is_unnamed=? where uid=? and is_unnamed=?", title, false, uid, true);
    });
}

void AgentSessions::SetAgentSessionArchived(const std::string& uid, bool archived) {
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Update<AgentSession>("archived=? where uid=?", archived, uid);
    });
}

void AgentSessions::UpdateAgentSessionAgent(const std::string& uid, const std::string& agent) {
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Update<AgentSession>("agent_uid=? where uid=?", agent, uid);
    });
}

// Not through Update: filing a session doesn't bring it to the top of the list.
void AgentSessions::UpdateAgentSessionFolder(const std::string& uid, const std::string& folder) {
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Execute("update agent_session set folder_uid=? where uid=?", folder, uid);
    });
}

void AgentSessions::ForgetDeletedTitles() {
    databases_.Main().Write([](storage::Connection& connection) {
        // Titles that are already empty are left out, so a repeated call has no rows to change.
        connection.Execute("update agent_session set title='' where status=? and title<>''", AgentSession::kDeleted);
    });
}

void AgentSessions::DeleteAgentSession(const std::string& uid) {
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Update<AgentSession>("status=?, title='', is_unnamed=? where uid=?", AgentSession::kDeleted, false,
                                        uid);
        // Messages and pictures go in the same Write as the change of status.
        connection.Delete<AgentMessage>("where session_id=?", uid);
        connection.Delete<AgentPicture>("where session_id=?", uid);
    });
    // The session is already deleted here, so a base::Error is only logged, and
    // DeletedUsers::Forget can go on with its next session.
    try {
        DeleteTracesOfSession(databases_, uid);
    } catch (const base::Error& error) {
        base::log::Warning("[agent_session] delete traces of session {}: {} {}", uid, error.what(), error.Cause());
    }
}

}  // namespace agents
