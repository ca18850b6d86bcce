#include "runs/history/search_index.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>

#include "accounts/projects/configs.h"
#include "base/log/log.h"
#include "base/text/characters.h"
#include "runs/live/search_text.h"
#include "runs/records/execution_rows.h"
#include "runs/saving/run_rows.h"
#include "runs/saving/stored_passes.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t kBatchSize = 250;         // runs in one transaction
constexpr std::int64_t kMaxRowsPerRead = 5000;  // rows in one read
constexpr int kShare = 10;                      // under load it writes for one part in this many of the time
constexpr std::chrono::seconds kIdle{10};       // polls this often even without a notification
// A run costs the index half as much among a thousand as among fifty.
constexpr std::chrono::milliseconds kGather{50};
constexpr std::chrono::milliseconds kGatherUnderLoad{100};

const std::string kMark = "search_index";

// What the index knows of a run.
constexpr std::string_view kEntries =
    "id, search_text, project, workflow_id, status from execution where id in (select value from json_each(?))";
// Each run in the index has a row there.
constexpr std::string_view kIsIndexed =
    "exists (select 1 from execution_fts_docsize where execution_fts_docsize.id=execution.id)";

std::vector<std::int64_t> IdsOf(const auto& rows) {
    std::vector<std::int64_t> ids;
    for (const auto& row : rows) ids.push_back(row.id);
    return ids;
}

std::string JsonList(const std::vector<std::int64_t>& ids) { return fmt::format("[{}]", fmt::join(ids, ",")); }

}  // namespace

void SearchIndex::Start() {
    if (!databases_.Main().Read([](storage::Connection& connection) { return connection.IsSqlite(); })) return;
    thread_ = std::jthread([this](const std::stop_token& stop) { Loop(stop); });
}

void SearchIndex::Closed(Run& run) {
    if (run.IsFast()) return;
    const std::lock_guard lock(mutex_);
    ended_ = true;
    if (const auto found = open_.find(run.Uid()); found != open_.end()) {
        late_.push_back({found->second, found->first});
        open_.erase(found);
    }
    if (!waits_) return;
    waits_ = false;  // once is enough
    news_.notify_one();
}

void SearchIndex::Loop(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        {
            const std::lock_guard lock(mutex_);
            ended_ = false;
        }
        bool more = false;
        try {
            more = Step();
        } catch (const std::exception& error) {
            base::log::Error("The search index can't be written, trying again: {}", error.what());
        }
        std::unique_lock lock(mutex_);
        if (more) {
            if (ended_) pause_.wait_for(lock, stop, pause_after_, [] { return false; });
            continue;
        }
        waits_ = true;
        news_.wait_for(lock, stop, kIdle, [this] { return ended_; });
        waits_ = false;
        pause_.wait_for(lock, stop, kGather, [] { return false; });
    }
}

bool SearchIndex::Step() {
    if (passed_ < 0) {
        const std::string mark = databases_.Main().Read(
            [](storage::Connection& connection) { return accounts::Configs::GetMark(connection, kMark); });
        passed_ = 0;
        std::from_chars(mark.data(), mark.data() + mark.size(), passed_);
        stored_mark_ = passed_;
    }
    const std::int64_t passed = passed_;
    const std::vector<Row> rows = Next();
    if (rows.empty()) return passed_ != passed;
    try {
        Write(rows);
    } catch (...) {
        const std::lock_guard lock(mutex_);
        late_.insert(late_.end(), rows.begin(), rows.end());
        throw;
    }
    return true;
}

std::vector<SearchIndex::Row> SearchIndex::Next() {
    std::vector<Row> rows = ReadOn();
    const std::lock_guard lock(mutex_);
    const auto first = late_.end() - static_cast<std::ptrdiff_t>(std::min(late_.size(), kBatchSize));
    rows.insert(rows.end(), first, late_.end());
    late_.erase(first, late_.end());
    return rows;
}

// The next rows whose runs have ended. The others are remembered.
std::vector<SearchIndex::Row> SearchIndex::ReadOn() {
    std::vector<Row> ended;
    std::vector<Row> open;
    databases_.Main().Read([&](storage::Connection& connection) {
        const std::int64_t newest = LastRow(RunTables(connection, Week()));
        const std::int64_t until = std::min(newest, passed_ + kMaxRowsPerRead);
        const storage::Bound values[] = {passed_, until, kStandard, static_cast<std::int64_t>(kBatchSize)};
        const auto rows = connection.Run(
            "select id, uid, status from execution where id>? and id<=? and engine=? order by id limit ?", values);
        std::size_t count = 0;
        for (; rows->Next(); ++count) {
            Row row{rows->Integer(0), rows->Text(1)};
            passed_ = row.id;
            (IsFinal(ToStatus(rows->Text(2))) ? ended : open).push_back(std::move(row));
        }
        if (count < kBatchSize) passed_ = std::max(passed_, until);
    });
    if (open.empty()) return ended;

    {
        const std::lock_guard lock(mutex_);
        for (const Row& row : open) open_.emplace(row.uid, row.id);
    }
    // Runs that ended before they were put on the list: no further notification will come for them.
    databases_.Main().Read([&](storage::Connection& connection) {
        std::erase_if(open, [&](const Row& row) {
            const auto status = connection.Value<std::string>("select status from execution where id=?", row.id);
            return status && !IsFinal(ToStatus(*status));
        });
    });
    const std::lock_guard lock(mutex_);
    for (Row& row : open)
        if (open_.erase(row.uid) > 0) ended.push_back(std::move(row));
    return ended;
}

void SearchIndex::Write(const std::vector<Row>& rows) {
    const std::vector<std::int64_t> ids = IdsOf(rows);
    const std::vector<Text> texts = MissingTexts(ids);
    const std::int64_t mark = Mark();
    const auto blocked = databases_.Main().Write([&](storage::Connection& connection) {
        const auto began = std::chrono::steady_clock::now();
        for (const auto& [id, text] : texts)
            connection.Execute("update execution set search_text=? where id=? and search_text=''", text, id);
        InsertExecutionFTS(connection, ids);
        if (mark != stored_mark_) accounts::Configs::SetMark(connection, kMark, std::to_string(mark));
        return std::chrono::steady_clock::now() - began;
    });
    stored_mark_ = mark;
    pause_after_ = blocked * (kShare - 1);
    if (ids.size() < kBatchSize) pause_after_ = std::max<std::chrono::nanoseconds>(pause_after_, kGatherUnderLoad);
}

std::vector<SearchIndex::Text> SearchIndex::MissingTexts(const std::vector<std::int64_t>& ids) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        std::vector<Text> texts;
        for (const std::int64_t id : connection.List<std::int64_t>(
                 "select id from execution where id in (select value from json_each(?)) and search_text=''",
                 JsonList(ids)))
            texts.push_back({id, TextOf(connection, id)});
        return texts;
    });
}

std::string SearchIndex::TextOf(storage::Connection& connection, std::int64_t id) {
    const std::optional<Execution> execution = connection.Find<Execution>("where id=?", id);
    if (!execution) return {};
    try {
        const StoredPasses passes(connection, *execution, definitions_);
        return base::WithSpreadCharacters(ExtractSearchText(*execution, &passes));
    } catch (const base::Error&) {  // its document can't be read
        return base::WithSpreadCharacters(ExtractSearchText(*execution));
    }
}

// The row up to which everything is indexed.
std::int64_t SearchIndex::Mark() {
    const std::lock_guard lock(mutex_);
    std::int64_t mark = passed_;
    for (const auto& [uid, id] : open_) mark = std::min(mark, id - 1);
    for (const Row& row : late_) mark = std::min(mark, row.id - 1);
    return mark;
}

void InsertExecutionFTS(storage::Connection& connection, const std::vector<std::int64_t>& ids) {
    if (!connection.IsSqlite()) return;
    // It wants them in the order of their rows.
    static const std::string kInsert = fmt::format(
        "insert into execution_fts(rowid, search_text, project, workflow_id, status) "
        "select {} and search_text<>'' and not {} order by id",
        kEntries, kIsIndexed);
    connection.Execute(kInsert, JsonList(ids));
}

// The index keeps no texts of its own: it must be told which words to take out.
void DeleteExecutionFTS(storage::Connection& connection, const std::vector<std::int64_t>& ids) {
    if (!connection.IsSqlite()) return;
    static const std::string kDelete = fmt::format(
        "insert into execution_fts(execution_fts, rowid, search_text, project, workflow_id, status) "
        "select 'delete', {} and {} order by id",
        kEntries, kIsIndexed);
    connection.Execute(kDelete, JsonList(ids));
}

}  // namespace runs
