#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "accounts/page.h"
#include "runs/history/summaries.h"
#include "storage/database.h"

namespace runs {

class Counters;

// The runs of a project that are stored at one moment: all that its list shows.
struct StoredCounts {
    StatusCounts byStatus;
    std::int64_t today = 0;         // those that were started since midnight
    std::int64_t milliseconds = 0;  // what those that are "done" took together, and the slowest of them
    std::int64_t longest = 0;

    std::int64_t Of(Status status) const { return Sum(byStatus, std::span(&status, 1)); }
    std::int64_t Total() const { return Sum(byStatus, kRunStatuses); }
    // How many percent are "done" of those that ended by themselves, cut to tenths.
    double SuccessRate() const;
    // In milliseconds, of those that are "done".
    std::int64_t AverageTime() const;
};

// The runs that ended on each of some days, in the order of these.
struct EndedCounts {
    std::vector<std::int64_t> done;
    std::vector<std::int64_t> error;
};

struct CallerCounts {
    std::map<std::string, std::int64_t> byCountry;
    base::Time updateAt;  // {}: there are none
};

// Tells how many runs there are and were. Tests and runs that other runs have started count like any other.
//
// Stored runs are counted by their rows, whatever their status, until they are cleaned up. Ended runs are counted on
// the day of their end, and stay counted: also those of the engine "fast", which leave no row, and those that are
// deleted. Only runs without a stored workflow are missing there.
class RunCounts {
public:
    RunCounts(storage::Databases& databases, Counters& counters) : databases_(databases), counters_(counters) {}

    // Both of one workflow, or of all for 0.
    StoredCounts CountStored(const std::string& project, std::int64_t workflow_id = 0);
    // `dates` follow one another, as GetDateRange gives them.
    EndedCounts CountEnded(const std::string& project, std::int64_t workflow_id, const std::vector<std::string>& dates);
    // Since the workflow exists.
    StatusCounts CountEverEnded(const std::string& project, std::int64_t workflow_id);
    // Those of the ended runs that were called from a known country.
    CallerCounts CountCallers(const std::string& project, std::int64_t workflow_id,
                              const std::vector<std::string>& dates);

private:
    std::map<std::string, StatusCounts> CountByDate(const std::string& project, std::int64_t workflow_id,
                                                    const accounts::Period& days);

    storage::Databases& databases_;
    Counters& counters_;
};

}  // namespace runs
