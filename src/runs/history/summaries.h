#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <stop_token>
#include <string>
#include <vector>

#include "runs/records/execution_summary.h"
#include "runs/records/run_tables.h"
#include "runs/records/status.h"
#include "storage/database.h"

// Counting a million rows takes too long, and keeping counts up to date would cost every run. So the rows of runs are
// taken in blocks of consecutive ids, and a block that is full is summed up a little later. Readers add the summaries
// that are still valid and count the other blocks themselves: what they find is always exact. Each week has summaries
// of its own.
namespace runs {

inline constexpr std::int64_t kBlockRows = 2048;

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

// How long a run took; nothing when one of the two is missing.
std::chrono::milliseconds Duration(base::Time start, base::Time end);

// Invalidates the summaries of these rows. Call it in the transaction that deletes them.
void InvalidateSummaries(const RunTables& tables, const std::string& project, const std::vector<std::int64_t>& ids);

// Finding stale summaries takes a look at every open run, and finding those of old versions one at every summary.
// Figures are exact without that, only slower.
enum class Stale { Leave, Renew, RenewOld };
// Sums up the blocks that have become full, in the weeks that lists span.
void Summarise(storage::Database& database, const std::stop_token& stop = {}, Stale stale = Stale::RenewOld);

}  // namespace runs
