/*
 * Looks after traces that nobody else will finish or delete. Each round of the duty first ends the
 * traces of runs that were cut off, then, once its time has come, deletes what is too old.
 * Deletion prunes the exported files, takes the words from traces whose runs have expired, and
 * removes whole traces and messages. The work is split into many small transactions, and the stop
 * token is looked at between them, so that a stop loses only what the next round will find again.
 */
#include "agents/traces/trace_maintenance.h"

#include "agents/sessions/agent_message.h"
#include "agents/sessions/agent_session.h"
#include "agents/traces/trace_export.h"
#include "agents/tracing/delete_traces.h"
#include "agents/tracing/trace_end.h"
#include "agents/tracing/trace_recorder.h"
#include "base/log/log.h"
#include "runs/records/run_tables.h"

namespace agents {
namespace {

using std::chrono::steady_clock;
using namespace std::chrono_literals;

constexpr auto kMaxAge = std::chrono::hours(30 * 24);
constexpr int kMaxBatch = 500;  // rows of one transaction, which others wait for

}  // namespace

// Without the role no duty exists, and Stop() has nothing to end.
void TraceMaintenance::Start() {
    if (!settings_.HasSchedulingRole()) return;
    // Set before the duty begins, since its function reads this.
    next_ = steady_clock::now() + 1min;
    duty_.emplace(locks_, "RunAgentTraceMaintenance", 1min,
                  [this](const std::stop_token& stop) { RunAgentTraceMaintenance(stop); });
}

void TraceMaintenance::RunAgentTraceMaintenance(const std::stop_token& stop) {
    // Done in every round, unlike the deletion below.
    EndInterrupted();
    if (steady_clock::now() < next_) return;
    DeleteOld(stop);
    // Comes after the work, so when DeleteOld throws, the next round tries again instead of
    // waiting a day.
    next_ = steady_clock::now() + 24h;
}

// A running trace counts as cut off when its lock has no holder. The list is read once; then each
// trace is looked at again and ended in a transaction of its own, so one that finished meanwhile
// keeps its real outcome.
void TraceMaintenance::EndInterrupted() {
    const auto running = databases_.Main().Read([](storage::Connection& connection) {
        return connection.Select<AgentTrace>("where status=? order by id", AgentTrace::kRunning);
    });
    for (const AgentTrace& trace : running) {
        if (locks_.HolderOf(TraceRecorder::LockOf(trace.uid))) continue;
        databases_.Main().Write([&](storage::Connection& connection) {
            // It may have ended just before its lock was free.
            if (connection.Find<AgentTrace>("where uid=? and status=?", trace.uid, AgentTrace::kRunning))
                EndInterruptedTrace(connection, trace);
        });
    }
}

// A run can have several traces, and each of them loses its words.
void TraceMaintenance::ForgetElsewhere(const std::string& project, std::span<const accounts::OldRun> runs) {
    for (const accounts::OldRun& run : runs)
        for (const std::string& trace : databases_.Main().Read([&](storage::Connection& connection) {
                 return connection.List<std::string>("select uid from agent_trace where execution_uid=?", run.uid);
             }))
            ForgetWords(project, trace);
}

// Deletes the steps and blanks the prompt and the error, but leaves the row, so the figures still
// count it. The blank prompt also keeps ForgetExpired from picking the trace again.
void TraceMaintenance::ForgetWords(const std::string& project, const std::string& trace) {
    databases_.Main().Write([&](storage::Connection& connection) {
        DeleteTraceSteps(connection, trace);
        connection.Update<AgentTrace>("prompt='', error='' where uid=?", trace);
    });
    InSpace(project, [&](const base::Folder& space) { RemoveTraceExport(space, trace); });
}

// An unreachable database doesn't hold up the projects of others.
void TraceMaintenance::ForgetExpired(const std::stop_token& stop) {
    // The try stands inside the loop, so that one project's database being away ends only that
    // project's turn.
    for (const runs::ExpiredRuns& expired : retention_.GetAllExpired()) try {
            std::vector<std::pair<std::string, std::string>> traces;  // with their runs
            databases_.Main().Read([&](storage::Connection& connection) {
                const storage::Bound values[] = {std::string_view(expired.project), expired.before};
                // Traces without a run, such as those of conversations, aren't asked for here;
                // they go by age or with their conversation.
                const auto rows = connection.Run(
                    "select uid, execution_uid from agent_trace where project=? and started_at<? and "
                    "execution_uid<>'' and prompt<>''",
                    values);
                while (rows->Next()) traces.emplace_back(rows->Text(0), rows->Text(1));
            });
            for (const auto& [trace, run] : traces) {
                if (stop.stop_requested()) return;
                // A run that has a row keeps its words for as long as the row is there. Only runs
                // that left none are forgotten here. The question goes to the project's own
                // database, while the traces are in the main one.
                const auto has_row = [&](storage::Connection& connection) {
                    return runs::LocateRun(connection, expired.project, run).has_value();
                };
                if (!databases_.OfProject(expired.project).Read(has_row)) ForgetWords(expired.project, trace);
            }
        } catch (const storage::Unavailable&) {
            // until the next time
        }
}

void TraceMaintenance::PruneExports() const {
    // If the folder can't be listed there is nothing to prune. Plain files beside the projects'
    // folders are passed over.
    for (const auto& project : spaces_.List("").value_or(std::vector<base::Folder::Entry>()))
        if (project.isFolder) InSpace(project.name, PruneTraceExports);
}

// People and scripts can put anything into these folders.
void TraceMaintenance::InSpace(const std::string& project, const std::function<void(const base::Folder&)>& work) const
    try {
    // Opening the folder is within the try as well, so a project whose folder can't be used is
    // logged and the others still get their turn.
    work(spaces_.Inner(project));
} catch (const base::Error& error) {
    base::log::Warning("the exported traces of the project {} stay: {} {}", project, error.what(), error.Cause());
}

void TraceMaintenance::DeleteOld(const std::stop_token& stop) {
    PruneExports();
    ForgetExpired(stop);
    // Holds both for a conversation marked as deleted and for one without a row. Its one parameter
    // is the deleted status, which each query using it has to pass last.
    const std::string gone = "not exists (select 1 from agent_session where uid=session_id and status<>?)";
    // "and" binds tighter than "or": age alone is enough for any trace, while the test for a lost
    // conversation applies only to traces that name one.
    const auto traces = databases_.Main().Read([&](storage::Connection& connection) {
        auto uids =
            connection.List<std::string>("select uid from agent_trace where started_at<? or session_id<>'' and " + gone,
                                         base::Now() - kMaxAge, AgentSession::kDeleted);
        // A run may still have written steps when its trace was deleted.
        const auto lost = connection.List<std::string>(
            "select trace_uid from (select distinct trace_uid from agent_trace_span) s "
            "where not exists (select 1 from agent_trace where uid=trace_uid)");
        // These have no row in agent_trace, so no uid comes twice.
        uids.insert(uids.end(), lost.begin(), lost.end());
        return uids;
    });
    for (const std::string& uid : traces) {
        if (stop.stop_requested()) return;
        traces_.DeleteAgentTraceCascade(uid);
    }
    // Messages go by their conversation alone, whatever their age.
    const auto sessions = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::string>(
            "select session_id from (select distinct session_id from agent_message) m where " + gone,
            AgentSession::kDeleted);
    });
    // A full batch means there may be more. 1200 messages go in batches of 500, 500 and 200, and
    // the last ends the loop; after exactly 1000, a third batch finds none.
    for (const std::string& session : sessions)
        for (std::int64_t deleted = kMaxBatch; deleted == kMaxBatch && !stop.stop_requested();)
            deleted = databases_.Main().Write([&](storage::Connection& connection) {
                const auto ids = connection.List<std::int64_t>(
                    "select id from agent_message where session_id=? order by id limit ?", session, kMaxBatch);
                // The ids were read in ascending order, so the last one bounds the batch and no
                // list of ids has to be sent.
                if (!ids.empty()) connection.Delete<AgentMessage>("where session_id=? and id<=?", session, ids.back());
                return std::ssize(ids);
            });
}

}  // namespace agents
