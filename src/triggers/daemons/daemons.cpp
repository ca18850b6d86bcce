/*
 * Keeps the scripts of enabled daemon workflows running, with the daemon table between those who
 * save and the one loop that runs. `Write` turns a changed workflow into rows, one for each wanted
 * process. `Run` reads them every few seconds, or at once after `Request`, stops the copies whose
 * row is gone, starts one for each new row and records their state. Each `Copy` restarts its
 * script after failures on its own thread and shares only its state, under its own mutex.
 */
#include "triggers/daemons/daemons.h"

#include <algorithm>
#include <set>
#include <thread>

#include "base/error.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "base/sleep.h"
#include "base/text/utf8.h"
#include "scripts/daemon_runs.h"

namespace triggers {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// How often the rows are read without a request: another process may have changed them.
constexpr auto kInterval = 3s;
// A row is renewed once its heartbeat is older than 30 s, and counts as dead after 120 s. So
// writes may fail for about 90 s before a running process is taken for a dead one.
constexpr auto kHeartbeat = 30s;
constexpr auto kMaxSilence = 120s;
constexpr std::size_t kKeptOutput = std::size_t(4) << 10;

bool IsDaemon(const std::optional<workflows::Workflow>& workflow) {
    return workflow && workflow->triggerApp == kDaemonNode;
}

// What runs of the workflow in this state; nothing when it is off or no daemon.
std::optional<DaemonConfig> LiveConfig(const std::optional<workflows::Workflow>& workflow,
                                       const std::optional<workflows::WorkflowData>& document) {
    if (!IsDaemon(workflow) || !workflow->enabled || !document) return std::nullopt;
    return GetDaemonConfig(*document);
}

}  // namespace

// One script that is kept running, on a thread of its own.
class Daemons::Copy {
public:
    // Each `Set` replaces everything but the output, so fields that it doesn't name become empty:
    // a failure or an end also clears the pid and the file name.
    struct State {
        std::string pid;
        std::string filename;
        std::string error;
        bool isDone = false;
        std::string output = {};
    };

    // For one that can't start, and only says why.
    explicit Copy(std::string error) : state_{.error = std::move(error)} {}
    // `changed` is called whenever the state has changed.
    Copy(scripts::Runner& runner, std::int64_t id, scripts::Script script, std::function<void()> changed)
        : changed_(std::move(changed)), thread_([this, &runner, id, script = std::move(script)](std::stop_token stop) {
              Keep(runner, id, script, stop);
          }) {}

    State Current() const {
        const std::lock_guard lock(mutex_);
        return state_;
    }
    // Of a process that has run for a while since.
    void ForgetError() {
        const std::lock_guard lock(mutex_);
        state_.error.clear();
    }
    // The destructor waits for the end.
    void RequestStop() { thread_.request_stop(); }

private:
    // Runs the script until it ends without an error or a stop is requested. After each failure it
    // pauses, and the length of the failed run helps to decide for how long.
    void Keep(scripts::Runner& runner, std::int64_t id, const scripts::Script& script, const std::stop_token& stop) {
        scripts::RestartPause pause;
        while (!stop.stop_requested()) {
            const auto begin = Clock::now();
            try {
                // This blocks for as long as the process lives. The first callback comes with the
                // started process, the second with what it prints. `Current` has released the
                // mutex before `Set` takes it.
                runner.RunDaemon(
                    script, stop,
                    [this](pid_t process, const std::string& file) {
                        // A script that fails again and again shows its error all the time.
                        Set({.pid = std::to_string(process), .filename = file, .error = Current().error});
                    },
                    [this](std::string_view printed) { Add(printed); });
                base::log::Info("daemon id:{} is normal done", id);
                // Because of `isDone`, `Record` empties the row's `execute_ip`. The next
                // `FollowRows` then no longer finds the row and drops this copy, so a finished
                // script isn't started again.
                return Set({.isDone = true});
            } catch (const std::exception& error) {
                // After a stop nobody reads the state any more, so an error that comes with it is
                // neither logged nor kept.
                if (stop.stop_requested()) return;
                base::log::Warning("daemon id:{} return error:{:.1000}", id, error.what());
                Set({.error = error.what()});
            }
            base::Sleep(pause.AfterFailure(Clock::now() - begin), stop);
        }
    }

    void Set(State state) {
        {
            const std::lock_guard lock(mutex_);
            state.output = std::move(state_.output);
            state_ = std::move(state);
        }
        // Called without the mutex, since it takes the one of `Daemons` and wakes the loop, which
        // soon asks for `Current`.
        changed_();
    }

    // The rows are written every few seconds anyway.
    void Add(std::string_view printed) {
        const std::lock_guard lock(mutex_);
        std::string& output = state_.output;
        output += printed;
        if (output.size() <= kKeptOutput) return;
        // Of 5000 bytes the first 904 go, and then the rest of the line that was cut, so that the
        // output begins with a whole line. Without a line break the cut stays where it is, even
        // within a character.
        output.erase(0, output.size() - kKeptOutput);
        if (const auto end = output.find('\n'); end != std::string::npos) output.erase(0, end + 1);
    }

    const std::function<void()> changed_;
    mutable std::mutex mutex_;
    State state_;
    // Declared last, so that the other members exist before `Keep` begins and are destroyed only
    // after the thread has been joined.
    std::jthread thread_;
};

Daemons::Daemons(storage::Databases& databases, scripts::Runner& runner, const config::CmdFlag& settings)
    : databases_(databases), runner_(runner), settings_(settings) {}

Daemons::~Daemons() = default;

// Only what would run is checked: a workflow that is switched off passes with any language and any
// count.
void Daemons::Check(workflows::Change& change) {
    const auto config = LiveConfig(change.after, change.document);
    if (config && !DaemonLanguage(config->language))
        base::ThrowInvalid(fmt::format("the language \"{}\" can't run as a daemon", config->language));
    if (config && config->processCount > kMaxDaemonProcesses)
        base::ThrowInvalid(fmt::format("process_count: {} processes are too many, at most {} can run",
                                       config->processCount, kMaxDaemonProcesses),
                           base::OnPages("error.processes").With("max", std::to_string(kMaxDaemonProcesses)));
}

void Daemons::Write(storage::Connection& connection, const workflows::Change& change) {
    // It may have been a daemon earlier.
    if (!change.after) connection.Delete<scripts::DaemonRunLog>("where workflow_id=?", change.Id());
    if (!IsDaemon(change.before) && !IsDaemon(change.after)) return;
    const auto before = LiveConfig(change.before, change.oldDocument);
    const auto after = LiveConfig(change.after, change.document);
    // Rows survive only while the workflow stays enabled with the same language and code.
    // Otherwise all go, and the new ones get new ids, by which `FollowRows` knows that it must
    // replace the running copies. A new count or name alone restarts nothing.
    if (!before || !after || !after->HasScriptOf(*before))
        connection.Delete<Daemon>("where workflow_id=?", change.Id());
    if (!after) return;

    // The newest come first, so that the oldest copies run on when there are too many. With 5 rows
    // and 3 wanted, the two highest ids go; with 2 rows the difference is -1 and none does. Rows
    // whose scripts have ended by themselves count too.
    const auto rows = connection.Select<Daemon>("where workflow_id=? order by id desc", change.Id());
    const auto wanted = std::max<std::int64_t>(after->processCount, 0);
    for (std::int64_t at = 0; at < std::ssize(rows) - wanted; ++at)
        connection.Delete<Daemon>("where id=?", rows[static_cast<std::size_t>(at)].id);
    for (std::int64_t count = std::ssize(rows); count < wanted; ++count) {
        // Any address marks the row as one to run: `FollowRows` doesn't compare it, and `Record`
        // later enters that of the process which runs the script.
        Daemon row{.workflowId = change.Id(),
                   .name = change.after->name,
                   .executeIp = settings_.IsCluster() ? "" : scripts::LocalIp(),
                   .lastHeartbeatTime = base::Now()};
        connection.Insert(row);
    }
}

// Wakes only the loop of this process. One in another process finds the changed rows within its
// interval of 3 s.
void Daemons::Follow(const workflows::Change& change) {
    if (IsDaemon(change.before) || IsDaemon(change.after)) Request();
}

// Runs go on when their workflow is deleted, and tests may have none.
void Daemons::ForgetElsewhere(const std::string& /*project*/, std::span<const accounts::OldRun> runs) {
    for (const accounts::OldRun& run : runs)
        if (run.trigger == kDaemonNode)
            databases_.Main().Write([&](storage::Connection& connection) {
                connection.Delete<scripts::DaemonRunLog>("where execution_uid=?", run.uid);
            });
}

void Daemons::Request() {
    {
        // The flag outlasts the notification: a request that comes while the loop is busy with the
        // rows makes its next wait return at once.
        const std::lock_guard lock(mutex_);
        is_requested_ = true;
    }
    requested_.notify_all();
}

void Daemons::Run(const std::stop_token& stop) {
    // Only this call touches the map, so it needs no lock.
    Copies copies;
    for (bool has_failed = false; !stop.stop_requested();) {
        try {
            FollowRows(copies);
            has_failed = false;
        } catch (const base::Error& error) {
            // The running copies run on.
            if (!has_failed) base::log::Error("The daemons can't be read: {} {}", error.what(), error.Cause());
            // Of several failures in a row only the first is logged, otherwise an outage would add
            // a line every 3 s.
            has_failed = true;
        }
        std::unique_lock lock(mutex_);
        requested_.wait_for(lock, stop, kInterval, [this] { return is_requested_; });
        // Reset before the rows are read again, so a request that comes during the reading leads
        // to one more round.
        is_requested_ = false;
    }
    // All are asked first, because the map's destructor waits for one after another: together they
    // take about as long as the slowest, not the sum.
    for (const auto& [id, copy] : copies) copy->RequestStop();
}

void Daemons::FollowRows(Copies& copies) {
    // If this read throws, no copy has been touched yet.
    const auto rows = databases_.Main().Read(
        [](storage::Connection& connection) { return connection.Select<Daemon>("where execute_ip<>''"); });
    std::set<std::int64_t> wanted;
    for (const Daemon& row : rows) wanted.insert(row.id);
    // All stop at the same time, and before others start: a new version may need the old one's port.
    const auto is_surplus = [&](const auto& entry) { return !wanted.contains(entry.first); };
    for (const auto& entry : copies)
        if (is_surplus(entry)) entry.second->RequestStop();
    // Erasing a copy joins its thread, so the lines below run only when all surplus scripts have
    // ended.
    std::erase_if(copies, is_surplus);

    for (const Daemon& row : rows) {
        // A copy that can't start gets its place in the map too, so it isn't tried anew each round
        // but only when its row is replaced or the loop itself starts again.
        if (!copies.contains(row.id)) copies.emplace(row.id, Start(row));
        // This also holds for a copy that has just started: it overwrites the pid which an earlier
        // run of the loop may have left in the row.
        Record(row, *copies.at(row.id));
    }
}

// Takes the script from the workflow as it is now, since the row holds none. A failing read is
// thrown to `Run` and tried again in the next round; a document or language that can't be used
// gives a copy without a thread, whose error `Record` writes into the row.
std::unique_ptr<Daemons::Copy> Daemons::Start(const Daemon& row) {
    const auto workflow = databases_.Main().Read([&](storage::Connection& connection) {
        return connection.Find<workflows::Workflow>("where id=?", row.workflowId);
    });
    std::string failure = "there is no such workflow";
    try {
        const auto config =
            workflow ? GetDaemonConfig(json::To<workflows::WorkflowData>(json::Parse(workflow->apps))) : std::nullopt;
        if (const auto language = config ? DaemonLanguage(config->language) : std::nullopt)
            return std::make_unique<Copy>(runner_, row.id,
                                          scripts::Script{.language = *language,
                                                          .code = config->code,
                                                          .project = workflow->project,
                                                          .name = fmt::format("daemon-{}-{}", row.workflowId, row.id)},
                                          [this] { Request(); });
        if (config) failure = fmt::format("the language \"{}\" can't run as a daemon", config->language);
    } catch (const base::Error& error) {
        failure = error.what();
    }
    base::log::Warning("daemon id:{}, workflow id:{} get config error:{}", row.id, row.workflowId, failure);
    return std::make_unique<Copy>(failure);
}

// Writes the copy's state into its row, but only when something differs, so that a quiet daemon
// costs one write in about 30 s.
void Daemons::Record(const Daemon& row, Copy& copy) {
    Copy::State state = copy.Current();
    // The row must already hold this pid, which shows that the process itself has lasted. If it
    // was recorded at second 5, it is late after second 35: then its heartbeat is renewed and the
    // error of its predecessor forgotten.
    const bool is_late = !state.pid.empty() && state.pid == row.pid && base::Now() - row.lastHeartbeatTime > kHeartbeat;
    if (is_late) {
        // Both must go: the copy's own would come back with the next `Current`, the one in `state`
        // would be written now.
        copy.ForgetError();
        state.error.clear();
    }
    // Converted before it is compared, because the row holds the converted text: raw bytes that
    // aren't UTF-8 would differ from it each time.
    state.output = base::ToUtf8(state.output);
    // `isDone` counts by itself, for `execute_ip` must be emptied even when a script ended before
    // its pid was ever recorded.
    const bool has_changed =
        state.isDone || is_late || state.pid != row.pid || state.filename != row.filename || state.error != row.error;
    if (!has_changed && state.output == row.output) return;
    // What is printed is no heartbeat: an error is forgotten some time after one.
    const base::Time heartbeat = has_changed ? base::Now() : row.lastHeartbeatTime;
    // If the row was deleted since it was read, this changes nothing, and the next round stops the
    // copy.
    databases_.Main().Write([&](storage::Connection& connection) {
        connection.Update<Daemon>(
            "pid=?, filename=?, error=?, output=?, execute_ip=?, last_heartbeat_time=? where id=?", state.pid,
            state.filename, state.error, state.output, state.isDone ? "" : scripts::LocalIp(), heartbeat, row.id);
    });
}

std::vector<Daemon> GetRunningDaemonListByIp(storage::Databases& databases, std::string_view ip) {
    auto rows = databases.Main().Read([&](storage::Connection& connection) {
        return connection.Select<Daemon>("where execute_ip=? order by id", ip);
    });
    // An address alone isn't enough: rows that wait for a restart or have been silent for too long
    // have one too.
    std::erase_if(rows, [](const Daemon& row) { return !IsRunning(row); });
    return rows;
}

// With several failing copies, the one with the lowest id speaks for the workflow. The result is
// empty when no row has an error.
std::string GetDaemonProblem(storage::Databases& databases, std::int64_t workflow_id) {
    return databases.Main()
        .Read([&](storage::Connection& connection) {
            return connection.Value<std::string>(
                "select error from daemon where workflow_id=? and error<>'' order by id limit 1", workflow_id);
        })
        .value_or("");
}

// A process that was killed can't clear its pid, so the age of the heartbeat has to decide; at
// exactly 120 s the row still counts as running.
bool IsRunning(const Daemon& row) {
    return !row.executeIp.empty() && !row.pid.empty() && base::Now() - row.lastHeartbeatTime <= kMaxSilence;
}

// Lists the user's own daemon workflows and those in projects that belong to the user, enabled
// ones first. Those that are switched off come without copies, since `Write` has deleted their
// rows.
std::vector<DaemonWorkflow> GetDaemonWorkflowList(storage::Databases& databases, std::string_view user) {
    return databases.Main().Read([&](storage::Connection& connection) {
        std::vector<DaemonWorkflow> list;
        for (auto& workflow : connection.Select<workflows::Workflow>(
                 "where trigger_app=? and (`user`=? or project in (select uuid from project where `user`=?)) "
                 "order by enabled desc, id desc",
                 kDaemonNode, user, user)) {
            auto copies = connection.Select<Daemon>("where workflow_id=? order by id", workflow.id);
            list.push_back({std::move(workflow), std::move(copies)});
        }
        return list;
    });
}

}  // namespace triggers
