#pragma once

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "runs/records/execution.h"
#include "runs/runs.h"
#include "workflows/definitions.h"

namespace runs {

// How far the full-text index has come. The row lies beside the index, so that a crash leaves no gap.
struct SearchProgress {
    std::int64_t id = 0;
    std::int64_t passed = 0;  // up to this row of `execution` nothing is missing
    std::int64_t writes = 0;  // the highest number of a write; the main database announces each

    static storage::Layout Table() { return {.table = "search_progress"}; }
};
BOOST_DESCRIBE_STRUCT(SearchProgress, (), (id, passed, writes))

// On SQLite, adds runs that have ended to the full-text index, a little later and many at once, following the rows in
// their order. A run's closing save writes its search text; those that have none, because their process had ended
// before them, get it here.
class SearchIndex final : public Observer {
public:
    SearchIndex(storage::Databases& databases, workflows::Definitions& definitions)
        : databases_(databases), definitions_(definitions) {}

    void Closed(Run& run) override;

    // Starts indexing in the background.
    void Start();
    // One step of the work. False when nothing is left to do.
    bool Step();

private:
    struct Row {
        std::int64_t id;
        std::string uid;
    };
    struct Text {
        std::int64_t id;
        std::string text;
    };

    void Loop(const std::stop_token& stop);
    void WaitForFile(const std::stop_token& stop);
    void TakeUp();
    void Reset();
    std::vector<Row> Next();
    std::vector<Row> ReadOn();
    void Write(const std::vector<Row>& rows);
    std::vector<Text> MissingTexts(const std::vector<std::int64_t>& ids);
    std::string TextOf(storage::Connection& connection, std::int64_t id);
    std::int64_t Mark();

    storage::Databases& databases_;
    workflows::Definitions& definitions_;
    std::int64_t passed_ = -1;  // the last row that was looked at; -1 until the first step
    bool is_behind_ = false;    // the last step has left some

    std::mutex mutex_;
    std::condition_variable_any news_;
    int ended_ = 0;  // runs since the last step began
    // Rows that were passed while their runs were open, and those among them whose runs have ended since.
    std::map<std::string, std::int64_t, std::less<>> open_;
    std::vector<Row> late_;

    std::jthread thread_;
};

// What the index knows of a run.
struct SearchEntry {
    std::int64_t row;
    std::string text;
    std::string project;
    std::int64_t workflowId;
    std::string status;
};

// Of the runs in these rows, those that have their text. MySQL has no such index, so there are none.
std::vector<SearchEntry> ReadSearchEntries(storage::Database& database, const std::vector<std::int64_t>& rows);
// Both pass over what the index has already, or lacks. It takes many at once far quicker than one by one.
void InsertExecutionFTS(storage::Database& database, const std::vector<SearchEntry>& entries);
void DeleteExecutionFTS(storage::Database& database, const std::vector<SearchEntry>& entries);

// How many runs the index has.
std::int64_t CountExecutionFTS(storage::Database& database);
// The index only notes what is deleted, and frees the space of old words when its parts are merged. Each call does a
// little of that, the first one with `begins`. False when nothing is left to do.
bool MergeExecutionFTS(storage::Database& database, bool begins);

}  // namespace runs
