#include "triggers/listeners/listener_problems.h"

#include <fmt/format.h>

#include "base/text/utf8.h"
#include "state/cache.h"
#include "state/membership.h"
#include "state/unavailable.h"

namespace triggers {
namespace {

constexpr std::int64_t kSeconds = 30;
constexpr std::size_t kMaxShown = 1000;

std::string KeyOf(std::int64_t workflow_id) { return fmt::format("listener_problem#{}", workflow_id); }

// Nothing depends on it, so an outage of the cache hides it only.
template <class Work>
void Try(const Work& work) {
    try {
        work();
    } catch (const state::Unavailable&) {
    }
}

}  // namespace

void ListenerProblems::Set(std::int64_t workflow_id, std::string_view problem) {
    std::string text = base::ToUtf8(base::FirstCharacters(problem, kMaxShown));
    // The others may well be able to listen.
    if (!membership_.IsAlone()) text = fmt::format("{}: {}", membership_.Self().address, text);
    Try([&] { cache_.SetCacheValue(KeyOf(workflow_id), std::move(text), kSeconds); });
}

void ListenerProblems::Clear(std::int64_t workflow_id) {
    Try([&] { cache_.DeleteCacheValue(KeyOf(workflow_id)); });
}

std::string GetListenerProblem(state::Cache& cache, std::int64_t workflow_id) {
    std::string problem;
    Try([&] { problem = cache.GetCacheValueString(KeyOf(workflow_id)).value_or(""); });
    return problem;
}

}  // namespace triggers
