/*
 * Works out which runs of one week pass a filter, and looks at single rows only where sums can't
 * settle it. The constructor takes the blocks from ReadBlocks, counts the passing runs in each and
 * keeps those with at least one as stretches, in the same order. Rows then fetches the ids of one
 * stretch under the conditions by which rows are counted. The filter is held by reference, so it
 * must outlive the Selection and stay unchanged.
 */
#include "runs/history/selection.h"

#include <fmt/format.h>

#include <algorithm>

namespace runs {
namespace {

// Calls it for each column in which a run must have a certain value.
template <class Visitor>
void ForEachWanted(const ListedExecution& with, Visitor&& visitor) {
    json::ForEachMember<ListedExecution>([&](auto column) {
        const auto& value = with.*column.pointer;
        // A value equal to its type's default counts as no condition, so a filter can't ask for 0
        // or an empty text.
        if (value != std::remove_cvref_t<decltype(value)>()) visitor(column, value);
    });
}

// True unless the summary rules the block out: its first run began after the period, or its last
// end came before it. An empty `lastEnd` rules out nothing.
bool MayHaveEnded(const ExecutionSummary& block, const accounts::Period& period) {
    return (period.to.empty() || block.firstStart <= period.to) &&
           (block.lastEnd.empty() || block.lastEnd >= period.from);
}

}  // namespace

bool ExecutionFilter::Takes(Status one) const {
    return status.empty() || status == Text(one) || std::ranges::find(moreStatus, Text(one)) != moreStatus.end();
}

bool ExecutionFilter::Takes(const ListedExecution& run) const {
    bool has_all = true;
    ForEachWanted(with, [&](auto column, const auto& value) { has_all = has_all && run.*column.pointer == value; });
    return has_all && Takes(ToStatus(run.status)) && period.Has(base::TimeText(run.startAt)) &&
           (ended.IsEndless() || (run.endAt != base::Time{} && ended.Has(base::TimeText(run.endAt))));
}

bool ExecutionFilter::IsSummarized() const {
    // The copy leaves `ended` and the other columns of `with` at their defaults, so a value in one
    // of them makes the two differ. A new member does the same until it is named here, and then
    // rows are counted.
    return *this == ExecutionFilter{.project = project,
                                    .status = status,
                                    .with = {.workflowId = with.workflowId},
                                    .period = period,
                                    .keyword = keyword,
                                    .limit = limit,
                                    .offset = offset,
                                    .moreStatus = moreStatus};
}

Selection::Selection(const RunTables& tables, const ExecutionFilter& filter) : tables_(tables), filter_(filter) {
    for (const Status status : kRunStatuses) {
        if (!filter.Takes(status)) continue;
        statuses_.push_back(status);
        if (!IsFinal(status)) open_.push_back(status);
    }
    for (const Block& block : ReadBlocks(tables, filter.project, filter.with.workflowId))
        if (const std::int64_t count = Count(block); count > 0) stretches_.push_back({block.first, block.last, count});
}

std::int64_t Selection::Count() const {
    std::int64_t count = 0;
    for (const Stretch& stretch : stretches_) count += stretch.count;
    return count;
}

// Looks at rows only where the block's summary can't tell.
std::int64_t Selection::Count(const Block& block) const {
    if (block.summary && !MayHaveEnded(*block.summary, filter_.ended)) return 0;
    const accounts::Period& period = filter_.period;
    const std::int64_t all = Sum(block.counts, statuses_);
    const bool tells = filter_.IsSummarized();
    if (all == 0 || (tells && period.IsEndless())) return all;
    if (!tells || !block.summary) return CountRows(block, statuses_);

    // The summary has the start times of ended runs only.
    const std::int64_t open = Sum(block.counts, open_);
    const auto open_within = [&] { return open > 0 ? CountRows(block, open_) : 0; };
    const ExecutionSummary& ended = *block.summary;
    if (!period.Meets(ended.firstStart, ended.lastStart)) return open_within();
    // If 100 runs pass by status, 4 of them open, the 96 ended ones all began within the period.
    // Only the open ones are looked up; if 3 of them began in it, the result is 99.
    if (period.Has(ended.firstStart) && period.Has(ended.lastStart)) return all - open + open_within();
    return CountRows(block, statuses_);
}

std::int64_t Selection::CountRows(const Block& block, std::span<const Status> statuses) const {
    return Numbers(Connection(), "select count(*) from " + tables_.Executions(),
                   Between(block.first, block.last, statuses))
        .front();
}

std::vector<std::int64_t> Selection::Rows(const Stretch& stretch, const std::string& pattern) const {
    WhereClause where = Between(stretch.first, stretch.last);
    // A literal % or _ in the pattern must come with a ! before it.
    if (!pattern.empty()) where.Add("search_text collate utf8mb4_unicode_ci like ? escape '!'", {pattern});
    std::vector<std::int64_t> ids = Numbers(Connection(), "select id from " + tables_.Executions(), where);
    std::ranges::sort(ids, std::greater());
    return ids;
}

WhereClause Selection::Between(std::int64_t first, std::int64_t last, std::span<const Status> statuses) const {
    WhereClause where = RunsOf(filter_.project, 0, statuses);
    where.Add("id between ? and ?", {first, last});
    ForEachWanted(filter_.with, [&](auto column, const auto& value) {
        where.Add(fmt::format("`{}`=?", json::SnakeCase(column.name)), {storage::Connection::ToBound(value)});
    });
    if (!filter_.period.from.empty()) where.Add("start_at>=?", {filter_.period.from});
    if (!filter_.period.to.empty()) where.Add("start_at<=?", {filter_.period.to});
    // Open runs have an empty `end_at`, which would pass when only `to` is set, since '' sorts
    // before any time.
    if (!filter_.ended.IsEndless()) where.Add("end_at<>'' and end_at>=?", {filter_.ended.from});
    if (!filter_.ended.to.empty()) where.Add("end_at<=?", {filter_.ended.to});
    return where;
}

}  // namespace runs
