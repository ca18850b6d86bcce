#pragma once

#include <cstdint>
#include <initializer_list>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "runs/records/status.h"
#include "storage/connection.h"

namespace runs {

// All that a run can have, and those of a run that has not ended.
inline constexpr Status kRunStatuses[] = {Status::Todo,   Status::Doing, Status::Stopping, Status::Pause,
                                          Status::Resume, Status::Done,  Status::Error,    Status::Stop};
inline constexpr auto kOpenStatuses = std::span(kRunStatuses).first<5>();
inline constexpr auto kFinalStatuses = std::span(kRunStatuses).last<3>();

// The conditions of a statement with their values. String values are not copied and must outlive it.
struct WhereClause {
    std::string sql;  // "where ..."
    std::vector<storage::Bound> values;

    void Add(std::string_view term, std::initializer_list<storage::Bound> bound);
};

// The runs of a project or, with a `workflow_id` above 0, of one workflow. With their statuses named, an index leads
// straight to any range of their rows.
WhereClause RunsOf(const std::string& project, std::int64_t workflow_id, std::span<const Status> statuses);

// "in (?,?,?)"
std::string In(std::size_t values);

// The first column of every row.
std::vector<std::int64_t> Numbers(storage::Connection& connection, std::string_view select, const WhereClause& where);

}  // namespace runs
