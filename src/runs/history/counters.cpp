/*
 * Counts ended runs and node steps in memory, spread over shards, and moves them into the tables
 * as numbered batches. A flush empties the shards into one Counts and writes it in a single
 * transaction together with the batch number. If the write fails, the counts return to a shard; if
 * its outcome is unknown, they wait in `unclear_` and are sent again under the same number, which
 * RecordBatch recognises if it was stored. Flushes exclude each other and readers through
 * `moving_`.
 */
#include "runs/history/counters.h"

#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <optional>
#include <utility>

#include "base/crypto/crypto.h"
#include "base/log/log.h"

namespace runs {
namespace {

// False when the row is there, which another process may have just inserted.
template <class Row>
bool TryInsert(storage::Connection& connection, Row row) try {
    connection.Insert(row);
    return true;
} catch (const storage::DuplicateKey&) {
    return false;
}

}  // namespace

// Batch numbers start at 1 in every object, so the random name keeps those of different processes
// and restarts apart.
Counters::Counters(storage::Databases& databases) : databases_(databases), writer_(base::RandomHex(16)) {}

Counters::~Counters() { CacheDailyStatisticToDB(); }

// A thread draws its number at its first call and keeps it. With 16 shards, the threads numbered 0
// and 16 share shard 0, so the shard's mutex is still needed.
Counters::Shard& Counters::Mine() {
    static std::atomic<std::size_t> threads = 0;
    thread_local const std::size_t number = threads++;
    return shards_[number % shards_.size()];
}

void Counters::NodeRan(Run& run, const Instance& instance) {
    const std::int64_t workflow_id = run.Record().workflowId;
    // Runs without a stored workflow have no id above 0 and are not counted.
    if (workflow_id <= 0) return;
    Shard& shard = Mine();
    const std::lock_guard lock(shard.mutex);
    ++shard.counts.nodes[workflow_id][run.NodeOf(instance).app->instId];
}

void Counters::Closed(Run& run) {
    const std::int64_t workflow_id = run.Record().workflowId;
    if (workflow_id <= 0) return;
    // The date is that of the end: a run from 23:59 to 00:01 counts for the new day. Its text is
    // made anew only when the minute changes, which spares most runs the formatting and still
    // catches midnight.
    const auto minute = std::chrono::floor<std::chrono::minutes>(run.endAt);
    Shard& shard = Mine();
    const std::lock_guard lock(shard.mutex);
    if (shard.minute != minute) {
        shard.minute = minute;
        shard.date = base::TimeText(minute).substr(0, 10);
    }
    Count& count = shard.counts.runs[{workflow_id, run.status, shard.date}];
    // The first run of a key also sets its project, which the rows need later.
    if (count.count++ == 0) count.project = run.Record().project;
    const auto count_place = [&](PlaceCounts& places, const std::string& place) {
        if (place.empty()) return;
        Count& callers = places[{workflow_id, place, shard.date}];
        if (callers.count++ == 0) callers.project = run.Record().project;
    };
    count_place(shard.counts.countries, run.Record().ipCountry);
    count_place(shard.counts.provinces, run.Record().ipProvince);
}

// Sums key by key, so it serves both to gather the shards and to put counts back into a shard that
// has gained new ones meanwhile.
void Counters::Counts::Add(const Counts& other) {
    const auto add = [](auto& to, const auto& from) {
        for (const auto& [key, count] : from) {
            Count& sum = to[key];
            sum.project = count.project;
            sum.count += count.count;
        }
    };
    add(runs, other.runs);
    add(countries, other.countries);
    add(provinces, other.provinces);
    for (const auto& [workflow_id, of_workflow] : other.nodes)
        for (const auto& [node_id, count] : of_workflow) nodes[workflow_id][node_id] += count;
}

template <class Row>
void Counters::StorePlaces(storage::Connection& connection, const PlaceCounts& counts, std::string_view column,
                           std::string Row::*place) {
    // `column` becomes part of the SQL and must name the same column that `place` points to.
    const std::string add =
        fmt::format("`count`=`count`+? where project=? and workflow_id=? and {}=? and `date`=?", column);
    for (const auto& [key, count] : counts) {
        const auto was_there = [&] {
            return connection.Update<Row>(add, count.count, count.project, key.workflowId, key.place, key.date) > 0;
        };
        Row row{.project = count.project, .workflowId = key.workflowId, .count = count.count, .date = key.date};
        row.*place = key.place;
        // Two processes may both find no row. One inserts its 3, the other's insert of 2 meets the
        // duplicate key, and its second update makes 5.
        if (!was_there() && !TryInsert(connection, row)) was_there();
    }
}

// All processes lock the rows in the same order.
void Counters::Store(storage::Connection& connection, const Counts& counts) {
    for (const auto& [key, count] : counts.runs) {
        const DailyExecCount row{.project = count.project,
                                 .workflowId = key.workflowId,
                                 .status = std::string(Text(key.status)),
                                 .count = count.count,
                                 .date = key.date};
        const auto add = [&] {
            // Old tables may have several rows of a kind; their sum is what counts.
            const auto id = connection.Value<std::int64_t>(
                "select id from daily_exec_count where project=? and workflow_id=? and status=? and `date`=? limit 1",
                row.project, row.workflowId, row.status, row.date);
            return id && connection.Update<DailyExecCount>("`count`=`count`+? where id=?", row.count, *id) > 0;
        };
        if (!add() && !TryInsert(connection, row)) add();
    }
    StorePlaces(connection, counts.countries, "country", &DailyCountryCount::country);
    StorePlaces(connection, counts.provinces, "province", &DailyProvinceCount::province);
    std::vector<AppInstCount> nodes;
    for (const auto& [workflow_id, of_workflow] : counts.nodes)
        for (const auto& [node_id, count] : of_workflow)
            nodes.push_back({.workflowId = workflow_id, .instIdMd5 = base::MD5(node_id), .count = count});
    // An unordered map has no fixed order. Without sorting, two processes could lock the same rows
    // in opposite order and block each other.
    std::ranges::sort(nodes, {}, [](const AppInstCount& row) { return std::tie(row.workflowId, row.instIdMd5); });
    for (const AppInstCount& row : nodes) {
        const auto add = [&] {
            return connection.Update<AppInstCount>("`count`=`count`+? where workflow_id=? and inst_id_md5=?", row.count,
                                                   row.workflowId, row.instIdMd5) > 0;
        };
        if (!add() && !TryInsert(connection, row)) add();
    }
}

// False when this batch is stored already.
bool Counters::RecordBatch(storage::Connection& connection) const {
    // Sending batch 7 again after it was stored finds no smaller number to raise, and the insert
    // then meets the writer's existing row, so the answer is false. This must share a transaction
    // with Store, so that number and counts are kept or lost together.
    if (connection.Update<CountBatch>("batch=? where writer=? and batch<?", batch_, writer_, batch_) > 0) return true;
    // Past this line it is the writer's first batch, so old rows are looked for once per writer.
    // The delete names the batch it has read and spares a row whose writer has moved on since.
    if (!TryInsert(connection, CountBatch{.writer = writer_, .batch = batch_})) return false;
    // The rows of processes that have ended.
    for (const CountBatch& old :
         connection.Select<CountBatch>("where update_at<?", base::Now() - std::chrono::days(30)))
        connection.Delete<CountBatch>("where id=? and batch=?", old.id, old.batch);
    return true;
}

void Counters::WriteBatch(const Counts& counts) {
    // At this isolation level the repeated select in Store sees a row that another process has
    // committed since the transaction began.
    databases_.Main().Write(
        [&](storage::Connection& connection) {
            if (RecordBatch(connection)) Store(connection, counts);
        },
        storage::Isolation::ReadCommitted);
    // Not reached when Write throws, so the next attempt uses the same number.
    ++batch_;
}

void Counters::CacheDailyStatisticToDB() {
    const std::unique_lock moving(moving_);
    Counts counts;
    try {
        // The unclear counts go first, as `batch_` is still their number. New counts under it
        // would be skipped if that batch turned out to be stored.
        if (unclear_) WriteBatch(*unclear_);
        unclear_.reset();
        for (Shard& shard : shards_) {
            const std::lock_guard lock(shard.mutex);
            // The shard is locked just for the swap; runs that end during the write go on
            // counting.
            counts.Add(std::exchange(shard.counts, {}));
        }
        if (counts.IsEmpty()) return;
        WriteBatch(counts);
        is_failing_ = false;
    } catch (const storage::UnclearCommit& error) {
        base::log::Warning("The daily statistics may not be written, asking again later: {}", error.Cause());
        // If `unclear_` is set, it was the repeated write that failed: it stays as it is, and
        // `counts` is still empty.
        if (!unclear_) unclear_ = std::move(counts);
    } catch (const std::exception& error) {
        if (!std::exchange(is_failing_, true))
            base::log::Warning("The daily statistics can't be written, trying again each second: {}", error.what());
        Shard& shard = Mine();
        const std::lock_guard lock(shard.mutex);
        shard.counts.Add(counts);
    }
}

}  // namespace runs
