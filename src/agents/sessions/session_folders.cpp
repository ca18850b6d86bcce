/*
 * Keeps people's session folders, ordered by a number that counts separately for each person and
 * project. A session points to its folder by folder_uid, and an empty one means that it lies in
 * none. Names pass through NameOf both when they are stored and when they are compared, so the two
 * forms always match.
 */
#include "agents/sessions/session_folders.h"

#include "base/text/utf8.h"
#include "base/text/values.h"

namespace agents {
namespace {

constexpr std::size_t kMaxName = 100;

// Trimmed before it is cut, so that blanks in front don't use up any of the 100 characters. A name
// of blanks alone becomes empty.
std::string NameOf(std::string_view text) { return std::string(base::FirstCharacters(base::Trim(text), kMaxName)); }

}  // namespace

AgentSessionFolder SessionFolders::CreateAgentSessionFolderWithSource(AgentSessionFolder folder) {
    folder.uid = uids_.GenerateUid();
    folder.name = NameOf(folder.name);
    return databases_.Main().Write([&folder](storage::Connection& connection) {
        AgentSessionFolder stored = folder;
        // Read in the same Write as the insert that depends on it.
        const auto last = connection.Value<std::int64_t>(
            "select max(sort_order) from agent_session_folder where `user`=? and project=?", stored.user,
            stored.project);
        // Without any folder the maximum is null and the first one gets 0. After 0, 1 and 4 comes
        // 5; gaps don't matter, as only the order counts.
        stored.sortOrder = last ? *last + 1 : 0;
        connection.Insert(stored);
        return stored;
    });
}

std::vector<AgentSessionFolder> SessionFolders::GetAgentSessionFolders(const std::string& user,
                                                                       const std::string& project) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        // Folders with the same number follow in the order of their ids.
        return connection.Select<AgentSessionFolder>("where `user`=? and project=? order by sort_order, id", user,
                                                     project);
    });
}

std::optional<AgentSessionFolder> SessionFolders::GetAgentSessionFolderByUid(const std::string& uid,
                                                                             const std::string& user) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        // A folder of another person is not found; the project isn't compared here.
        return connection.Find<AgentSessionFolder>("where uid=? and `user`=?", uid, user);
    });
}

void SessionFolders::UpdateAgentSessionFolderName(const std::string& uid, const std::string& name) {
    const std::string stored = NameOf(name);
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Update<AgentSessionFolder>("name=? where uid=?", stored, uid);
    });
}

void SessionFolders::ReplaceName(const std::string& uid, const std::string& former, const std::string& name) {
    const std::string stored = NameOf(name);
    // The former name is shortened like the stored one, or else " Reports " would never match the
    // row that says "Reports".
    const std::string replaced = NameOf(former);
    databases_.Main().Write([&](storage::Connection& connection) {
        // If the name has changed meanwhile, no row matches and nothing happens. Test and change
        // are one statement.
        connection.Update<AgentSessionFolder>("name=? where uid=? and name=?", stored, uid, replaced);
    });
}

void SessionFolders::DeleteAgentSessionFolder(const std::string& uid) {
    // Both statements share one Write, so that no session is left pointing to a folder that is
    // gone.
    databases_.Main().Write([&](storage::Connection& connection) {
        // Not through Update: the sessions keep their places in the list.
        connection.Execute("update agent_session set folder_uid='' where folder_uid=?", uid);
        connection.Delete<AgentSessionFolder>("where uid=?", uid);
    });
}

std::vector<std::string> SessionFolders::SessionsIn(const std::string& uid) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        // Deleted and archived sessions are left out. The order is that of the ids, not that of
        // the last use as in the list of sessions.
        return connection.List<std::string>(
            "select uid from agent_session where folder_uid=? and status=? and archived=0 order by id", uid,
            AgentSession::kActive);
    });
}

}  // namespace agents
