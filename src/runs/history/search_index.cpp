#include "runs/history/search_index.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>

#include "base/log/log.h"
#include "base/text/characters.h"
#include "runs/live/search_text.h"
#include "runs/records/execution_rows.h"
#include "runs/saving/run_rows.h"
#include "runs/saving/stored_passes.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t kBatchSize = 1000;         // runs in one transaction
constexpr std::int64_t kMaxRowsPerRead = 20000;  // rows in one read
constexpr std::chrono::seconds kIdle{10};        // polls this often even without a notification
// A run costs the index far less among hundreds than alone, so it waits for so many, or so long.
constexpr int kEnough = 500;
constexpr std::chrono::milliseconds kGather{100};

// What the index knows of a run.
struct Entry {
    std::int64_t id;
    std::string text;
    std::string project;
    std::int64_t workflowId;
    std::string status;
};

std::vector<std::int64_t> IdsOf(const auto& rows) {
    std::vector<std::int64_t> ids;
    for (const auto& row : rows) ids.push_back(row.id);
    return ids;
}

std::string JsonList(const std::vector<std::int64_t>& ids) { return fmt::format("[{}]", fmt::join(ids, ",")); }

// In the order of their rows, as the index wants them. Those without a text can't be found.
std::vector<Entry> EntriesOf(storage::Database& database, const std::vector<std::int64_t>& ids) {
    return database.Read([&](storage::Connection& connection) {
        std::vector<Entry> entries;
        const std::string list = JsonList(ids);
        const storage::Bound values[] = {std::string_view(list)};
        const auto rows = connection.Run(
            "select id, search_text, project, workflow_id, status from execution "
            "where id in (select value from json_each(?)) and search_text<>'' order by id",
            values);
        while (rows->Next())
            entries.push_back({rows->Integer(0), rows->Text(1), rows->Text(2), rows->Integer(3), rows->Text(4)});
        return entries;
    });
}

void Insert(storage::Connection& index, const std::vector<Entry>& entries) {
    for (const Entry& entry : entries)
        index.Execute(
            "insert into execution_fts(rowid, search_text, project, workflow_id, status) select ?,?,?,?,? "
            "where not exists (select 1 from execution_fts_docsize where id=?)",
            entry.id, entry.text, entry.project, entry.workflowId, entry.status, entry.id);
}

}  // namespace

void SearchIndex::Start() {
    if (!databases_.Main().Read([](storage::Connection& connection) { return connection.IsSqlite(); })) return;
    thread_ = std::jthread([this](const std::stop_token& stop) { Loop(stop); });
}

void SearchIndex::Closed(Run& run) {
    if (run.IsFast()) return;
    const std::lock_guard lock(mutex_);
    if (const auto found = open_.find(run.Uid()); found != open_.end()) {
        late_.push_back({found->second, found->first});
        open_.erase(found);
    }
    if (++ended_ == 1 || ended_ == kEnough) news_.notify_one();
}

void SearchIndex::Loop(const std::stop_token& stop) {
    while (!stop.stop_requested()) {
        {
            const std::lock_guard lock(mutex_);
            ended_ = 0;
        }
        bool more = false;
        try {
            more = Step();
        } catch (const std::exception& error) {
            base::log::Error("The search index can't be written, trying again: {}", error.what());
            is_behind_ = false;
        }
        if (is_behind_) continue;
        std::unique_lock lock(mutex_);
        if (!more) news_.wait_for(lock, stop, kIdle, [this] { return ended_ > 0; });
        news_.wait_for(lock, stop, kGather, [this] { return ended_ >= kEnough; });
    }
}

bool SearchIndex::Step() {
    if (passed_ < 0) TakeUp();
    const std::int64_t passed = passed_;
    const std::vector<Row> rows = Next();
    is_behind_ = rows.size() >= kBatchSize;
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

// Goes on where the last process was. The index begins anew when it is gone, or when it knows runs that the database
// doesn't: after a restore, others get their numbers.
void SearchIndex::TakeUp() {
    storage::Database& index = *databases_.Main().FullTexts();
    index.Prepare({storage::TableOf<SearchProgress>()});
    const auto stored = index.Read([&](storage::Connection& connection) {
        const bool is_empty = !connection.Value<std::int64_t>("select id from execution_fts_docsize limit 1");
        const auto progress = connection.Find<SearchProgress>("");
        return is_empty && progress && progress->newest > 0 ? std::nullopt : progress;
    });
    const bool fits = stored && databases_.Main().Read([&](storage::Connection& connection) {
        if (const auto uid = connection.Value<std::string>("select uid from execution where id=?", stored->newest))
            return *uid == stored->newestUid;
        return connection.Value<std::int64_t>("select seq from sqlite_sequence where name='execution'").value_or(0) >=
               stored->passed;
    });
    progress_ = fits ? *stored : SearchProgress();
    if (!fits)
        index.Write([&](storage::Connection& connection) {
            connection.Execute("insert into execution_fts(execution_fts) values ('delete-all')");
            connection.Delete<SearchProgress>("");
            SearchProgress row;
            connection.Insert(row);
        });
    passed_ = progress_.passed;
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
    if (const std::vector<Text> texts = MissingTexts(ids); !texts.empty())
        databases_.Main().Write([&](storage::Connection& connection) {
            for (const auto& [id, text] : texts)
                connection.Execute("update execution set search_text=? where id=? and search_text=''", text, id);
        });
    const std::vector<Entry> entries = EntriesOf(databases_.Main(), ids);
    SearchProgress progress = progress_;
    progress.passed = Mark();
    if (const Row& newest = *std::ranges::max_element(rows, {}, &Row::id); newest.id > progress.newest) {
        progress.newest = newest.id;
        progress.newestUid = newest.uid;
    }
    databases_.Main().FullTexts()->Write([&](storage::Connection& index) {
        Insert(index, entries);
        index.Update<SearchProgress>("passed=?, newest=?, newest_uid=?", progress.passed, progress.newest,
                                     progress.newestUid);
    });
    progress_ = progress;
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

void InsertExecutionFTS(storage::Database& database, const std::vector<std::int64_t>& ids) {
    if (!database.FullTexts()) return;
    const std::vector<Entry> entries = EntriesOf(database, ids);
    database.FullTexts()->Write([&](storage::Connection& index) { Insert(index, entries); });
}

// The index keeps no texts of its own: it must be told which words to take out.
void DeleteExecutionFTS(storage::Database& database, const std::vector<std::int64_t>& ids) {
    if (!database.FullTexts()) return;
    const std::vector<Entry> entries = EntriesOf(database, ids);
    database.FullTexts()->Write([&](storage::Connection& index) {
        for (const Entry& entry : entries)
            index.Execute(
                "insert into execution_fts(execution_fts, rowid, search_text, project, workflow_id, status) "
                "select 'delete',?,?,?,?,? where exists (select 1 from execution_fts_docsize where id=?)",
                entry.id, entry.text, entry.project, entry.workflowId, entry.status, entry.id);
    });
}

}  // namespace runs
