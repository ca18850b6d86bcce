/*
 * Keeps the latest fast runs of each workflow in ring buffers and shares them with other processes
 * through sorted sets in the cache. `Closed` writes a run into its ring and counts it as unsent,
 * and `Flush` takes the unsent ones and sends them, or counts them again if the cache is
 * unavailable. A list merges the own rings with the shared sets. `mutex_` guards the rings and the
 * list of unsent ones, and is not held during calls to the cache or the database.
 */
#include "runs/history/fast_log.h"

#include <fmt/format.h>

#include <algorithm>
#include <cstdlib>
#include <unordered_set>
#include <utility>

#include "state/unavailable.h"

namespace runs {
namespace {

// The size of a ring, the limit sent along with each shared set, and the most runs of one workflow
// that a merged list looks at.
constexpr std::size_t kMaxRunsPerWorkflow = 100;
constexpr std::size_t kMaxWorkflows = 10'000;  // of one project

// A member of a workflow's sorted set.
struct SharedRun : ListedExecution {
    std::string project;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
};
BOOST_DESCRIBE_STRUCT(SharedRun, (ListedExecution), (project))

// Documents that aren't saved have no id of their own, and projects must not push out each other's runs.
std::string RunsKey(const std::string& project, std::int64_t workflow_id) {
    // Workflow 7 gives "fast_executions#7" in whichever project, while id 0 in project p gives
    // "fast_executions#0#p".
    return fmt::format("fast_executions#{}{}", workflow_id, workflow_id > 0 ? "" : "#" + project);
}

// Its members are the keys of the project's sets.
std::string IndexKey(const std::string& project) { return "fast_workflows#" + project; }

std::string Encode(const std::string& project, const ListedExecution& run) {
    return json::Text(json::ToValue(SharedRun{run, project}));
}

// Nothing for a run of another project, and for what another version has written in a form of its own.
std::optional<ListedExecution> Decode(const std::string& project, const std::string& member) try {
    auto run = json::To<SharedRun>(json::Parse(member));
    // The key of a saved workflow's set doesn't name the project, so a filter with a foreign
    // workflow id would reach that project's runs without this comparison.
    if (run.project != project || run.startAt == base::Time{}) return std::nullopt;
    return run;
} catch (const base::Error&) {
    return std::nullopt;
}

std::vector<std::string> ReadShared(state::Cache& cache, const ExecutionFilter& filter) try {
    if (filter.with.workflowId != 0)
        return cache.ReadSortedSets(std::vector{RunsKey(filter.project, filter.with.workflowId)});
    // Two reads: the inner one gets the keys of the project's sets, the outer one their members.
    return cache.ReadSortedSets(cache.ReadSortedSets(std::vector{IndexKey(filter.project)}));
} catch (const state::Unavailable&) {
    return {};
}

}  // namespace

void FastLog::Closed(Run& run) {
    if (!run.IsFast()) return;
    const Execution& record = run.Record();
    const std::lock_guard lock(mutex_);
    Ring& ring = projects_[record.project][record.workflowId];
    // Until the ring is full, `next` equals its size, so the entry added here is the one that is
    // written below. After the hundredth run `next` is 0 again, the oldest entry.
    if (ring.runs.size() < kMaxRunsPerWorkflow) ring.runs.emplace_back();
    // Overwriting the old entry reuses the memory of its strings.
    ListedExecution& entry = ring.runs[ring.next];
    ring.next = (ring.next + 1) % kMaxRunsPerWorkflow;
    run.CopyTo(entry);
    AddUnsent(ring, record.project, record.workflowId, 1);
}

// The caller holds the mutex. The count can't exceed the ring: if 60 runs come back from a failed
// flush after 70 others have ended, 100 are unsent, since the oldest 30 have been overwritten.
void FastLog::AddUnsent(Ring& ring, const std::string& project, std::int64_t workflow_id, std::size_t count) {
    if (ring.unsent == 0) unsent_.push_back({project, workflow_id, {}});
    ring.unsent = std::min(ring.unsent + count, ring.runs.size());
}

std::vector<FastLog::Unsent> FastLog::TakeUnsent() {
    const std::lock_guard lock(mutex_);
    for (Unsent& unsent : unsent_) {
        Ring& ring = projects_[unsent.project][unsent.workflowId];
        // Goes from the oldest unsent entry to the newest: with `next` at 5 and 3 unsent, it takes
        // entries 2, 3 and 4. Adding the ring's size first keeps the unsigned difference from
        // wrapping when `next` is smaller than `unsent`.
        for (; ring.unsent > 0; --ring.unsent)
            unsent.runs.push_back(ring.runs[(ring.next + kMaxRunsPerWorkflow - ring.unsent) % kMaxRunsPerWorkflow]);
    }
    return std::exchange(unsent_, {});
}

void FastLog::Flush() {
    const std::vector<Unsent> batch = TakeUnsent();
    std::vector<state::Cache::Addition> additions;
    for (const Unsent& unsent : batch) {
        state::Cache::Addition addition{RunsKey(unsent.project, unsent.workflowId), {}, kMaxRunsPerWorkflow};
        double score = 0;
        for (const ListedExecution& run : unsent.runs) {
            // The runs come oldest first, so after the loop `score` is that of the newest, and the
            // index below ranks the workflow by it.
            score = std::strtod(run.uid.c_str(), nullptr);
            addition.scores[Encode(unsent.project, run)] = score;
        }
        // This has to come before the next line, which moves `addition` and its key away.
        additions.push_back({IndexKey(unsent.project), {{addition.key, score}}, kMaxWorkflows});
        additions.push_back(std::move(addition));
    }
    try {
        cache_.AddToSortedSets(additions);
    } catch (const state::Unavailable&) {
        // A member that arrives twice is there once.
        const std::lock_guard lock(mutex_);
        // Only the counts have to be restored, since the entries themselves are still in the
        // rings. Runs that ended meanwhile are newer and are already counted.
        for (const auto& [project, workflow_id, runs] : batch)
            AddUnsent(projects_[project][workflow_id], project, workflow_id, runs.size());
    }
}

void FastLog::ForgetDeleted(storage::Database& main) {
    std::vector<std::pair<std::string, std::int64_t>> saved;
    {
        const std::lock_guard lock(mutex_);
        // Id 0 has no row to look for. A ring with unsent runs waits, because the next flush would
        // write its shared set again.
        for (const auto& [project, workflows] : projects_)
            for (const auto& [id, ring] : workflows)
                if (id > 0 && ring.unsent == 0) saved.emplace_back(project, id);
    }
    for (const auto& [project, id] : saved) {
        const bool is_there = main.Read([id = id](storage::Connection& connection) {
            return connection.Value<std::int64_t>("select 1 from workflow where id=?", id).has_value();
        });
        if (is_there) continue;
        {
            const std::lock_guard lock(mutex_);
            // A run may have ended only now.
            const auto ring = projects_[project].find(id);
            // The lock was released during the query, so both conditions are checked again.
            // Skipping here also leaves the shared set alone.
            if (ring == projects_[project].end() || ring->second.unsent > 0) continue;
            projects_[project].erase(ring);
        }
        cache_.DeleteSortedSet(RunsKey(project, id));
    }
}

std::vector<ListedExecution> FastLog::ReadOwn(const ExecutionFilter& filter) {
    const std::lock_guard lock(mutex_);
    const auto workflows = projects_.find(filter.project);
    if (workflows == projects_.end()) return {};
    std::vector<ListedExecution> own;
    for (const auto& [id, ring] : workflows->second)
        if (filter.with.workflowId == 0 || id == filter.with.workflowId)
            own.insert(own.end(), ring.runs.begin(), ring.runs.end());
    return own;
}

accounts::Page<ListedExecution> FastLog::GetAllFastExecutionLogCache(const ExecutionFilter& filter) {
    std::vector<ListedExecution> known = ReadOwn(filter);
    for (const std::string& member : ReadShared(cache_, filter))
        if (auto run = Decode(filter.project, member)) known.push_back(*std::move(run));
    std::ranges::sort(known, std::greater(), [](const ListedExecution& run) { return std::tie(run.startAt, run.uid); });

    std::vector<ListedExecution> found;
    // Holds views into the strings of `known`, which must not change from here on.
    std::unordered_set<std::string_view> uids;
    std::unordered_map<std::int64_t, std::size_t> counts;
    for (const ListedExecution& run : known) {
        // Runs that this process has sent come back from the cache, so a uid counts once. The
        // limit applies before the filter: a status is looked for among the same hundred runs that
        // a list without a filter shows.
        if (!uids.insert(run.uid).second || ++counts[run.workflowId] > kMaxRunsPerWorkflow) continue;
        if (filter.Takes(run)) found.push_back(run);
    }
    return accounts::PageOf(found, filter.limit, filter.offset);
}

}  // namespace runs
