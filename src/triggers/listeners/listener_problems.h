#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace state {
class Cache;
class Membership;
}  // namespace state

namespace triggers {

// What keeps workflows from receiving messages, for people to see. In a cluster, the process that listens often isn't
// the one that is asked.
class ListenerProblems {
public:
    ListenerProblems(state::Cache& cache, const state::Membership& membership)
        : cache_(cache), membership_(membership) {}

    // Whoever has a problem repeats it every few seconds: what nobody repeats is over.
    void Set(std::int64_t workflow_id, std::string_view problem);
    void Clear(std::int64_t workflow_id);

private:
    state::Cache& cache_;
    const state::Membership& membership_;
};

// "" when no process has told of any.
std::string GetListenerProblem(state::Cache& cache, std::int64_t workflow_id);

}  // namespace triggers
