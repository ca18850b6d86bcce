/*
 * Plain records for the figures that AgentTraces::CountTraces gives. Describing their members lets
 * json::ToValue write them, so the names of the members are also the keys in the JSON, and
 * renaming one changes what readers of it get.
 */
#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace agents {

struct AgentTraceStatusCount {
    std::string status;
    std::int64_t count = 0;
};
BOOST_DESCRIBE_STRUCT(AgentTraceStatusCount, (), (status, count))

struct AgentTraceStatsResult {
    std::int64_t total = 0;
    // Only statuses that occur, in the order of their names rather than by count.
    std::vector<AgentTraceStatusCount> statusCounts;
    // In whole milliseconds, the fraction cut off; 0 when there are no traces.
    std::int64_t avgDurationMs = 0;
    // Both percentiles are durations of actual traces, not values between two of them.
    std::int64_t p50DurationMs = 0;
    std::int64_t p95DurationMs = 0;
    std::int64_t totalPromptTokens = 0;
    std::int64_t totalCompletionTokens = 0;
    std::int64_t totalCachedTokens = 0;
    double avgToolCalls = 0;
    std::int64_t totalCompactions = 0;
};
BOOST_DESCRIBE_STRUCT(AgentTraceStatsResult, (),
                      (total, statusCounts, avgDurationMs, p50DurationMs, p95DurationMs, totalPromptTokens,
                       totalCompletionTokens, totalCachedTokens, avgToolCalls, totalCompactions))

struct AgentTraceToolRank {
    std::string toolKey;
    // CountTraces puts the tool's key here as well.
    std::string name;
    std::int64_t calls = 0;
    std::int64_t fails = 0;
};
BOOST_DESCRIBE_STRUCT(AgentTraceToolRank, (), (toolKey, name, calls, fails))

struct AgentTraceErrorItem {
    std::string reason;
    std::int64_t count = 0;
};
BOOST_DESCRIBE_STRUCT(AgentTraceErrorItem, (), (reason, count))

struct AgentTraceSourceStat {
    std::string source;
    std::int64_t count = 0;
    std::int64_t doneCount = 0;
    // Keeps its fraction, unlike the average over all traces.
    double avgDurationMs = 0;
};
BOOST_DESCRIBE_STRUCT(AgentTraceSourceStat, (), (source, count, doneCount, avgDurationMs))

// Each list begins with what is most frequent.
struct TraceFigures {
    AgentTraceStatsResult stats;
    std::vector<AgentTraceToolRank> topTools;       // at most 10, as is the next
    std::vector<AgentTraceErrorItem> errorReasons;  // of the failed traces, whatever status the filter names
    std::vector<AgentTraceSourceStat> sourceStats;
};

}  // namespace agents
