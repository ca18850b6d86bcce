#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <vector>

#include "accounts/page.h"
#include "runs/history/summaries.h"
#include "runs/records/execution.h"
#include "runs/records/where_clause.h"

namespace runs {

// Which runs a list shows; an empty member doesn't narrow it. Whoever adds a condition that no column tells puts it
// into `Takes`, by which "fast" runs are chosen, and into Selection::Between, by which rows are.
struct ExecutionFilter {
    std::string project;  // required
    std::string status;
    ListedExecution with;     // a run must have the same value in each column that has one here
    accounts::Period period;  // in which they began
    accounts::Period ended;   // in which they ended; open ones pass only if it is endless
    std::string keyword;      // words of the search text; the last one may be a prefix
    std::int64_t limit = 0;
    std::int64_t offset = 0;
    std::vector<std::string> moreStatus;  // runs with one of these pass a filter for `status`, too

    bool Takes(Status one) const;
    // Whatever the project and the keyword.
    bool Takes(const ListedExecution& run) const;
    // Whether the summaries of rows can tell how many runs pass: they have the runs of each workflow by their status,
    // and when these began. So they are asked for no condition that isn't named here.
    bool IsSummarized() const;

    bool operator==(const ExecutionFilter&) const = default;
};

// The runs of one week that pass a filter, whatever its keyword, block by block. It lives inside one read.
class Selection {
public:
    // The rows of a block, and how many of them pass.
    struct Stretch {
        std::int64_t first;
        std::int64_t last;
        std::int64_t count;
    };

    Selection(const RunTables& tables, const ExecutionFilter& filter);

    storage::Connection& Connection() const { return tables_.Connection(); }
    const ExecutionFilter& Filter() const { return filter_; }
    // Those that pass.
    const std::vector<Status>& Statuses() const { return statuses_; }
    // All that pass.
    std::int64_t Count() const;
    // Newest first, none of them empty.
    const std::vector<Stretch>& Stretches() const { return stretches_; }

    // Newest first. On MySQL, a `pattern` narrows them to those whose search text is `like` it, whatever the case and
    // the accents.
    std::vector<std::int64_t> Rows(const Stretch& stretch, const std::string& pattern = {}) const;

    // The conditions for the rows from `first` to `last`.
    WhereClause Between(std::int64_t first, std::int64_t last) const { return Between(first, last, statuses_); }

private:
    WhereClause Between(std::int64_t first, std::int64_t last, std::span<const Status> statuses) const;
    std::int64_t Count(const Block& block) const;
    std::int64_t CountRows(const Block& block, std::span<const Status> statuses) const;

    const RunTables tables_;
    const ExecutionFilter& filter_;
    std::vector<Status> statuses_;
    std::vector<Status> open_;  // those of them that runs have before their end
    std::vector<Stretch> stretches_;
};

}  // namespace runs
