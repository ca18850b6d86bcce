/*
 * Shows a stored run's instances without loading all their results. Construction reads an outline,
 * that is, the ids and positions of the rows, and restores a run from it; Read and FindFailures
 * then fetch contents on demand. Both rely on one numbering: entry n of `rows_` is the row of
 * instance n in the outlined run.
 */
#include "runs/saving/stored_passes.h"

#include <algorithm>
#include <bit>
#include <unordered_map>

#include "runs/live/document.h"

namespace runs {
namespace {

// Small results are read many at once, since each question to MySQL takes its time.
constexpr std::size_t kMaxRows = 64;
// A batch with more stored text than this makes the next one half as large.
constexpr std::size_t kManyBytes = 1 << 20;

}  // namespace

// Carries the parts from ReadOutline to the private constructor, because the base class needs the
// run before any member exists.
struct StoredPasses::Outline {
    RunPtr run;
    std::vector<std::int64_t> rows;
    RunTables tables;
};

StoredPasses::StoredPasses(storage::Connection& connection, Execution execution, workflows::Definitions& definitions,
                           std::string_view node)
    : StoredPasses(ReadOutline(connection, std::move(execution), definitions, node)) {}

// The base is initialized first, while `outline.run` still points to the run. Moving the pointer
// afterwards leaves the run where it is.
StoredPasses::StoredPasses(Outline outline)
    : Passes(*outline.run), outline_(std::move(outline.run)), rows_(std::move(outline.rows)), tables_(outline.tables) {}

// Asks for no other columns than an index has: what lies behind the results in a row costs as much as they do.
StoredPasses::Outline StoredPasses::ReadOutline(storage::Connection& connection, Execution execution,
                                                workflows::Definitions& definitions, std::string_view node) {
    // Must come before the execution is moved into the run.
    workflows::DefinitionPtr definition = definitions.Get(execution.apps);
    const auto run = std::make_shared<Run>(std::move(execution), std::move(definition));
    run->RestoreSelf();
    const RunTables tables = TablesOfStoredRun(connection, run->Record().project, run->Uid());

    std::vector<std::pair<std::int64_t, Instance>> instances;
    std::string sql = "select id, node_id, `index`, loop_index from " + tables.Instances() + " where execution_uid=?";
    std::vector<storage::Bound> values = {run->Uid()};
    if (!node.empty()) {
        sql += " and node_id=?";
        values.emplace_back(node);
    }
    // Rows of nodes that the definition doesn't know are left out here, so they get no number at
    // all.
    for (const auto found = tables.Run(sql, std::move(values)); found->Next();)
        if (const int place = run->Definition().Find(found->Text(1)); place != workflows::Definition::kUnknown)
            instances.push_back({found->Integer(0),
                                 {.node = place,
                                  .index = static_cast<int>(found->Integer(2)),
                                  .loopIndex = static_cast<int>(found->Integer(3))}});
    // The query asks for no order. Sorting by id gives the instances a fixed one, on which their
    // numbers rest.
    std::ranges::sort(instances, {}, [](const auto& instance) { return instance.first; });

    std::vector<std::int64_t> rows;
    for (auto& [id, instance] : instances) {
        // Id and instance are added in the same turn, which keeps both lists aligned.
        rows.push_back(id);
        run->Restore(std::move(instance), Ledger::State::Gone);
    }
    return {run, std::move(rows), tables};
}

// Begins with one row, so a caller who stops at once has cost little, and doubles up to 64. If a
// batch of 8 brings more than 1 MiB, the next has 4 rows, and never fewer than one. When `take`
// returns false, the reading ends.
void StoredPasses::Read(std::span<const int> numbers, const Take& take) const {
    std::size_t count = 1;
    while (!numbers.empty()) {
        const auto some = numbers.first(std::min(count, numbers.size()));
        numbers = numbers.subspan(some.size());
        std::vector<Instance> instances;
        const std::size_t bytes = ReadRows(some, instances);
        for (const Instance& instance : instances)
            if (!take(instance)) return;
        count = bytes > kManyBytes ? std::max<std::size_t>(count / 2, 1) : std::min(2 * count, kMaxRows);
    }
}

// Finds them by the status columns alone, without reading results. All numbers must belong to the
// node of the first, since the query covers only that one. `place` is a position in `numbers`, not
// an instance's number.
std::vector<Passes::Failure> StoredPasses::FindFailures(std::span<const int> numbers) const {
    if (numbers.empty()) return {};
    std::unordered_map<std::int64_t, std::size_t> places;
    for (std::size_t place = 0; place < numbers.size(); ++place)
        places[rows_[static_cast<std::size_t>(numbers[place])]] = place;
    const std::string& node = OfRun().NodeOf(OfRun().At(static_cast<std::size_t>(numbers.front()))).app->instId;
    const std::string sql = "select id, error_status from " + tables_.Instances() +
                            " where execution_uid=? and node_id=? and (status=? or error_status<>'')";
    std::vector<Failure> failures;
    // The query returns the node's failures over the whole run; those not asked for are dropped
    // here.
    for (const auto found = tables_.Run(sql, {OfRun().Uid(), node, Text(Status::Error)}); found->Next();)
        if (const auto place = places.find(found->Integer(0)); place != places.end())
            failures.push_back({place->second, found->Text(1)});
    std::ranges::sort(failures, {}, &Failure::place);
    return failures;
}

// Returns how large they were.
std::size_t StoredPasses::ReadRows(std::span<const int> numbers, std::vector<Instance>& instances) const {
    // Statements are cached by their text, so there are only a few sizes.
    const std::size_t count = std::bit_ceil(numbers.size());
    // Five numbers are rounded up to eight ids, with the fifth id filling the last three places. A
    // repeated id in the list doesn't return its row twice.
    std::vector<storage::Bound> ids;
    for (std::size_t at = 0; at < count; ++at)
        ids.emplace_back(rows_[static_cast<std::size_t>(numbers[std::min(at, numbers.size() - 1)])]);
    for (const int number : numbers) instances.push_back(OfRun().At(static_cast<std::size_t>(number)));

    std::size_t bytes = 0;
    const std::string sql = "select id, apps, status from " + tables_.Instances() + " where id " + In(count);
    for (const auto found = tables_.Run(sql, std::move(ids)); found->Next();) {
        const std::int64_t id = found->Integer(0);
        // Rows may arrive in any order, so the id decides which instance gets the contents.
        const auto place =
            std::ranges::find(numbers, id, [&](int number) { return rows_[static_cast<std::size_t>(number)]; });
        Instance& instance = instances[static_cast<std::size_t>(place - numbers.begin())];
        const std::string stored = found->Text(1);
        bytes += stored.size();
        TakeRuntime(stored, OfRun().Record().triggerData, instance);
        instance.status = ToStatus(found->Text(2));
    }
    return bytes;
}

}  // namespace runs
