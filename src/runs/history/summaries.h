#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "runs/records/run_tables.h"
#include "runs/records/status.h"
#include "storage/database.h"

// Counting a million rows takes too long, and keeping counts up to date would cost every run. So the rows of runs are
// taken in blocks of consecutive ids, and a block that is full is summed up a little later. Readers add the summaries
// that are still valid and count the other blocks themselves: what they find is always exact. Each week has summaries
// of its own.
namespace runs {

inline constexpr std::int64_t kBlockRows = 2048;

// The totals of a project's runs, or of one of its workflows, in one block.
struct ExecutionSummary {
    std::int64_t id = 0;
    std::string project;
    std::int64_t workflowId = 0;  // 0: all of them
    std::int64_t block = 0;
    // The number of runs that were open, plus one for each deletion since. The summary is valid while exactly this many
    // are open.
    std::int64_t unsettled = 0;
    std::int64_t done = 0;
    std::int64_t error = 0;
    std::int64_t stop = 0;
    std::string firstStart;  // of those that had ended
    std::string lastStart;
    std::int64_t milliseconds = 0;  // what those that are "done" took together, and the slowest of them
    std::int64_t longest = 0;
    std::string nodes;  // TotalsByNode of the runs that had ended, as JSON; "" in rows of old versions

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(ExecutionSummary, (),
                      (id, project, workflowId, block, unsettled, done, error, stop, firstStart, lastStart,
                       milliseconds, longest, nodes))

using StatusCounts = std::map<Status, std::int64_t>;
std::int64_t Sum(const StatusCounts& counts, std::span<const Status> statuses);

struct Block {
    std::int64_t first = 0;  // the numbers of its rows
    std::int64_t last = 0;
    StatusCounts counts;
    std::optional<ExecutionSummary> summary;  // only if still valid
};

// The blocks in which the project has runs, newest first. A `workflow_id` above 0 narrows it to that workflow.
std::vector<Block> ReadBlocks(const RunTables& tables, const std::string& project, std::int64_t workflow_id);

// From the stored start to the stored end; nothing when one is missing.
std::chrono::milliseconds Duration(const std::string& start, const std::string& end);

// Invalidates the summaries of these rows. Call it in the transaction that deletes them.
void InvalidateSummaries(const RunTables& tables, const std::string& project, const std::vector<std::int64_t>& ids);

// Finding stale summaries takes a look at every open run, and finding those of old versions one at every summary.
// Figures are exact without that, only slower.
enum class Stale { Leave, Renew, RenewOld };
// Sums up the blocks that have become full, in the weeks that lists span.
void Summarise(storage::Database& database, const std::stop_token& stop = {}, Stale stale = Stale::RenewOld);

}  // namespace runs
