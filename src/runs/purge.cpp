/*
 * Deletes old runs in a thread of its own, in rounds that begin each minute or as soon as
 * DeleteAllExecution asks for one. A round first removes the ended runs up to a stored mark, then
 * those older than each project's limit in days, and at last the versions of workflows that are
 * gone. Runs go in batches of at most 100, with a pause after each. `mutex_` guards the wish and
 * the two round counters by which a caller waits for a round to end.
 */
#include "runs/purge.h"

#include <charconv>
#include <optional>

#include "base/log.h"
#include "runs/app_inst.h"
#include "runs/execution.h"
#include "runs/execution_rows.h"
#include "runs/local_variable.h"
#include "runs/search_index.h"
#include "runs/status.h"
#include "runs/sub_execution.h"
#include "workflows/workflow.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

constexpr std::int64_t kAtOnce = 100;  // runs in one transaction
// DeleteAllExecution returns after this time even if its round is still at work. The deleting then
// goes on in the thread.
constexpr std::chrono::seconds kPatience{5};

// Up to this row all runs that have ended are to go.
const std::string kMark = "delete_executions";

// The whole text must be a number: "30" gives 30, while "30d" gives nothing, as does a number too
// large for 64 bits.
std::optional<std::int64_t> ToNumber(const std::string& text) {
    std::int64_t number = 0;
    const char* end = text.data() + text.size();
    const auto read = std::from_chars(text.data(), end, number);
    if (read.ec != std::errc() || read.ptr != end) return std::nullopt;
    return number;
}

}  // namespace

void Purge::Start() {
    thread_ = std::jthread([this](const std::stop_token& stop) { Loop(stop); });
}

void Purge::Loop(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        {
            std::unique_lock lock(mutex_);
            changed_.wait_for(lock, stop, 1min, [this] { return wanted_; });
            // Cleared before the round starts, so a wish that comes during the round stays set and
            // starts the next one without the minute's wait.
            wanted_ = false;
            ++begun_;
        }
        try {
            Round(stop);
        } catch (const std::exception& error) {
            base::log::Error("Old runs can't be deleted, trying again: {}", error.what());
        }
        const std::lock_guard lock(mutex_);
        // A round that has thrown counts as finished too, so those who wait for it are released.
        finished_ = begun_;
        changed_.notify_all();
    }
}

void Purge::Round(const std::stop_token& stop) {
    DeleteMarked(stop);
    for (const accounts::Config& config : configs_.GetAllEnabledLogConfig())
        DeleteExecutionByDays(config.project, config.value, stop);
    // Comes last, because the deletions before it may have removed the last run that kept a
    // version in use.
    DeleteUnusedVersions();
}

void Purge::DeleteExecutionByDays(const std::string& project, const std::string& days, const std::stop_token& stop) {
    const auto kept = ToNumber(days);
    // A negative number would move the limit into the future and take in runs of today. A project
    // with an unusable setting keeps its runs.
    if (!kept || *kept < 0 || *kept > 100'000) return;
    storage::Database& database = databases_.OfProject(project);
    const std::int64_t newest = database.Read([&](storage::Connection& connection) {
        return LastRowBefore(connection, base::Now() - std::chrono::days(*kept));
    });
    for (const Status status : {Status::Done, Status::Error, Status::Stop})
        while (!stop.stop_requested()) {
            // Each pass asks for the lowest ids again. That moves on only because Delete has
            // removed the rows of the pass before, so the loop ends when none are left.
            const auto rows = database.Read([&](storage::Connection& connection) {
                std::vector<Row> old;
                const storage::Bound values[] = {project, Text(status), newest, kAtOnce};
                const auto found = connection.Run(
                    "select id, uid from execution where project=? and status=? and id<=? order by id limit ?", values);
                while (found->Next()) old.push_back({found->Integer(0), found->Text(1)});
                return old;
            });
            if (rows.empty()) break;
            Delete(database, rows, stop);
        }
}

void Purge::DeleteAllExecution() {
    // The mark is stored before the thread is woken, so the round finds it. It also outlasts a
    // restart, after which the first round carries the wish out.
    databases_.Main().Write([](storage::Connection& connection) {
        accounts::Configs::SetMark(connection, kMark, std::to_string(LastRow(connection)));
    });
    std::unique_lock lock(mutex_);
    wanted_ = true;
    changed_.notify_all();
    // A round that is under way may have looked for the mark before.
    changed_.wait_for(lock, kPatience, [this, next = begun_ + 1] { return finished_ >= next; });
}

void Purge::DeleteMarked(const std::stop_token& stop) {
    const auto marked = databases_.Main().Read(
        [](storage::Connection& connection) { return accounts::Configs::GetMark(connection, kMark); });
    const std::int64_t newest = ToNumber(marked).value_or(0);
    for (std::int64_t passed = 0; passed < newest;) {
        if (stop.stop_requested()) return;
        std::vector<Row> ended;
        databases_.Main().Read([&](storage::Connection& connection) {
            const storage::Bound values[] = {passed, newest, kAtOnce};
            const auto found = connection.Run(
                "select id, uid, status from execution where id>? and id<=? order by id limit ?", values);
            // Stands if no row is found, and ends the loop; otherwise the last id read replaces
            // it. With ids 1 to 250 and a mark of 250, `passed` becomes 100, 200 and 250. Runs
            // that haven't ended are passed over, so they can't hold the loop up.
            passed = newest;
            while (found->Next()) {
                passed = found->Integer(0);
                if (IsFinal(ToStatus(found->Text(2)))) ended.push_back({passed, found->Text(1)});
            }
        });
        Delete(databases_.Main(), ended, stop);
    }
    if (newest > 0)
        databases_.Main().Write([&](storage::Connection& connection) {
            // A newer wish stays.
            if (accounts::Configs::GetMark(connection, kMark) == marked)
                accounts::Configs::SetMark(connection, kMark, "");
        });
}

void Purge::Delete(storage::Database& database, const std::vector<Row>& rows, const std::stop_token& stop) {
    if (rows.empty()) return;
    const auto began = std::chrono::steady_clock::now();
    database.Write([&](storage::Connection& connection) {
        for (const Row& row : rows) {
            DeleteExecutionFTS(connection, row.id);
            connection.Delete<Execution>("where id=?", row.id);
            connection.Delete<AppInst>("where execution_uid=?", row.uid);
            connection.Delete<LocalVariableInst>("where execution_uid=?", row.uid);
            connection.Delete<SubExecution>("where p_uid=?", row.uid);
        }
    });
    // Other writers get as much time as this took.
    std::unique_lock lock(mutex_);
    // Nobody notifies this one, so the wait ends by time or by a stop. If the transaction took 200
    // ms, the pause is as long. The mutex is free meanwhile, and DeleteAllExecution can leave its
    // wish.
    std::condition_variable_any never;
    never.wait_for(lock, stop, std::chrono::steady_clock::now() - began, [] { return false; });
}

void Purge::DeleteUnusedVersions() {
    const auto found = databases_.Main().Read([](storage::Connection& connection) {
        return connection.List<std::int64_t>(
            "select distinct h.workflow_id from workflow_history h where not exists "
            "(select 1 from workflow w where w.id=h.workflow_id) and not exists "
            "(select 1 from execution e where e.project=h.project and e.workflow_id=h.workflow_id)");
    });
    const std::set<std::int64_t> unused(found.begin(), found.end());
    // A workflow's versions go only if the round before found them unused as well, which leaves a
    // run that is just being stored time to appear. `unused_` is only in memory, so after a
    // restart the first round deletes none.
    for (const std::int64_t workflow_id : unused)
        if (unused_.contains(workflow_id))
            databases_.Main().Write([&](storage::Connection& connection) {
                connection.Delete<workflows::WorkflowHistory>("where workflow_id=?", workflow_id);
            });
    unused_ = unused;
}

}  // namespace runs
