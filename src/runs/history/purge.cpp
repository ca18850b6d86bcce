/*
 * Deletes ended runs in rounds, with their instances, links, search words and what others keep of
 * them. A round first serves the marks that DeleteAllExecution leaves in the databases, then the
 * projects' retention, and then clears up what has become empty or unused. Both kinds of deletion
 * meet in DeleteUpTo, which walks the rows of a week block by block and hands the due runs to
 * DeleteRuns in small batches. What a round learns about blocks, links and versions is kept in
 * memory, so that the next one has less to read; a new process starts without it.
 */
#include "runs/history/purge.h"

#include <algorithm>
#include <charconv>
#include <functional>
#include <optional>
#include <sstream>
#include <thread>

#include "accounts/projects/configs.h"
#include "base/log/log.h"
#include "runs/history/search_index.h"
#include "runs/history/summaries.h"
#include "runs/placement/weekly_tables.h"
#include "runs/records/execution_rows.h"
#include "runs/records/status.h"
#include "runs/records/sub_execution.h"
#include "runs/records/where_clause.h"
#include "workflows/workflow.h"

namespace runs {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using storage::Connection;
using storage::Database;

constexpr std::size_t kBatchSize = 100;  // runs in one transaction
constexpr auto kTimeout = 5s;
constexpr auto kRoundInterval = 1min;
constexpr auto kOriginInterval = 1h;  // so often it is asked whether an open run still needs the one it came from
constexpr auto kMarkInterval = 1s;    // another process may have set a mark
constexpr auto kWatchInterval = 20ms;

// In each database: up to which row of each week all runs that have ended are to go, as in "17 202501:4 202502:9".
const std::string kMark = "delete_executions";

// The whole text must be a number: "12x" and an empty text give nothing, rather than 12 or 0.
std::optional<std::int64_t> ToNumber(std::string_view text) {
    std::int64_t number = 0;
    const char* end = text.data() + text.size();
    const auto read = std::from_chars(text.data(), end, number);
    if (read.ec != std::errc() || read.ptr != end) return std::nullopt;
    return number;
}

using RowsByWeek = std::map<Week, std::int64_t>;

// What `find_row` gives in each week of the database, if that is a row.
RowsByWeek FindRows(Connection& connection, const std::function<std::int64_t(const RunTables&)>& find_row) {
    RowsByWeek rows;
    ForEachWeek(connection, StoredWeeks(connection), {}, [&](const RunTables& tables) {
        if (const std::int64_t row = find_row(tables); row > 0) rows[tables.GetWeek()] = row;
    });
    return rows;
}

// The base week is written without a prefix, so row 17 there and row 4 of 202501 give "17
// 202501:4". No rows give an empty text, which readers take for no mark.
std::string FormatMark(const RowsByWeek& rows) {
    std::string mark;
    for (const auto& [week, row] : rows)
        mark += (mark.empty() ? "" : " ") + (week.IsBase() ? "" : week.Text() + ":") + std::to_string(row);
    return mark;
}

// The inverse of FormatMark. A word whose week or row can't be read is left out, so nothing is
// deleted on its account.
RowsByWeek ParseMark(const std::string& mark) {
    RowsByWeek rows;
    std::istringstream words(mark);
    for (std::string word; words >> word;) {
        const std::size_t colon = word.find(':');
        const auto week = colon == word.npos ? Week() : Week::Parse(word.substr(0, colon));
        const auto row = ToNumber(colon == word.npos ? word : word.substr(colon + 1));
        if (week && row) rows[*week] = *row;
    }
    return rows;
}

std::string ReadMark(Database& database) {
    return database.Read([](Connection& connection) { return accounts::Configs::GetMark(connection, kMark); });
}

// Looks only at the databases that are reachable.
bool AnyHasMark(const std::vector<Database*>& databases) {
    return std::ranges::any_of(databases, [](Database* database) {
        try {
            return !ReadMark(*database).empty();
        } catch (const base::Error&) {
            return false;
        }
    });
}

// Isolates a failure in one database from the work in the others. An unreachable database is tried only once.
class Attempts {
public:
    void On(Database& database, const std::function<void()>& work) {
        try {
            // Only Unavailable puts a database on this list. After another error the next piece of
            // work still tries it, and the list lasts as long as this object, such as one round.
            if (!away_.contains(&database)) work();
        } catch (const base::Error& error) {
            if (dynamic_cast<const storage::Unavailable*>(&error)) away_.insert(&database);
            Report(error);
        }
    }
    void OnProject(storage::Databases& databases, const std::string& project,
                   const std::function<void(Database&)>& work) {
        // Finding the project's database may fail as well, before On can catch anything, hence the
        // second handler.
        try {
            Database& database = databases.OfProject(project);
            On(database, [&] { work(database); });
        } catch (const base::Error& error) {
            Report(error);
        }
    }

private:
    static void Report(const base::Error& error) {
        base::log::Error("Old runs can't be deleted, trying again: {} {}", error.what(), error.Cause());
    }

    std::set<const Database*> away_;
};

// The row of the first ended run after `passed`, up to `newest`.
std::optional<std::int64_t> NextEnded(const RunTables& tables, const ExpiredRuns& expired, std::int64_t passed,
                                      std::int64_t newest) {
    std::optional<std::int64_t> next;
    for (const Status status : kFinalStatuses) {
        // Each status narrows the range for the next: if the first finds row 40 of up to 900, the
        // second looks only up to 40. So whatever is found last is the smallest, and no comparison
        // is needed.
        WhereClause where = expired.Where();
        where.Add("status=?", {Text(status)});
        where.Add("id>? and id<=? order by id limit 1", {passed, next.value_or(newest)});
        for (const std::int64_t id : Numbers(tables.Connection(), "select id from " + tables.Executions(), where))
            next = id;
    }
    return next;
}

// A row without an end counts from its creation.
std::vector<EndedRun> ReadEnded(const RunTables& tables, const ExpiredRuns& expired, std::int64_t first,
                                std::int64_t last) {
    WhereClause where = expired.Where();
    where.Add("status " + In(kFinalStatuses.size()), {});
    // The values must be added in the order of their placeholders: those of the expiry first, then
    // the statuses, then the range of rows.
    for (const Status status : kFinalStatuses) where.values.emplace_back(Text(status));
    where.Add("id between ? and ?", {first, last});
    std::vector<EndedRun> ended;
    const auto rows =
        tables.Run("select id, uid, trigger_app, case end_at when '' then create_at else end_at end from " +
                       tables.Executions() + " " + where.sql,
                   where.values);
    while (rows->Next()) ended.push_back({rows->Integer(0), {rows->Text(1), rows->Text(2)}, rows->Time(3)});
    return ended;
}

// When a run that stays is to be looked at again.
base::Time NextLook(const EndedRun& run, const ExpiredRuns& expired) {
    // An expired run that stays is the origin of an open one. With a cutoff of 12:00 it is looked
    // at again once the cutoff has reached 13:00. A cutoff in the future, as used to delete
    // everything, gets no hour added: base::Time::max() would overflow, and the run's own end
    // makes the next round look again.
    const bool is_origin = run.end < expired.before;
    return is_origin && expired.before <= base::Now() ? expired.before + kOriginInterval : run.end;
}

// Runs inside the caller's transaction, so a run and its rows in these tables go together or not
// at all. `ids` and `runs` describe the same runs and hold between 1 and kBatchSize of them: the
// padding repeats the last one, and resize would cut off any beyond that.
void Delete(const RunTables& tables, const std::string& project, const std::vector<std::int64_t>& ids,
            const std::vector<accounts::OldRun>& runs, accounts::DataOwners* data) {
    Connection& connection = tables.Connection();
    // Padded to a fixed size, so that the cached statements are reused.
    std::vector<storage::Bound> rows(ids.begin(), ids.end());
    // Rows 4, 7 and 9 become 4, 7, 9, 9 and so on; a repeated value in the list selects nothing
    // more.
    rows.resize(kBatchSize, rows.back());
    std::vector<storage::Bound> uids;
    for (const accounts::OldRun& run : runs) uids.emplace_back(run.uid);
    uids.resize(kBatchSize, uids.back());
    const std::string in = In(kBatchSize);
    InvalidateSummaries(tables, project, ids);
    tables.Change("delete from " + tables.Executions() + " where id " + in, rows);
    tables.Change("delete from " + tables.Instances() + " where execution_uid " + in, uids);
    connection.Change("delete from local_variable_inst where execution_uid " + in, uids);
    connection.Change("delete from sub_execution where p_uid " + in, uids);
    // The link goes with whichever of its two runs is deleted first.
    for (const std::string column : {"uid", "repeats"})
        connection.Change("delete from run_repetition where " + column + " " + in, uids);
    if (data) data->ForgetRuns(connection, uids);
}

// The handler covers the whole function: a failing index is logged and doesn't keep the runs from
// being deleted.
void RemoveWords(Database& database, const std::vector<SearchEntry>& entries) try {
    DeleteExecutionFTS(database, entries);
} catch (const base::Error& error) {
    base::log::Error("The search index keeps the words of deleted runs: {}", error.Cause());
}

bool HasRuns(Connection& connection, const std::string& project, std::int64_t workflow_id) {
    return FindInWeeks(connection, StoredWeeks(connection), {},
                       [&](const RunTables& tables) {
                           return connection.Value<std::int64_t>(
                               "select 1 from " + tables.Executions() + " where project=? and workflow_id=? limit 1",
                               project, workflow_id);
                       })
        .has_value();
}

}  // namespace

void Purge::Run(const std::stop_token& stop) {
    // The default time point is the clock's epoch, so the first round is due at once.
    for (Clock::time_point next_round; !stop.stop_requested();) {
        try {
            if (Clock::now() >= next_round || AnyHasMark(databases_.All())) {
                // Set before the round, so that one that fails isn't repeated every second but a
                // minute later, unless a mark asks for it sooner.
                next_round = Clock::now() + kRoundInterval;
                Round(stop);
            }
        } catch (const std::exception& error) {
            base::log::Error("Old runs can't be deleted, trying again: {}", error.what());
        }
        std::unique_lock lock(mutex_);
        // Wakes up at once for a mark set in this process, and after a second to look for those of
        // others. A mark that was set during the round has left the flag on, so the wait ends
        // immediately.
        marked_.wait_for(lock, stop, kMarkInterval, [this] { return has_new_mark_; });
        has_new_mark_ = false;
    }
}

// The marks come first because DeleteAllExecution may be waiting for them. Weeks are dropped after
// the deletions, so that those emptied just now go in the same round. One Attempts serves these
// steps, so a database found unreachable in one is skipped in the next.
void Purge::Round(const std::stop_token& stop) {
    Attempts attempts;
    for (Database* database : databases_.All()) attempts.On(*database, [&] { DeleteMarked(*database, stop); });
    for (const ExpiredRuns& expired : retention_.GetAllExpired())
        attempts.OnProject(databases_, expired.project, [&](Database&) { DeleteExpired(expired, stop); });
    for (Database* database : databases_.All())
        if (!stop.stop_requested()) attempts.On(*database, [&] { DropEmptyWeeks(*database); });
    DeleteUnusedVersions();
    DeleteLooseLinks(stop);
    attempts.On(databases_.Main(), [&] { MergeSearchIndex(stop); });
    if (data_) data_->ForgetRest(stop);
}

// DeleteAllExecution sets the flag from another thread, so it is read under the lock.
bool Purge::HasNewMark() {
    const std::lock_guard lock(mutex_);
    return has_new_mark_;
}

void Purge::MergeSearchIndex(const std::stop_token& stop) {
    // Without a merge by this process any removed words are enough. Later, with 1000 entries left,
    // 400 removed ones wait and 500 don't.
    if (removed_words_ == 0 || !databases_.Main().FullTexts()) return;
    // To merge costs as much as the index is large, so it is due once as much has gone as half of what is left.
    if (is_merged_ && removed_words_ < CountExecutionFTS(databases_.Main()) / 2) return;
    // Works in steps, so that a stop or a new mark needn't wait for the whole merge. The counter
    // is reset only when a step reports the end; an interrupted merge stays due and begins anew.
    for (bool begins = true; !stop.stop_requested() && !HasNewMark(); begins = false)
        if (!MergeExecutionFTS(databases_.Main(), begins)) {
            is_merged_ = true;
            removed_words_ = 0;
            return;
        }
}

void Purge::DeleteExecutionByDays(const std::string& project, const std::string& days, const std::stop_token& stop) {
    if (const auto expired = Retention::ExpiredAfter(project, days)) DeleteExpired(*expired, stop);
}

void Purge::DeleteExecutionOf(const std::string& project, const std::stop_token& stop) {
    // No end lies after this cutoff, so only open runs and their origins stay.
    DeleteExpired({.project = project, .before = base::Time::max()}, stop);
    MergeSearchIndex(stop);
}

void Purge::DeleteExpired(const ExpiredRuns& expired, const std::stop_token& stop) {
    Database& database = databases_.OfProject(expired.project);
    // The last row of each week is settled before anything is deleted, so runs stored in the
    // meantime don't prolong the work.
    const RowsByWeek due = database.Read([&](Connection& connection) {
        return FindRows(connection, [&](const RunTables& tables) { return LastRowBefore(tables, expired.before); });
    });
    for (const auto& [week, newest] : due) DeleteUpTo(database, week, expired, newest, stop);
}

// Deletes nothing itself: it leaves a mark in each database and waits until the process that runs
// the rounds has cleared it. Runs stored after the mark have higher rows and stay.
void Purge::DeleteAllExecution() {
    std::vector<Database*> marked;
    std::exception_ptr failure;
    for (Database* database : databases_.All()) {
        try {
            const std::string mark =
                FormatMark(database->Read([](Connection& connection) { return FindRows(connection, LastRow); }));
            database->Write([&](Connection& connection) { accounts::Configs::SetMark(connection, kMark, mark); });
            marked.push_back(database);
        } catch (const storage::Unavailable&) {
            // Kept until the end, so that the other databases are marked and waited for first. Any
            // other error ends the call here.
            failure = std::current_exception();
        }
    }
    {
        // The flag is changed under the lock so that the waiting thread can't miss it between its
        // check and its sleep.
        const std::lock_guard lock(mutex_);
        has_new_mark_ = true;
    }
    marked_.notify_all();
    // Polls the databases, since another process may be doing the work and can't notify this one.
    // Only those that were marked count; an unreachable one would never be cleared.
    for (const auto deadline = Clock::now() + kTimeout; AnyHasMark(marked) && Clock::now() < deadline;)
        std::this_thread::sleep_for(kWatchInterval);
    if (failure) std::rethrow_exception(failure);
}

void Purge::DeleteMarked(Database& database, const std::stop_token& stop) {
    const std::string mark = ReadMark(database);
    if (mark.empty()) return;
    for (const auto& [week, newest] : ParseMark(mark)) {
        const auto projects = database.Read([&](Connection& connection) {
            std::vector<std::string> found;
            ForEachWeek(connection, {week}, {}, [&](const RunTables& tables) { found = ProjectsWithRuns(tables); });
            return found;
        });
        // So far ahead that each ended run is due, whatever the retention of its project.
        const base::Time any_time = base::Now() + std::chrono::years(100);
        for (const std::string& project : projects) DeleteUpTo(database, week, {project, any_time}, newest, stop);
    }
    // After a stop the mark remains, and the next round, in whichever process, goes on with it.
    if (stop.stop_requested()) return;
    database.Write([&](Connection& connection) {
        // A newer mark stays.
        if (accounts::Configs::GetMark(connection, kMark) == mark) accounts::Configs::SetMark(connection, kMark, "");
    });
}

// Goes through the rows up to `newest` in blocks of kBlockRows. NextEnded jumps to the next block
// with an ended run; there the due runs are deleted, and for those that stay the earliest time
// worth another look goes into first_ends_.
void Purge::DeleteUpTo(Database& database, Week week, const ExpiredRuns& expired, std::int64_t newest,
                       const std::stop_token& stop) {
    const auto read = [&](auto look, auto... values) {
        return database.Read([&](Connection& connection) {
            return look(RunTables(connection, week, expired.project), expired, values...);
        });
    };
    std::map<std::int64_t, base::Time>& first_ends = first_ends_[{&database, week, expired.Key()}];
    for (std::int64_t passed = 0; !stop.stop_requested();) {
        const auto next = read(NextEnded, passed, newest);
        if (!next) return;
        const std::int64_t block = *next / kBlockRows;
        // The last row of the block. If kBlockRows were 1000, row 2345 would lie in block 2,
        // `passed` would become 2999, and the next search would begin at row 3000.
        passed = (block + 1) * kBlockRows - 1;
        // Nothing that stayed in this block ended before the cutoff, so it needn't be read. As the
        // cutoff moves on with time, it overtakes the stored time and the block is read again.
        if (const auto known = first_ends.find(block); known != first_ends.end() && known->second >= expired.before)
            continue;

        // Taken before the rows are read, so a run that ends during the reading isn't earlier than
        // the time remembered for its block.
        base::Time first_end = base::Now();  // open runs end later
        std::vector<EndedRun> ended = read(ReadEnded, *next, std::min(passed, newest));
        // Asked anew for each block, as runs begin and end while the earlier blocks are being
        // deleted.
        const auto origins =
            database.Read([&](Connection& connection) { return FindOrigins(connection, expired.project); });
        // Moves the due runs to the front; `staying` is the rest, those not yet expired and the
        // origins of others.
        const auto staying = std::ranges::partition(
            ended, [&](const EndedRun& run) { return run.end < expired.before && !origins.contains(run.run.uid); });
        for (const EndedRun& run : staying) first_end = std::min(first_end, NextLook(run, expired));
        const std::span due(ended.begin(), staying.begin());
        for (std::size_t done = 0; done < due.size() && !stop.stop_requested(); done += kBatchSize)
            DeleteRuns(database, week, expired.project, due.subspan(done, std::min(kBatchSize, due.size() - done)),
                       stop);
        // A time is remembered only for a block that was dealt with completely. If it reaches
        // beyond `newest`, its later rows weren't looked at, and after a stop due runs may be left
        // in it. An entry would hide both from later rounds.
        if (staying.empty() || passed > newest || stop.stop_requested()) first_ends.erase(block);
        else first_ends[block] = first_end;
    }
}

void Purge::DeleteRuns(Database& database, Week week, const std::string& project, std::span<const EndedRun> ended,
                       const std::stop_token& stop) {
    std::vector<std::int64_t> ids;
    std::vector<accounts::OldRun> runs;
    for (const EndedRun& one : ended) {
        ids.push_back(one.id);
        runs.push_back(one.run);
    }
    // The index can't find their words without their texts, so it lets go of them first: should this process end in
    // between, the runs go all the same in the next round.
    const std::vector<SearchEntry> found_by = ReadSearchEntries(database, ids);
    RemoveWords(database, found_by);
    // Comes before the rows are deleted: should the process end in between, the next round still
    // finds the runs and asks for this again.
    if (data_) data_->ForgetElsewhere(project, runs);
    // Throttling: other writers get a little more time than the deletion blocked them, so that a busy server deletes
    // about as many runs as it can store. On MySQL they work concurrently. The time spent waiting for them doesn't
    // count.
    const auto in_the_way = database.Write([&](Connection& connection) {
        const auto began = Clock::now();
        Delete(RunTables(connection, week, project), project, ids, runs, data_);
        // Where writers work concurrently the time is zero, and Rest returns without a pause.
        return connection.IsSqlite() ? Clock::now() - began : 0ns;
    });
    RemoveWords(database, found_by);  // the index may have come to them only now
    // Counts the entries that were found, not the runs, as some may have none in the index.
    removed_words_ += static_cast<std::int64_t>(found_by.size());
    // If the transaction held up others for 40 ms, this waits for 60 ms.
    Rest(in_the_way * 3 / 2, stop);
}

void Purge::Rest(Clock::duration time, const std::stop_token& stop) {
    std::unique_lock lock(mutex_);
    std::condition_variable_any never;
    // Nobody notifies this condition and its predicate stays false, so the wait ends when the time
    // is over or a stop is requested.
    never.wait_for(lock, stop, time, [] { return false; });
}

void Purge::DeleteLooseLinks(const std::stop_token& stop) {
    Attempts attempts;
    for (Database* database : databases_.All()) attempts.On(*database, [&] { DeleteLooseLinks(*database, stop); });
}

// Goes through the links in the order of their rows, a page of kBatchSize at a time, and remembers
// for each database how far it came. So a later call in the same process reads only the links
// after that.
void Purge::DeleteLooseLinks(Database& database, const std::stop_token& stop) {
    const base::Time old = base::Now() - 24h;
    std::int64_t& last_link = last_links_[&database];
    while (!stop.stop_requested()) {
        std::vector<std::int64_t> loose;
        std::int64_t last = last_link;
        database.Read([&](Connection& connection) {
            const storage::Bound values[] = {Text(Status::Done), old, last_link, static_cast<std::int64_t>(kBatchSize)};
            const auto rows = connection.Run(
                "select id, create_at, c_status=? and update_at<?, p_uid from sub_execution where id>? "
                "order by id limit ?",
                values);
            // Ends at the first link that is younger than a day; it and those after it are left
            // for a later call.
            while (rows->Next() && rows->Time(1) < old) {
                last = rows->Integer(0);
                // Loose is a link whose child was done more than a day ago and whose parent is
                // found in no week.
                if (rows->Integer(2) != 0 && !LocateRun(connection, {}, rows->Text(3))) loose.push_back(last);
            }
        });
        // No further link is old enough, whether the page was empty or began with a young one.
        if (last == last_link) return;
        if (!loose.empty())
            database.Write([&](Connection& connection) {
                for (const std::int64_t id : loose) connection.Delete<SubExecution>("where id=?", id);
            });
        // Moves on only after the deletion, so that an error there leaves the page to be read
        // again.
        last_link = last;
    }
}

void Purge::DeleteUnusedVersions() {
    // By workflow, with the projects in which it has been.
    const auto deleted = databases_.Main().Read([](Connection& connection) {
        std::map<std::int64_t, std::vector<std::string>> found;
        const auto rows = connection.Run(
            "select distinct h.workflow_id, h.project from workflow_history h where not exists "
            "(select 1 from workflow w where w.id=h.workflow_id)",
            {});
        while (rows->Next()) found[rows->Integer(0)].push_back(rows->Text(1));
        return found;
    });
    Attempts attempts;
    std::set<std::int64_t> unused;
    for (const auto& [workflow_id, projects] : deleted) {
        const auto has_no_runs = [&](const std::string& project) {
            bool has_runs = true;  // also assumed when its database is unreachable
            attempts.OnProject(databases_, project, [&](Database& database) {
                has_runs =
                    database.Read([&](Connection& connection) { return HasRuns(connection, project, workflow_id); });
            });
            return !has_runs;
        };
        // One project that still has runs, or whose database can't be asked, is enough to keep the
        // versions.
        if (std::ranges::all_of(projects, has_no_runs)) unused.insert(workflow_id);
    }
    for (const std::int64_t workflow_id : unused)
        if (unused_.contains(workflow_id))
            databases_.Main().Write([&](Connection& connection) {
                connection.Delete<workflows::WorkflowHistory>("where workflow_id=?", workflow_id);
            });
    // Replaced rather than extended: a workflow that had runs in between must be found unused
    // twice again.
    unused_ = unused;
}

}  // namespace runs
