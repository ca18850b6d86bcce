#pragma once

#include <array>
#include <cstdint>
#include <map>
#include <mutex>
#include <optional>
#include <shared_mutex>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

#include "runs/records/counts.h"
#include "runs/runs.h"

namespace runs {

// Counts the runs of stored workflows when they end, and the steps of their nodes: in memory, so that no run waits for
// it, and from there into the tables now and then. Each process adds its own counts.
class Counters final : public Observer {
public:
    struct Count {
        std::string project;
        std::int64_t count = 0;
    };
    struct RunKey {
        std::int64_t workflowId;
        Status status;
        std::string date;
        auto operator<=>(const RunKey&) const = default;
    };
    struct PlaceKey {
        std::int64_t workflowId;
        std::string place;
        std::string date;
        auto operator<=>(const PlaceKey&) const = default;
    };
    using PlaceCounts = std::map<PlaceKey, Count>;
    struct Counts {
        std::map<RunKey, Count> runs;
        PlaceCounts countries;
        PlaceCounts provinces;
        std::unordered_map<std::int64_t, std::unordered_map<std::string, std::int64_t>> nodes;  // by workflow and id

        void Add(const Counts& other);
        bool IsEmpty() const { return runs.empty() && nodes.empty() && countries.empty() && provinces.empty(); }
    };

    explicit Counters(storage::Databases& databases);
    ~Counters() override;  // writes what is left

    void NodeRan(Run& run, const Instance& instance) override;
    void Closed(Run& run) override;

    void CacheDailyStatisticToDB();

    // Reads the tables, and what is yet to be written to them, as one: `from_tables(connection)` returns a result, to
    // which `add(result, unwritten)` adds.
    template <class FromTables, class Add>
    auto Read(FromTables&& from_tables, Add&& add) {
        const std::shared_lock reading(moving_);
        auto result = databases_.Main().Read(from_tables);
        for (Shard& shard : shards_) {
            const std::lock_guard lock(shard.mutex);
            add(result, std::as_const(shard.counts));
        }
        return result;
    }

private:
    // Sharded, so that threads that count at the same time seldom contend for a lock.
    struct alignas(64) Shard {
        std::mutex mutex;
        Counts counts;
        base::Time minute;  // the minute for which `date` is valid
        std::string date;
    };

    static void Store(storage::Connection& connection, const Counts& counts);
    template <class Row>
    static void StorePlaces(storage::Connection& connection, const PlaceCounts& counts, std::string_view column,
                            std::string Row::*place);
    bool RecordBatch(storage::Connection& connection) const;
    void WriteBatch(const Counts& counts);

    Shard& Mine();

    storage::Databases& databases_;
    std::array<Shard, 16> shards_;
    std::shared_mutex moving_;  // blocks readers while counts are flushed to the tables
    const std::string writer_;
    std::int64_t batch_ = 1;
    std::optional<Counts> unclear_;  // the counts of `batch_`, while nobody knows whether they are stored
    bool is_failing_ = false;        // which is logged once
};

}  // namespace runs
