#pragma once

#include <limits>

#include "runs/live/passes.h"

namespace runs {

// What the row of an instance holds of its node: the input and output of this one pass. The run's document has the
// rest, and `data`, the run's trigger data, the large texts that stand there, too. Without `data` the row holds
// everything, in a form that processes of an older version can read.
std::string StoredRuntime(const Run& run, const Instance& instance, const std::string* data);
// The inverse of StoredRuntime. Older rows hold the whole node.
void TakeRuntime(const std::string& stored, std::string_view data, Instance& instance);

// An empty list for one that has given none.
const json::Value& OutputOf(const Instance& instance);
// That of a service or another workflow which the node took for an answer; "" for none.
std::string ErrorStatusOf(const Run& run, const Instance& instance);
// About how many bytes its input and output take.
std::size_t SizeOf(const Instance& instance);

// The passes of each node that are shown, by the numbers of their instances: the latest at each index, and all of a
// node that repeats itself. The caller has locked the run.
std::vector<std::vector<int>> ShownPasses(const Run& run);

// How much a node shows of its outputs: the latest ones, up to about so many bytes. Readers ask for the others when
// somebody wants to see them.
inline constexpr std::size_t kShownOutputs = 100'000;
inline constexpr auto kAllOutputs = std::numeric_limits<std::size_t>::max();

// The run as people see it: its document, in which each node carries its results.
struct ShownRun {
    workflows::WorkflowData document;
    std::vector<std::int64_t> earlier;  // of each node, how many outputs are left out in front of those that it has
};
ShownRun Document(const Passes& passes, std::size_t output_bytes = kShownOutputs);

}  // namespace runs
