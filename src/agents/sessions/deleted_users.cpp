/*
 * Removes sessions, folders and scheduled tasks whose owner has no row in `user` any more. It
 * looks for what is left over instead of being told a name, so it can be repeated at will.
 */
#include "agents/sessions/deleted_users.h"

#include "agents/sessions/agent_sessions.h"
#include "agents/tasks/scheduled_task.h"

namespace agents {

void DeletedUsers::Forget() {
    const std::string is_gone = " not in (select name from `user`)";
    const auto sessions = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::string>("select uid from agent_session where status=? and `user`" + is_gone,
                                            AgentSession::kActive);
    });
    // Each session is deleted by itself; after an interruption, the next call finds those still
    // active.
    for (const std::string& uid : sessions) sessions_.DeleteAgentSession(uid);
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Delete<AgentSessionFolder>("where `user`" + is_gone);
        // The runs go first, because they are found through the tasks.
        connection.Delete<AgentScheduledTaskRun>(
            "where task_uid in (select uid from agent_scheduled_task where user_id" + is_gone + ")");
        connection.Delete<AgentScheduledTask>("where user_id" + is_gone);
    });
}

}  // namespace agents
