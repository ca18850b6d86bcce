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

// On SQLite, adds runs that have ended to the full-text index, a little later and many at once: it follows the rows in
// their order and leaves most of the database's time to the runs themselves. Its progress is stored with what it
// writes, so that a crash leaves no gap. A run's closing save writes its search text; those that have none, because
// their process had ended before them, get it here.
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
    std::vector<Row> Next();
    std::vector<Row> ReadOn();
    void Write(const std::vector<Row>& rows);
    std::vector<Text> MissingTexts(const std::vector<std::int64_t>& ids);
    std::string TextOf(storage::Connection& connection, std::int64_t id);
    std::int64_t Mark();

    storage::Databases& databases_;
    workflows::Definitions& definitions_;
    std::int64_t passed_ = -1;                           // the last row that was looked at; -1 until the first step
    std::int64_t stored_mark_ = 0;                       // up to here nothing is missing
    std::chrono::steady_clock::duration pause_after_{};  // how long the last step leaves the database to a busy server

    std::mutex mutex_;
    std::condition_variable_any news_;   // notified when a run has ended
    std::condition_variable_any pause_;  // never notified: used for interruptible sleeps
    bool waits_ = false;
    bool ended_ = false;  // a run has ended since the last step began
    // Rows that were passed while their runs were open, and those among them whose runs have ended since.
    std::map<std::string, std::int64_t, std::less<>> open_;
    std::vector<Row> late_;

    std::jthread thread_;
};

// The index entries of the runs in these rows, as far as they have their text and are not in the index, or are. Call
// the second in the transaction that deletes the rows. The index takes many at once far quicker than one by one. MySQL
// has no such index.
void InsertExecutionFTS(storage::Connection& connection, const std::vector<std::int64_t>& ids);
void DeleteExecutionFTS(storage::Connection& connection, const std::vector<std::int64_t>& ids);

}  // namespace runs
