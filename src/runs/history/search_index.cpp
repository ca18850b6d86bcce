#include "runs/history/search_index.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>

#include "accounts/projects/configs.h"
#include "base/characters.h"
#include "base/log/log.h"
#include "runs/history/search_text.h"
#include "runs/live/document.h"
#include "runs/live/run_rows.h"
#include "runs/records/execution_rows.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t kBatchSize = 100;         // runs in one transaction
constexpr std::int64_t kMaxRowsPerRead = 5000;  // rows in one read
constexpr int kShare = 5;                       // under load it works for one part in this many of the time
constexpr std::chrono::seconds kIdle{10};       // polls this often even without a notification
constexpr std::chrono::milliseconds kGather{50};

const std::string kMark = "search_index";

// What the index knows of a run. It wants them in the order of their rows.
const std::string kEntries =
    "id, search_text, project, workflow_id, status from execution "
    "where id in (select value from json_each(?)) and search_text<>'' order by id";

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
        const auto began = std::chrono::steady_clock::now();
        bool more = false;
        try {
            more = Step();
        } catch (const std::exception& error) {
            base::log::Error("The search index can't be written, trying again: {}", error.what());
        }
        const auto took = std::chrono::steady_clock::now() - began;
        std::unique_lock lock(mutex_);
        if (more) {
            if (ended_) pause_.wait_for(lock, stop, took * (kShare - 1), [] { return false; });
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
    {
        const std::lock_guard lock(mutex_);
        if (!late_.empty()) {
            const auto first = late_.end() - static_cast<std::ptrdiff_t>(std::min(late_.size(), kBatchSize));
            std::vector<Row> rows(first, late_.end());
            late_.erase(first, late_.end());
            return rows;
        }
    }
    return ReadOn();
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
            "select id, uid, status from execution where id>? and id<=? and engine=? and search_text='' "
            "order by id limit ?",
            values);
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
    std::erase_if(open, [&](const Row& row) {
        const auto status = databases_.Main().Read([&](storage::Connection& connection) {
            return connection.Value<std::string>("select status from execution where id=?", row.id);
        });
        return status && !IsFinal(ToStatus(*status));
    });
    const std::lock_guard lock(mutex_);
    for (Row& row : open)
        if (open_.erase(row.uid) > 0) ended.push_back(std::move(row));
    return ended;
}

void SearchIndex::Write(const std::vector<Row>& rows) {
    std::vector<std::string> texts;
    for (const Row& row : rows) texts.push_back(TextOf(row));
    const std::int64_t mark = Mark();
    databases_.Main().Write([&](storage::Connection& connection) {
        std::vector<std::int64_t> written;
        for (std::size_t number = 0; number < rows.size(); ++number) {
            // The row may be gone by now, or have its text since before the last crash.
            if (connection.Execute("update execution set search_text=? where id=? and search_text=''", texts[number],
                                   rows[number].id) > 0)
                written.push_back(rows[number].id);
        }
        InsertExecutionFTS(connection, written);
        if (mark != stored_mark_) accounts::Configs::SetMark(connection, kMark, std::to_string(mark));
    });
    stored_mark_ = mark;
}

std::string SearchIndex::TextOf(const Row& row) {
    return databases_.Main().Read([&](storage::Connection& connection) -> std::string {
        std::optional<Execution> execution = connection.Find<Execution>("where id=?", row.id);
        if (!execution) return {};
        try {
            const RunPtr run = ReadRun(connection, *execution, definitions_);
            return base::WithSpreadCharacters(ExtractSearchText(*execution, Document(*run)));
        } catch (const base::Error&) {  // its document can't be read
            return base::WithSpreadCharacters(ExtractSearchText(*execution, {}));
        }
    });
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
    connection.Execute("insert into execution_fts(rowid, search_text, project, workflow_id, status) select " + kEntries,
                       JsonList(ids));
}

// The index keeps no texts of its own: it must be told which words to take out.
void DeleteExecutionFTS(storage::Connection& connection, const std::vector<std::int64_t>& ids) {
    if (!connection.IsSqlite()) return;
    connection.Execute(
        "insert into execution_fts(execution_fts, rowid, search_text, project, workflow_id, status) select 'delete', " +
            kEntries,
        JsonList(ids));
}

}  // namespace runs
