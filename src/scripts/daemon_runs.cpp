/*
 * Keeps the rows that tell how the scripts of daemon nodes ran, and the locks that let a worker
 * run once per machine. Add creates a row, Update saves its later state by id, and the Delete
 * functions and CountErrors go by execution. Each access to the database passes through
 * ThroughOutages, which repeats it until the database answers or a stop is requested. RestartPause
 * is separate and only works out how long to wait between runs.
 */
#include "scripts/daemon_runs.h"

#include <fmt/format.h>

#include "base/network/addresses.h"
#include "base/sleep.h"
#include "scripts/runner.h"

namespace scripts {
namespace {

constexpr std::int64_t kKept = 1000;

// Repeats the work each second while the database is unavailable; other exceptions pass through.
// The work may run several times, so a failed attempt mustn't change what the next one starts
// from.
template <class Work>
auto ThroughOutages(const std::stop_token& stop, const Work& work) {
    for (;; base::Sleep(std::chrono::seconds(1), stop)) {
        try {
            return work();
        } catch (const storage::Unavailable&) {
            // Checked after the attempt, so even a stopped caller gets one try.
            if (stop.stop_requested()) throw;
        }
    }
}

}  // namespace

std::string LocalIp() {
    const std::string address = base::GetLocalIpV4();
    return address.empty() ? "127.0.0.1" : address;
}

base::Backoff::Pause RestartPause::AfterSuccess(Duration ran) {
    backoff_ = kBackoff;
    return ran < kShortest ? kShortest : std::chrono::seconds(0);
}

storage::Layout DaemonRunLog::Table() {
    return {.table = "daemon_run_log",
            .lengths = {{"execution_uid", 32}, {"filename", 255}, {"status", 32}, {"execute_ip", 32}},
            .indexed = {"execution_uid", "workflow_id"}};
}

state::LockHandle DaemonRuns::TryHold(std::int64_t workflow_id, const std::string& node, int worker) {
    // The address is part of the name, so the same worker can hold its lock on another machine at
    // the same time.
    return locks_.TryLock(fmt::format("daemon#{}#{}#{}#{}", LocalIp(), workflow_id, node, worker));
}

void DaemonRuns::Delete(const std::string& execution_uid, const std::stop_token& stop) {
    ThroughOutages(stop, [&] {
        databases_.Main().Write([&](storage::Connection& connection) {
            connection.Delete<DaemonRunLog>("where execution_uid=?", execution_uid);
        });
    });
}

void DaemonRuns::DeleteInterrupted(const std::string& execution_uid, const std::stop_token& stop) {
    ThroughOutages(stop, [&] {
        databases_.Main().Write([&](storage::Connection& connection) {
            connection.Delete<DaemonRunLog>("where execution_uid=? and status='doing'", execution_uid);
        });
    });
}

void DaemonRuns::Add(DaemonRunLog& run, const std::stop_token& stop) {
    run.executeIp = LocalIp();
    run = ThroughOutages(stop, [&] {
        return databases_.Main().Write([&](storage::Connection& connection) {
            // Works on a copy, so that `run` stays as it was if the attempt fails, and gets the
            // inserted row only after success.
            DaemonRunLog row = run;
            connection.Insert(row);
            // Skipping the newest 1000 gives the 1001st: with ids 1 to 1001 that is 1, and it goes
            // with all older ones. Up to 1000 rows there is none, and nothing is deleted.
            const auto old = connection.Value<std::int64_t>(
                "select id from daemon_run_log where workflow_id=? order by id desc limit 1 offset ?", row.workflowId,
                kKept);
            if (old) connection.Delete<DaemonRunLog>("where workflow_id=? and id<=?", row.workflowId, *old);
            return row;
        });
    });
}

void DaemonRuns::Update(const DaemonRunLog& run, const std::stop_token& stop) {
    ThroughOutages(stop, [&] {
        databases_.Main().Write([&](storage::Connection& connection) { connection.Save(run, "where id=?", run.id); });
    });
}

std::int64_t DaemonRuns::CountErrors(const std::string& execution_uid, const std::stop_token& stop) {
    return ThroughOutages(stop, [&] {
        return databases_.Main().Read([&](storage::Connection& connection) {
            // A run that was stopped has the status "error" too, and only its text kCanceled tells
            // it apart.
            return connection.Count<DaemonRunLog>("where execution_uid=? and status='error' and error<>?",
                                                  execution_uid, kCanceled);
        });
    });
}

}  // namespace scripts
