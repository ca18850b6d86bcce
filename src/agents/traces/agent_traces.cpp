#include "agents/traces/agent_traces.h"

#include <algorithm>
#include <unordered_set>

#include "agents/sessions/agent_message.h"
#include "agents/sessions/agent_session.h"
#include "agents/tracing/delete_traces.h"
#include "agents/tracing/payload.h"

namespace agents {
namespace {

using std::chrono::minutes;
using std::chrono::seconds;
using storage::Bound;
using storage::Connection;

constexpr std::int64_t kMaxTraces = 200;  // on a page
constexpr std::int64_t kMaxGroups = 100;
constexpr std::int64_t kMaxOfOne = 500;
constexpr std::int64_t kMaxMessages = 2000;

std::vector<Bound> BoundTo(const std::vector<std::string>& texts) { return {texts.begin(), texts.end()}; }

AgentTraceSessionItem GroupOf(Connection& connection, const TraceCondition& condition, const std::string& session,
                              const std::string& execution) {
    // Through the index of the one that isn't shared by thousands of others.
    const std::string of_group = session.empty() ? " and execution_uid=? and coalesce(session_id,'')=''"
                                                 : " and coalesce(execution_uid,'')=? and session_id=?";
    std::vector<Bound> values = condition.Values({execution});
    if (!session.empty()) values.emplace_back(session);
    const auto rows = connection.Run(
        "select max(agent_uid), max(agent_name), max(source), max(source_uid), max(workflow_name), max(node_name), "
        "count(*), sum(case when status='error' then 1 else 0 end), sum(prompt_tokens+completion_tokens), "
        "max(started_at) from agent_trace " +
            condition.Sql() + of_group,
        values);
    rows->Next();
    return {.key = session.empty() ? "execution:" + execution : "session:" + session,
            .sessionId = session,
            .executionUid = execution,
            .agentUid = rows->Text(0),
            .agentName = rows->Text(1),
            .source = rows->Text(2),
            .sourceUid = rows->Text(3),
            .workflowName = rows->Text(4),
            .nodeName = rows->Text(5),
            .runs = rows->Integer(6),
            .errors = rows->Integer(7),
            .tokens = rows->Integer(8),
            .lastStartedAt = rows->Time(9)};
}

}  // namespace

accounts::Page<AgentTrace> AgentTraces::ListAgentTraces(const AgentTraceFilter& filter) {
    const TraceCondition condition(filter);
    const std::int64_t first = filter.Offset(kMaxTraces);
    const std::int64_t last = first + filter.Size(kMaxTraces);
    return databases_.Main().Read([&](Connection& connection) {
        accounts::Page<AgentTrace> page;
        std::vector<std::int64_t> shown;
        // One pass counts them and finds the page.
        const auto rows = connection.Run(
            "select id from agent_trace " + condition.Sql() + " order by started_at desc, id desc", condition.Values());
        for (; rows->Next(); ++page.total)
            if (page.total >= first && page.total < last) shown.push_back(rows->Integer(0));
        for (const std::int64_t id : shown) page.list.push_back(connection.Find<AgentTrace>("where id=?", id).value());
        return page;
    });
}

accounts::Page<AgentTraceSessionItem> AgentTraces::ListAgentTraceSessions(const AgentTraceFilter& filter) {
    AgentTraceFilter wanted = filter;
    wanted.sessionId.clear();
    wanted.executionUid.clear();
    wanted.nodeKey.clear();
    wanted.workflowId = 0;
    const TraceCondition condition(wanted);
    using Page = accounts::Page<AgentTraceSessionItem>;
    Page page = databases_.Main().Read([&](Connection& connection) {
        // The first trace of a group, from the newest on, gives its place. Grouping and sorting in the database takes
        // several times as long.
        std::unordered_set<std::string> known;
        std::vector<std::pair<std::string, std::string>> shown;
        const std::int64_t first = filter.Offset(kMaxGroups);
        const std::int64_t last = first + filter.Size(kMaxGroups);
        const auto rows = connection.Run("select session_id, execution_uid from agent_trace " + condition.Sql() +
                                             " order by started_at desc, id desc",
                                         condition.Values());
        while (rows->Next()) {
            std::string session = rows->Text(0);
            std::string execution = rows->Text(1);
            if (!known.insert(session + '\n' + execution).second) continue;
            if (std::ssize(known) > first && std::ssize(known) <= last)
                shown.emplace_back(std::move(session), std::move(execution));
        }
        Page found{.total = std::ssize(known)};
        const TraceCondition within(wanted, TraceCondition::Orphans::In);
        for (const auto& [session, execution] : shown)
            found.list.push_back(GroupOf(connection, within, session, execution));
        return found;
    });
    std::vector<std::string> sessions;
    for (const AgentTraceSessionItem& item : page.list) sessions.push_back(item.sessionId);
    const auto titles = GetAgentSessionTitles(sessions, filter.promptsOf);
    for (AgentTraceSessionItem& item : page.list)
        if (const auto title = titles.find(item.sessionId); title != titles.end()) item.title = title->second;
    return page;
}

std::vector<AgentTrace> AgentTraces::ListAgentTracesBySession(const std::string& session, const std::string& project) {
    if (session.empty()) return {};
    return databases_.Main().Read([&](Connection& connection) {
        return connection.Select<AgentTrace>(
            "where session_id=? and project=? order by started_at desc, id desc limit ?", session, project, kMaxOfOne);
    });
}

std::vector<AgentTrace> AgentTraces::ListAgentTracesByExecution(const std::string& execution, const std::string& node,
                                                                const std::string& project) {
    if (execution.empty()) return {};
    auto traces = databases_.Main().Read([&](Connection& connection) {
        return connection.Select<AgentTrace>(
            "where execution_uid=? and project=? and (?='' or node_key=?) order by started_at desc, id desc limit ?",
            execution, project, node, node, kMaxOfOne);
    });
    std::ranges::reverse(traces);
    return traces;
}

std::map<std::string, std::int64_t> AgentTraces::CountAgentTracesByExecutions(
    const std::string& project, const std::vector<std::string>& executions) {
    if (executions.empty()) return {};
    return databases_.Main().Read([&](Connection& connection) {
        std::map<std::string, std::int64_t> counts;
        std::vector<Bound> values = BoundTo(executions);
        std::string sql =
            "select execution_uid, count(*) from agent_trace where execution_uid " + runs::In(executions.size());
        if (!project.empty()) {
            sql += " and project=?";
            values.emplace_back(project);
        }
        const auto rows = connection.Run(sql + " group by execution_uid", values);
        while (rows->Next()) counts.emplace(rows->Text(0), rows->Integer(1));
        return counts;
    });
}

std::optional<AgentTrace> AgentTraces::GetAgentTraceByUid(const std::string& uid, const std::string& project) {
    return databases_.Main().Read(
        [&](Connection& connection) { return connection.Find<AgentTrace>("where uid=? and project=?", uid, project); });
}

std::vector<AgentTraceSpan> AgentTraces::ListAgentTraceSpans(const std::string& trace) {
    return databases_.Main().Read([&](Connection& connection) {
        return connection.Select<AgentTraceSpan>("where trace_uid=? order by seq, id", trace);
    });
}

std::vector<std::string> AgentTraces::ListAgentTraceLLMSpanUids(const std::string& trace) {
    return databases_.Main().Read([&](Connection& connection) {
        return connection.List<std::string>("select span_uid from agent_trace_llm_call where trace_uid=? order by id",
                                            trace);
    });
}

std::optional<AgentTraceLLMCall> AgentTraces::GetAgentTraceLLMCallBySpan(const std::string& span) {
    return databases_.Main().Read(
        [&](Connection& connection) { return connection.Find<AgentTraceLLMCall>("where span_uid=?", span); });
}

void AgentTraces::FillDerivedTracePrompts(std::vector<AgentTrace>& traces) {
    std::vector<std::string> sessions;
    base::Time earliest = base::Time::max();
    for (const AgentTrace& trace : traces)
        if (trace.prompt.empty() && !trace.sessionId.empty()) {
            sessions.push_back(trace.sessionId);
            earliest = std::min(earliest, trace.startedAt);
        }
    if (sessions.empty()) return;
    std::vector<Bound> values = BoundTo(sessions);
    values.insert(values.end(), {Bound(earliest - minutes(1)), Bound(kMaxMessages)});
    const auto messages = databases_.Main().Read([&](Connection& connection) {
        std::vector<AgentMessage> found;
        const auto rows =
            connection.Run(storage::TableOf<AgentMessage>().selectSql + "where session_id " +
                               runs::In(sessions.size()) + " and role='user' and create_at>=? order by id limit ?",
                           values);
        while (rows->Next()) found.push_back(Connection::ReadRecord<AgentMessage>(*rows));
        return found;
    });
    for (AgentTrace& trace : traces) {
        if (!trace.prompt.empty()) continue;
        const auto said = std::ranges::find_if(messages, [&](const AgentMessage& message) {
            return message.sessionId == trace.sessionId && message.createAt >= trace.startedAt - seconds(5);
        });
        if (said == messages.end()) continue;
        if (trace.finishedAt == base::Time() || said->createAt <= trace.finishedAt + seconds(5))
            trace.prompt = ShortTracePrompt(said->content);
    }
}

std::map<std::string, std::string> AgentTraces::GetAgentSessionTitles(const std::vector<std::string>& sessions,
                                                                      const std::string& user) {
    if (sessions.empty()) return {};
    return databases_.Main().Read([&](Connection& connection) {
        std::map<std::string, std::string> titles;
        std::vector<Bound> values = BoundTo(sessions);
        values.insert(values.end(), {user, user});
        const auto rows = connection.Run(
            "select uid, title from agent_session where uid " + runs::In(sessions.size()) + " and (?='' or user=?)",
            values);
        while (rows->Next()) titles.emplace(rows->Text(0), rows->Text(1));
        return titles;
    });
}

void AgentTraces::DeleteAgentTraceCascade(const std::string& uid) {
    databases_.Main().Write([&](Connection& connection) { DeleteTrace(connection, uid); });
}

}  // namespace agents
