#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <utility>

#include "base/json/json.h"
#include "runs/records/run_tables.h"
#include "runs/records/where_clause.h"

namespace runs {

// How the instances of one node did, in some runs of its workflow.
struct NodeTotals {
    std::map<std::string, std::int64_t> byStatus;
    std::int64_t measured = 0;  // those that are "done" and know how long they took: the rest is about them
    std::int64_t milliseconds = 0;
    std::int64_t shortest = 0;
    std::int64_t longest = 0;

    void Add(const NodeTotals& other);
    double Average() const {
        return measured == 0 ? 0 : static_cast<double>(milliseconds) / static_cast<double>(measured);
    }
};
BOOST_DESCRIBE_STRUCT(NodeTotals, (), (byStatus, measured, milliseconds, shortest, longest))

using TotalsByNode = std::map<std::string, NodeTotals>;
void AddTotals(TotalsByNode& sum, const TotalsByNode& other);

// Of the runs that `where` selects, by their project and workflow. These runs must be few: each instance is read.
std::map<std::pair<std::string, std::int64_t>, TotalsByNode> ReadNodeTotals(const RunTables& tables,
                                                                            const WhereClause& where);

}  // namespace runs
