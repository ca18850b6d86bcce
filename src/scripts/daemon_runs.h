#pragma once

#include <chrono>
#include <cstdint>
#include <stop_token>
#include <string>

#include "base/backoff.h"
#include "state/locks.h"
#include "storage/database.h"
#include "storage/record.h"

namespace scripts {

// Under which rows name this machine; never "".
std::string LocalIp();

// How long a script that has ended waits before it starts again, so that one that fails at once costs nothing. After
// failures the pause doubles, until the script has run for longer than the longest.
class RestartPause {
public:
    using Duration = std::chrono::steady_clock::duration;

    base::Backoff::Pause AfterFailure(Duration ran) { return backoff_.NextAfter(ran); }
    base::Backoff::Pause AfterSuccess(Duration ran);

private:
    static constexpr std::chrono::seconds kShortest{1};
    static constexpr base::Backoff kBackoff{kShortest, std::chrono::seconds(60)};

    base::Backoff backoff_ = kBackoff;
};

// One run of the script of a daemon node, which belongs to an execution.
struct DaemonRunLog {
    std::int64_t id = 0;
    std::string executionUid;
    std::int64_t workflowId = 0;
    std::string filename;
    std::string output;
    std::string error;
    std::string status;  // "doing", "done" or "error"
    std::string executeIp;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
    // What a save leaves as it is.
    static constexpr std::string_view kStaying[] = {"executionUid", "workflowId", "executeIp"};
};
BOOST_DESCRIBE_STRUCT(DaemonRunLog, (),
                      (id, executionUid, workflowId, filename, output, error, status, executeIp, createAt, updateAt))

// The log of what daemon nodes run: the latest thousand of each workflow. The functions outlast an outage of the
// database; once `stop` is requested they throw Unavailable.
class DaemonRuns {
public:
    DaemonRuns(storage::Databases& databases, state::Locks& locks) : databases_(databases), locks_(locks) {}

    // One worker of a workflow's node runs at a time on this machine. Null while another execution has it.
    state::LockHandle TryHold(std::int64_t workflow_id, const std::string& node, int worker);

    // Of an execution that has no row, whose deletion would take these with it.
    void Delete(const std::string& execution_uid, const std::stop_token& stop);
    // A killed server has left rows that say "doing", and nobody knows how those runs ended.
    void DeleteInterrupted(const std::string& execution_uid, const std::stop_token& stop);
    void Add(DaemonRunLog& run, const std::stop_token& stop);
    void Update(const DaemonRunLog& run, const std::stop_token& stop);
    // Without those that were stopped, as by a restart of the server.
    std::int64_t CountErrors(const std::string& execution_uid, const std::stop_token& stop);

private:
    storage::Databases& databases_;
    state::Locks& locks_;
};

}  // namespace scripts
