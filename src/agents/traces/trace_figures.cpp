/*
 * Counts everything a filter selects within one read of the database, then turns the sums into
 * figures. The rows of agent_trace give totals, durations and the sums by status and source. Two
 * grouped queries add what those rows don't tell: the tools of traces that are still running, and
 * the stop reasons of failed ones. Only after the read are the stored tool texts parsed and the
 * maps made into lists, sorted and cut to their limits.
 */
#include "agents/traces/trace_figures.h"

#include <algorithm>
#include <map>
#include <unordered_map>

#include "agents/traces/agent_traces.h"
#include "base/text/values.h"

namespace agents {
namespace {

constexpr std::size_t kMaxRanked = 10;

struct Sum {
    std::int64_t count = 0;
    std::int64_t done = 0;
    std::int64_t duration = 0;
};
struct Calls {
    std::int64_t calls = 0;
    std::int64_t fails = 0;
};
using Tools = std::map<std::string, Calls, std::less<>>;

// AgentTrace::tools, whose form is our own.
void AddTools(std::string_view text, std::int64_t times, Tools& tools) {
    // Each member maps a tool to its calls and fails. With `times` 2, {"bash":[3,1]} adds 6 calls
    // and 2 fails to "bash".
    const json::Value value = json::Parse(text);
    for (const auto& [name, counts] : value.as_object()) {
        const json::Array& both = counts.as_array();
        // The transparent comparator of Tools lets this look up a view; a string is made only for
        // a tool that is new.
        auto found = tools.find(std::string_view(name));
        if (found == tools.end()) found = tools.emplace(name, Calls()).first;
        found->second.calls += times * both.at(0).as_int64();
        found->second.fails += times * both.at(1).as_int64();
    }
}

// By nearest rank.
std::int64_t Percentile(std::vector<std::int64_t>& durations, std::int64_t percent) {
    if (durations.empty()) return 0;
    // The rank is rounded up and counts from 1. Of 4 durations, 50 percent gives (200 + 99) / 100
    // = 2, the second smallest, and 95 percent gives (380 + 99) / 100 = 4, the largest.
    const std::int64_t rank = std::max<std::int64_t>((std::ssize(durations) * percent + 99) / 100, 1);
    const auto at = durations.begin() + (rank - 1);
    // This reorders the caller's vector, but only as far as needed to put the wanted value in its
    // place. Calling it again with another percentage works on any order.
    std::ranges::nth_element(durations, at);
    return *at;
}

template <class Item>
void KeepMost(std::vector<Item>& items, std::int64_t Item::*count, std::size_t max) {
    // Descending by count. Since the sort is stable and the items come out of maps, those with
    // equal counts stay in the order of their names.
    std::ranges::stable_sort(items, std::greater(), count);
    if (items.size() > max) items.resize(max);
}

}  // namespace

// One pass over the traces gives all figures. As SQL aggregates they would take a pass each.
TraceFigures AgentTraces::CountTraces(const AgentTraceFilter& filter) {
    const TraceCondition condition(filter);
    // The reasons are counted under the same filter with its status replaced, so that a filter for
    // "done" still shows why others failed.
    AgentTraceFilter failed = filter;
    failed.status = AgentTrace::kError;
    const TraceCondition failed_condition(failed);

    TraceFigures figures;
    AgentTraceStatsResult& stats = figures.stats;
    std::map<std::string, std::int64_t> statuses;
    std::map<std::string, Sum> sources;
    std::map<std::string, std::int64_t> reasons;
    Tools tools;
    // Many traces share the same text, so each distinct one is parsed once and multiplied.
    std::unordered_map<std::string, std::int64_t> used;  // how many traces have the same tools
    std::vector<std::int64_t> durations;
    std::int64_t tool_calls = 0;
    std::int64_t duration = 0;
    databases_.Main().Read([&](storage::Connection& connection) {
        auto rows = connection.Run(
            "select status, source, duration_ms, prompt_tokens, completion_tokens, cached_tokens, tool_calls, "
            "compactions, tools from agent_trace " +
                condition.Sql(),
            condition.Values());
        while (rows->Next()) {
            const std::string status = rows->Text(0);
            ++statuses[status];
            Sum& source = sources[rows->Text(1)];
            ++source.count;
            source.done += status == AgentTrace::kDone;
            source.duration += rows->Integer(2);
            durations.push_back(rows->Integer(2));
            duration += rows->Integer(2);
            stats.totalPromptTokens += rows->Integer(3);
            stats.totalCompletionTokens += rows->Integer(4);
            stats.totalCachedTokens += rows->Integer(5);
            tool_calls += rows->Integer(6);
            stats.totalCompactions += rows->Integer(7);
            if (!rows->IsNull(8)) ++used[rows->Text(8)];
        }
        // Running traces have no tools text yet, so their calls are counted from their spans. The
        // condition on 'running' keeps finished traces, which are counted by their text, from
        // being added twice.
        rows = connection.Run(
            "select tool_key, count(*), sum(case when status='error' then 1 else 0 end) from agent_trace_span "
            "where type='tool' and trace_uid in (select uid from agent_trace " +
                condition.Sql() + " and status='running') group by tool_key",
            condition.Values());
        while (rows->Next()) {
            tools[rows->Text(0)].calls += rows->Integer(1);
            tools[rows->Text(0)].fails += rows->Integer(2);
        }
        rows = connection.Run(
            "select stop_reason, count(*) from agent_trace " + failed_condition.Sql() + " group by stop_reason",
            failed_condition.Values());
        while (rows->Next()) {
            // Reasons such as "" and " " can come as separate groups but end up under one key,
            // hence the addition.
            const std::string reason(base::Trim(rows->Text(0)));
            reasons[reason.empty() ? "unknown" : reason] += rows->Integer(1);
        }
    });

    for (const auto& [text, times] : used)
        if (!text.empty()) AddTools(text, times, tools);
    stats.total = std::ssize(durations);
    for (const auto& [status, count] : statuses) stats.statusCounts.push_back({status, count});
    // Without a trace there is nothing to divide by, and the averages stay 0.
    if (stats.total > 0) {
        stats.avgDurationMs = duration / stats.total;
        stats.avgToolCalls = static_cast<double>(tool_calls) / static_cast<double>(stats.total);
    }
    stats.p50DurationMs = Percentile(durations, 50);
    stats.p95DurationMs = Percentile(durations, 95);
    for (const auto& [name, calls] : tools) figures.topTools.push_back({name, name, calls.calls, calls.fails});
    KeepMost(figures.topTools, &AgentTraceToolRank::calls, kMaxRanked);
    for (const auto& [reason, count] : reasons) figures.errorReasons.push_back({reason, count});
    KeepMost(figures.errorReasons, &AgentTraceErrorItem::count, kMaxRanked);
    // A source is in the map only because a row was counted for it, so the divisor is at least 1.
    for (const auto& [source, sum] : sources)
        figures.sourceStats.push_back(
            {source, sum.count, sum.done, static_cast<double>(sum.duration) / static_cast<double>(sum.count)});
    // The limit is the list's own size: this sorts without cutting.
    KeepMost(figures.sourceStats, &AgentTraceSourceStat::count, figures.sourceStats.size());
    return figures;
}

}  // namespace agents
