/*
 * Clears away what agents have stored for a person or a project that is being deleted. Both Forget
 * methods wait for a session's run to end before they delete it. PassOn has to come before
 * ForgetUser, which deletes every card that still has the person as its owner. The work is spread
 * over many transactions, so a failure on the way leaves the earlier steps done.
 */
#include "agents/deleted_users.h"

#include "agents/cards/agent_card.h"
#include "agents/left_cards.h"
#include "agents/places/work_places.h"
#include "agents/sessions/agent_sessions.h"
#include "agents/sessions/session_runs.h"
#include "agents/tasks/scheduled_task.h"
#include "agents/tracing/delete_traces.h"

namespace agents {

void DeletedUsers::PassOn(storage::Connection& connection) { PassOnCards(connection); }

void DeletedUsers::ForgetUser(const std::string& name) {
    const auto list = [&](const char* sql) {
        return databases_.Main().Read(
            [&](storage::Connection& connection) { return connection.List<std::string>(sql, name); });
    };
    // Only active sessions are awaited and deleted, while the projects below are taken from
    // sessions of any status.
    const auto sessions = list("select uid from agent_session where `user`=? and status='active'");
    // Agents that are about to end would still write messages and files.
    for (const std::string& uid : sessions) runs_.AwaitEnd(uid);
    // A project may have a folder of that name which is nobody's, but not where this person's agents have worked.
    for (const std::string& project : list("select distinct project from agent_session where `user`=?"))
        places_.RemoveMemberFolder(project, name);
    // Comes after the folders, because the list of projects is read from the sessions.
    for (const std::string& uid : sessions) sessions_.DeleteAgentSession(uid);
    // Those that have not passed on, also in projects that are gone with the account.
    const auto cards = databases_.Main().Read(
        [&](storage::Connection& connection) { return connection.Select<AgentCard>("where user_id=?", name); });
    // The rows tell where the folders are. They are deleted afterwards, so they are still there if
    // this throws.
    for (const AgentCard& card : cards) places_.RemoveAgentFolder(card.projectId, card.uid);
    databases_.Main().Write([&](storage::Connection& connection) {
        // Asks for the owner again, as a card may have passed to somebody else since it was read.
        for (const AgentCard& card : cards) connection.Delete<AgentCard>("where id=? and user_id=?", card.id, name);
        connection.Delete<AgentSessionFolder>("where `user`=?", name);
        // Runs are found through their tasks, so they must go before them.
        connection.Delete<AgentScheduledTaskRun>(
            "where task_uid in (select uid from agent_scheduled_task where user_id=?)", name);
        connection.Delete<AgentScheduledTask>("where user_id=?", name);
    });
}

bool DeletedUsers::ForgetProject(const std::string& project, const std::stop_token& stop) {
    const auto list = [&](const char* sql) {
        return databases_.Main().Read(
            [&](storage::Connection& connection) { return connection.List<std::string>(sql, project); });
    };
    for (const std::string& uid : list("select uid from agent_session where project=? and status='active'")) {
        // Looked at between two sessions, so one that has been started is finished. False tells
        // the caller that something is left.
        if (stop.stop_requested()) return false;
        runs_.AwaitEnd(uid);
        sessions_.DeleteAgentSession(uid);
    }
    for (const std::string& uid : list("select uid from agent_trace where project=?")) {
        if (stop.stop_requested()) return false;
        databases_.Main().Write([&](storage::Connection& connection) { DeleteTrace(connection, uid); });
    }
    // The runs know their project only through the tasks, which must therefore still exist here.
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Delete<AgentScheduledTaskRun>(
            "where task_uid in (select uid from agent_scheduled_task where project=?)", project);
    });
    return true;
}

}  // namespace agents
