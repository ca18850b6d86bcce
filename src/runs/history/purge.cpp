#include "runs/history/purge.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include "base/log.h"
#include "runs/history/search_index.h"
#include "runs/history/summaries.h"
#include "runs/records/execution_rows.h"
#include "runs/records/status.h"
#include "runs/records/sub_execution.h"
#include "runs/records/where_clause.h"
#include "workflows/workflow.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t kAtOnce = 100;  // runs in one transaction
constexpr std::chrono::seconds kTimeout{5};

// Up to this row all runs that have ended are to go.
const std::string kMark = "delete_executions";

std::optional<std::int64_t> ToNumber(const std::string& text) {
    std::int64_t number = 0;
    const char* end = text.data() + text.size();
    const auto read = std::from_chars(text.data(), end, number);
    if (read.ec != std::errc() || read.ptr != end) return std::nullopt;
    return number;
}

// Runs of one project that go together, oldest first.
struct Batch {
    std::vector<std::int64_t> ids;
    std::vector<std::string> uids;
};

// The oldest that have ended, from the rows after `passed` up to `newest`.
Batch NextBatch(storage::Connection& connection, const std::string& project, std::int64_t passed, std::int64_t newest) {
    Batch batch;
    for (const Status status : kFinalStatuses)
        for (const std::int64_t id : connection.List<std::int64_t>(
                 "select id from execution where project=? and status=? and id>? and id<=? order by id limit ?",
                 project, Text(status), passed, newest, kAtOnce))
            batch.ids.push_back(id);
    if (batch.ids.empty()) return batch;
    std::ranges::sort(batch.ids);
    batch.ids.resize(kAtOnce, batch.ids.back());  // always as many, so that the same statements serve
    const std::vector<storage::Bound> ids(batch.ids.begin(), batch.ids.end());
    const auto rows = connection.Run("select uid from execution where id " + In(kAtOnce), ids);
    while (rows->Next()) batch.uids.push_back(rows->Text(0));
    batch.uids.resize(kAtOnce, batch.uids.back());
    return batch;
}

void Delete(storage::Connection& connection, const std::string& project, const Batch& batch) {
    const std::vector<storage::Bound> ids(batch.ids.begin(), batch.ids.end());
    const std::vector<storage::Bound> uids(batch.uids.begin(), batch.uids.end());
    const std::string in = In(kAtOnce);
    DeleteExecutionFTS(connection, batch.ids);
    Unsettle(connection, project, batch.ids);
    connection.Change("delete from execution where id " + in, ids);
    connection.Change("delete from app_inst where execution_uid " + in, uids);
    connection.Change("delete from local_variable_inst where execution_uid " + in, uids);
    connection.Change("delete from sub_execution where p_uid " + in, uids);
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
            wanted_ = false;
            ++begun_;
        }
        try {
            Round(stop);
        } catch (const std::exception& error) {
            base::log::Error("Old runs can't be deleted, trying again: {}", error.what());
        }
        const std::lock_guard lock(mutex_);
        finished_ = begun_;
        changed_.notify_all();
    }
}

void Purge::Round(const std::stop_token& stop) {
    DeleteMarked(stop);
    for (const accounts::Config& config : configs_.GetAllEnabledLogConfig())
        DeleteExecutionByDays(config.project, config.value, stop);
    DeleteUnusedVersions();
    DeleteLooseLinks(stop);
}

void Purge::DeleteExecutionByDays(const std::string& project, const std::string& days, const std::stop_token& stop) {
    const auto kept = ToNumber(days);
    if (!kept || *kept < 0 || *kept > 100'000) return;
    const std::int64_t newest = databases_.OfProject(project).Read([&](storage::Connection& connection) {
        return LastRowBefore(connection, base::Now() - std::chrono::days(*kept) + 1ms);
    });
    DeleteUpTo(project, newest, stop);
}

void Purge::DeleteAllExecution() {
    databases_.Main().Write([](storage::Connection& connection) {
        accounts::Configs::SetMark(connection, kMark, std::to_string(LastRow(connection)));
    });
    std::unique_lock lock(mutex_);
    wanted_ = true;
    changed_.notify_all();
    // A round that is under way may have looked for the mark before.
    changed_.wait_for(lock, kTimeout, [this, next = begun_ + 1] { return finished_ >= next; });
}

void Purge::DeleteMarked(const std::stop_token& stop) {
    const auto marked = databases_.Main().Read(
        [](storage::Connection& connection) { return accounts::Configs::GetMark(connection, kMark); });
    const std::int64_t newest = ToNumber(marked).value_or(0);
    if (newest == 0) return;
    for (const std::string& project : databases_.Main().Read(ProjectsWithRuns)) DeleteUpTo(project, newest, stop);
    if (stop.stop_requested()) return;
    databases_.Main().Write([&](storage::Connection& connection) {
        // A newer wish stays.
        if (accounts::Configs::GetMark(connection, kMark) == marked) accounts::Configs::SetMark(connection, kMark, "");
    });
}

void Purge::DeleteUpTo(const std::string& project, std::int64_t newest, const std::stop_token& stop) {
    storage::Database& database = databases_.OfProject(project);
    for (std::int64_t passed = 0; !stop.stop_requested();) {
        const Batch batch = database.Read(
            [&](storage::Connection& connection) { return NextBatch(connection, project, passed, newest); });
        if (batch.ids.empty()) return;
        passed = batch.ids.back();
        // Other writers get a little more time than it kept them waiting, so that a busy server deletes about as many
        // runs as it can store. On MySQL they work side by side. Its own wait for them doesn't count.
        const auto in_the_way = database.Write([&](storage::Connection& connection) {
            const auto began = std::chrono::steady_clock::now();
            Delete(connection, project, batch);
            return connection.IsSqlite() ? std::chrono::steady_clock::now() - began : 0ns;
        });
        Rest(in_the_way * 3 / 2, stop);
    }
}

void Purge::Rest(std::chrono::steady_clock::duration time, const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    std::condition_variable_any never;
    never.wait_for(lock, stop, time, [] { return false; });
}

void Purge::DeleteLooseLinks(const std::stop_token& stop) {
    const base::Time old = base::Now() - 24h;
    while (!stop.stop_requested()) {
        std::vector<std::int64_t> loose;
        std::int64_t last = last_link_;
        databases_.Main().Read([&](storage::Connection& connection) {
            const storage::Bound values[] = {Text(Status::Done), old, last_link_, static_cast<std::int64_t>(kAtOnce)};
            const auto rows = connection.Run(
                "select id, create_at, c_status=? and update_at<? and not exists (select 1 from execution where "
                "uid=sub_execution.p_uid) "
                "from sub_execution where id>? order by id limit ?",
                values);
            while (rows->Next() && rows->Time(1) < old) {
                last = rows->Integer(0);
                if (rows->Integer(2) != 0) loose.push_back(last);
            }
        });
        if (last == last_link_) return;
        if (!loose.empty())
            databases_.Main().Write([&](storage::Connection& connection) {
                for (const std::int64_t id : loose) connection.Delete<SubExecution>("where id=?", id);
            });
        last_link_ = last;
    }
}

void Purge::DeleteUnusedVersions() {
    const auto found = databases_.Main().Read([](storage::Connection& connection) {
        return connection.List<std::int64_t>(
            "select distinct h.workflow_id from workflow_history h where not exists "
            "(select 1 from workflow w where w.id=h.workflow_id) and not exists "
            "(select 1 from execution e where e.project=h.project and e.workflow_id=h.workflow_id)");
    });
    const std::set<std::int64_t> unused(found.begin(), found.end());
    for (const std::int64_t workflow_id : unused)
        if (unused_.contains(workflow_id))
            databases_.Main().Write([&](storage::Connection& connection) {
                connection.Delete<workflows::WorkflowHistory>("where workflow_id=?", workflow_id);
            });
    unused_ = unused;
}

}  // namespace runs
