#include "runs/history/search_index.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>

#include "accounts/projects/configs.h"
#include "base/log/log.h"
#include "base/text/characters.h"
#include "runs/live/search_text.h"
#include "runs/records/excerpt.h"
#include "runs/records/execution_rows.h"
#include "runs/saving/run_rows.h"
#include "runs/saving/stored_passes.h"

namespace runs {
namespace {

using namespace std::chrono_literals;

constexpr std::size_t kBatchSize = 3000;         // runs in one transaction
constexpr std::int64_t kMaxRowsPerRead = 20000;  // rows in one read
constexpr std::chrono::seconds kIdle{10};        // polls this often even without a notification
// A run costs the index far less among hundreds than alone, so it waits for so many, or so long.
constexpr int kEnough = 500;
constexpr std::chrono::milliseconds kGather{100};
constexpr std::int64_t kMergedPages = 100;  // of the index, in one transaction of some milliseconds

// Under this name the main database keeps the number of the last announced write.
const std::string kMark = "search_index_writes";

std::int64_t AnnouncedWrites(storage::Connection& main) {
    const std::string mark = accounts::Configs::GetMark(main, kMark);
    std::int64_t writes = 0;
    std::from_chars(mark.data(), mark.data() + mark.size(), writes);
    return writes;
}

// Numbers a write to the index that is about to follow. The main database keeps the number: when it is restored from a
// backup and the index knows a higher one, they no longer fit, and the index begins anew.
std::int64_t AnnounceWrite(storage::Connection& main) {
    const std::int64_t write = AnnouncedWrites(main) + 1;
    accounts::Configs::SetMark(main, kMark, std::to_string(write));
    return write;
}

std::vector<std::int64_t> IdsOf(const auto& rows) {
    std::vector<std::int64_t> ids;
    for (const auto& row : rows) ids.push_back(row.id);
    return ids;
}

std::string JsonList(const std::vector<std::int64_t>& ids) { return fmt::format("[{}]", fmt::join(ids, ",")); }

// The rows of these that the index has already, in order.
std::vector<std::int64_t> Indexed(storage::Connection& index, const std::vector<SearchEntry>& entries) {
    std::vector<std::int64_t> rows;
    for (const SearchEntry& entry : entries) rows.push_back(entry.row);
    return index.List<std::int64_t>(
        "select id from execution_fts_docsize where id in (select value from json_each(?)) order by id",
        JsonList(rows));
}

// These two don't ask within their statement whether the index has the row: SQLite would then write the index to the
// file after each one, which takes it several times as long.
void Insert(storage::Connection& index, const std::vector<SearchEntry>& entries) {
    const std::vector<std::int64_t> indexed = Indexed(index, entries);
    for (const SearchEntry& entry : entries)
        if (!std::ranges::binary_search(indexed, entry.row))
            index.Execute(
                "insert into execution_fts(rowid, search_text, project, workflow_id, status) values (?,?,?,?,?)",
                entry.row, entry.text, entry.project, entry.workflowId, entry.status);
}

// The index keeps no texts of its own: it must be told which words to take out.
void Delete(storage::Connection& index, const std::vector<SearchEntry>& entries) {
    const std::vector<std::int64_t> indexed = Indexed(index, entries);
    for (const SearchEntry& entry : entries)
        if (std::ranges::binary_search(indexed, entry.row))
            index.Execute(
                "insert into execution_fts(execution_fts, rowid, search_text, project, workflow_id, status) "
                "values ('delete',?,?,?,?,?)",
                entry.row, entry.text, entry.project, entry.workflowId, entry.status);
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

// Its file may be locked, or the disk full, for longer than a start can wait.
void SearchIndex::WaitForFile(const std::stop_token& stop) {
    storage::Database& main = databases_.Main();
    while (!main.FullTexts() && !stop.stop_requested()) {
        main.OpenFullTexts();
        if (main.FullTexts()) return;
        std::unique_lock lock(mutex_);
        news_.wait_for(lock, stop, kIdle, [] { return false; });
    }
}

void SearchIndex::Loop(const std::stop_token& stop) {
    WaitForFile(stop);
    while (!stop.stop_requested()) {
        {
            const std::lock_guard lock(mutex_);
            ended_ = 0;
        }
        bool more = false;
        try {
            more = Step();
        } catch (const base::Error& error) {
            base::log::Error("The search index can't be written, trying again: {} {}", error.what(), error.Cause());
            is_behind_ = false;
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
    try {
        if (passed_ < 0) TakeUp();
    } catch (const storage::Damaged&) {
        Reset();
    }
    const std::int64_t passed = passed_;
    const std::vector<Row> rows = Next();
    is_behind_ = rows.size() >= kBatchSize;
    if (rows.empty()) return passed_ != passed;
    try {
        Write(rows);
    } catch (const storage::Damaged&) {
        Reset();
    } catch (...) {
        const std::lock_guard lock(mutex_);
        late_.insert(late_.end(), rows.begin(), rows.end());
        throw;
    }
    return true;
}

void SearchIndex::Reset() {
    passed_ = -1;  // should this fail, the next step takes it up again
    databases_.Main().ResetFullTexts();
    TakeUp();
}

// Goes on where the last process was. The index begins anew when it is gone, or when it is ahead of the database, which
// comes from a backup then: other runs get the numbers of those that it lacks.
void SearchIndex::TakeUp() {
    storage::Database& index = *databases_.Main().FullTexts();
    index.Prepare({storage::TableOf<SearchProgress>()});
    const auto stored = index.Read([](storage::Connection& connection) { return connection.Find<SearchProgress>(""); });
    const std::int64_t announced = databases_.Main().Read(AnnouncedWrites);
    const bool fits = stored && stored->writes <= announced;
    if (!fits)
        index.Write([&](storage::Connection& connection) {
            connection.Execute("insert into execution_fts(execution_fts) values ('delete-all')");
            connection.Delete<SearchProgress>("");
            SearchProgress row{.writes = announced};
            connection.Insert(row);
        });
    passed_ = fits ? stored->passed : 0;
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
    storage::Database& main = databases_.Main();
    const std::vector<std::int64_t> ids = IdsOf(rows);
    const std::vector<Text> texts = MissingTexts(ids);
    std::int64_t write = 0;
    main.Write([&](storage::Connection& connection) {
        write = AnnounceWrite(connection);
        for (const auto& [id, text] : texts)
            connection.Execute("update execution set search_text=? where id=? and search_text=''", text, id);
    });
    const std::vector<SearchEntry> entries = ReadSearchEntries(main, ids);
    const std::int64_t mark = Mark();
    main.FullTexts()->Write([&](storage::Connection& index) {
        Insert(index, entries);
        index.Update<SearchProgress>("passed=?, writes=max(writes,?)", mark, write);
    });

    // Runs that were deleted meanwhile leave it again.
    std::vector<SearchEntry> deleted;
    main.Read([&](storage::Connection& connection) {
        const auto left = connection.List<std::int64_t>(
            "select id from execution where id in (select value from json_each(?)) order by id", JsonList(ids));
        std::ranges::copy_if(entries, std::back_inserter(deleted),
                             [&](const SearchEntry& entry) { return !std::ranges::binary_search(left, entry.row); });
    });
    DeleteExecutionFTS(main, deleted);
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
    std::optional<Execution> execution = connection.Find<Execution>("where id=?", id);
    if (!execution) return {};
    execution->workflowOutput = ReadOutput(execution->triggerData, std::move(execution->workflowOutput));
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

std::vector<SearchEntry> ReadSearchEntries(storage::Database& database, const std::vector<std::int64_t>& rows) {
    std::vector<SearchEntry> entries;
    if (!database.FullTexts()) return entries;
    database.Read([&](storage::Connection& connection) {
        const std::string list = JsonList(rows);
        const storage::Bound values[] = {std::string_view(list)};
        // The index wants them in the order of their rows.
        const auto found = connection.Run(
            "select id, search_text, project, workflow_id, status from execution "
            "where id in (select value from json_each(?)) and search_text<>'' order by id",
            values);
        while (found->Next())
            entries.push_back({found->Integer(0), found->Text(1), found->Text(2), found->Integer(3), found->Text(4)});
    });
    return entries;
}

void InsertExecutionFTS(storage::Database& database, const std::vector<SearchEntry>& entries) {
    if (entries.empty()) return;
    database.FullTexts()->Write([&](storage::Connection& index) { Insert(index, entries); });
}

void DeleteExecutionFTS(storage::Database& database, const std::vector<SearchEntry>& entries) {
    if (entries.empty()) return;
    const auto is_indexed = [&](storage::Connection& index) { return !Indexed(index, entries).empty(); };
    if (!database.FullTexts()->Read(is_indexed)) return;
    const std::int64_t write = database.Write(AnnounceWrite);
    database.FullTexts()->Write([&](storage::Connection& index) {
        Delete(index, entries);
        index.Update<SearchProgress>("writes=max(writes,?)", write);
    });
}

std::int64_t CountExecutionFTS(storage::Database& database) {
    return database.FullTexts()->Read([](storage::Connection& index) {
        return index.Value<std::int64_t>("select count(*) from execution_fts_docsize").value_or(0);
    });
}

bool MergeExecutionFTS(storage::Database& database, bool begins) {
    return database.FullTexts()->Write([&](storage::Connection& index) {
        const auto changes = [&] { return index.Value<std::int64_t>("select total_changes()").value_or(0); };
        const std::int64_t before = changes();
        // A negative number has it merge all parts into one, and not only those of like size.
        index.Execute("insert into execution_fts(execution_fts, rank) values ('merge', ?)",
                      begins ? -kMergedPages : kMergedPages);
        return changes() - before >= 2;  // the statement itself counts as one
    });
}

}  // namespace runs
