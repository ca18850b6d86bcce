/*
 * Describes to the storage layer how the records of the agents are kept: for each type a table
 * name, the lengths of its bounded text columns and its indexes. Tables gathers these layouts into
 * one list through storage::TableOf. Columns that refer to the same thing have the same length in
 * all tables: 32 for the uid of an agent or session, 100 for users and projects. Whoever widens
 * one must widen the others, or a value that fits in one table won't fit in the next.
 */
#include "agents/schema.h"

#include "agents/cards/agent_card.h"
#include "agents/sessions/agent_message.h"
#include "agents/sessions/agent_picture.h"
#include "agents/sessions/agent_session.h"
#include "agents/tasks/scheduled_task.h"
#include "agents/tracing/agent_trace.h"

namespace agents {

// agent_owner begins with the project, so it serves a search by project alone as well as one by
// project and user. parent_agent_uid has an index of its own because agent_owner doesn't help to
// find the children of an agent.
storage::Layout AgentCard::Table() {
    return {.table = "agent",
            .lengths = {{"uid", 32}, {"user_id", 100}, {"project_id", 100}, {"parent_agent_uid", 32}},
            .indexed = {"parent_agent_uid"},
            .indexes = {storage::Unique("agent_uniq", {"uid"}), {"agent_owner", {"project_id", "user_id"}}}};
}

// The columns of agent_session_list go from user to update_at. Once the first four are given, rows
// can be read in the order of update_at without sorting; a search that leaves out the user can't
// make good use of it.
storage::Layout AgentSession::Table() {
    return {.table = "agent_session",
            .lengths = {{"uid", 32},
                        {"user", 100},
                        {"project", 100},
                        {"status", 20},
                        {"agent_uid", 32},
                        {"source", 30},
                        {"source_uid", 64},
                        {"folder_uid", 32}},
            .indexed = {"folder_uid", "source_uid"},
            .indexes = {storage::Unique("agent_session_uniq", {"uid"}),
                        {"agent_session_list", {"user", "project", "status", "archived", "update_at"}}}};
}

// The source columns are as long as those of AgentSession, so the same values fit in both.
storage::Layout AgentSessionFolder::Table() {
    return {
        .table = "agent_session_folder",
        .lengths = {{"uid", 32}, {"user", 100}, {"project", 100}, {"name", 100}, {"source", 30}, {"source_uid", 64}},
        .indexes = {storage::Unique("agent_session_folder_uniq", {"uid"}),
                    {"agent_session_folder_list", {"user", "project"}}}};
}

// AddAll relies on the unique uid: storing a row again fails as DuplicateKey instead of doubling
// it. The length of tool_name equals kMaxToolName in agent_messages.cpp, which cuts names to fit,
// so change them together. agent_message_session serves reading a session in the order of its ids.
storage::Layout AgentMessage::Table() {
    return {
        .table = "agent_message",
        .lengths = {{"uid", 32}, {"session_id", 32}, {"role", 20}, {"tool_name", 100}},
        .indexes = {storage::Unique("agent_message_uniq", {"uid"}), {"agent_message_session", {"session_id", "id"}}}};
}

// AddPicture relies on the unique uid in the same way. The second index serves deleting the
// pictures of a range of questions when a conversation is cut.
storage::Layout AgentPicture::Table() {
    return {.table = "agent_picture",
            .lengths = {{"uid", 32}, {"session_id", 32}},
            .indexes = {storage::Unique("agent_picture_uniq", {"uid"}),
                        {"agent_picture_session", {"session_id", "question"}}}};
}

// agent_trace_list finds a project's traces within a span of time. The index on started_at alone
// is for searches by time that name no project, which the longer one can't serve well.
storage::Layout AgentTrace::Table() {
    return {.table = "agent_trace",
            .lengths = {{"uid", 32},
                        {"session_id", 32},
                        {"source", 30},
                        {"source_uid", 64},
                        {"agent_uid", 32},
                        {"execution_uid", 64},
                        {"node_key", 100},
                        {"user", 100},
                        {"project", 100},
                        {"product", 50},
                        {"status", 20},
                        {"stop_reason", 30}},
            .indexed = {"started_at", "session_id", "execution_uid", "status"},
            .indexes = {storage::Unique("agent_trace_uniq", {"uid"}),
                        {"agent_trace_list", {"project", "started_at", "session_id", "execution_uid"}}}};
}

// With trace_uid before seq, the spans of one trace can be read in their order straight from the
// index.
storage::Layout AgentTraceSpan::Table() {
    return {.table = "agent_trace_span",
            .lengths = {{"uid", 32}, {"trace_uid", 32}, {"parent_uid", 32}, {"type", 20}, {"status", 20}},
            .indexes = {storage::Unique("agent_trace_span_uniq", {"uid"}),
                        {"agent_trace_span_trace", {"trace_uid", "seq"}}}};
}

// Indexed by trace and by span separately, so calls can be found from either without knowing the
// other.
storage::Layout AgentTraceLLMCall::Table() {
    return {.table = "agent_trace_llm_call",
            .lengths = {{"uid", 32}, {"trace_uid", 32}, {"span_uid", 32}, {"encoding", 10}},
            .indexed = {"trace_uid", "span_uid"},
            .indexes = {storage::Unique("agent_trace_llm_call_uniq", {"uid"})}};
}

// next_run_at has its own index, so tasks can be found by time across all owners;
// agent_scheduled_task_owner only helps when the project is known.
storage::Layout AgentScheduledTask::Table() {
    return {.table = "agent_scheduled_task",
            .lengths = {{"uid", 32},
                        {"project", 100},
                        {"user_id", 100},
                        {"name", 200},
                        {"schedule_type", 20},
                        {"day_time", 5},
                        {"weekdays", 20},
                        {"month_days", 100},
                        {"lang", 20},
                        {"time_zone", 64},
                        {"last_status", 20},
                        {"agent_uid", 32},
                        {"last_session_uid", 32},
                        {"folder_uid", 32}},
            .indexed = {"next_run_at", "agent_uid"},
            .indexes = {storage::Unique("agent_scheduled_task_uniq", {"uid"}),
                        {"agent_scheduled_task_owner", {"project", "user_id"}}}};
}

// The index on task_uid and id gives the runs of one task in the order they were stored, while
// that on status finds runs whatever their task.
storage::Layout AgentScheduledTaskRun::Table() {
    return {.table = "agent_scheduled_task_run",
            .lengths = {{"uid", 32},
                        {"task_uid", 32},
                        {"agent_uid", 32},
                        {"trigger_type", 20},
                        {"status", 20},
                        {"session_uid", 32}},
            .indexed = {"status"},
            .indexes = {storage::Unique("agent_scheduled_task_run_uniq", {"uid"}),
                        {"agent_scheduled_task_run_task", {"task_uid", "id"}}}};
}

// A new record type needs both its Table() above and an entry here: without the entry its layout
// isn't in the list that callers get.
std::vector<storage::Table> Tables() {
    return {storage::TableOf<AgentCard>(),          storage::TableOf<AgentSession>(),
            storage::TableOf<AgentSessionFolder>(), storage::TableOf<AgentMessage>(),
            storage::TableOf<AgentPicture>(),       storage::TableOf<AgentTrace>(),
            storage::TableOf<AgentTraceSpan>(),     storage::TableOf<AgentTraceLLMCall>(),
            storage::TableOf<AgentScheduledTask>(), storage::TableOf<AgentScheduledTaskRun>()};
}

}  // namespace agents
