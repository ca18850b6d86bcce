#pragma once

#include <string_view>
#include <vector>

#include "runs/live/passes.h"
#include "runs/records/run_tables.h"
#include "workflows/definitions.h"

namespace runs {

// Reads only what is asked for, within one snapshot of the database.
class StoredPasses final : public Passes {
public:
    // With a `node`, its instances are the only ones.
    StoredPasses(storage::Connection& connection, Execution execution, workflows::Definitions& definitions,
                 std::string_view node = {});

    void Read(std::span<const int> numbers, const Take& take) const override;
    std::vector<Failure> FindFailures(std::span<const int> numbers) const override;

private:
    struct Outline;
    explicit StoredPasses(Outline outline);
    static Outline ReadOutline(storage::Connection& connection, Execution execution,
                               workflows::Definitions& definitions, std::string_view node);
    std::size_t ReadRows(std::span<const int> numbers, std::vector<Instance>& instances) const;

    const RunPtr outline_;
    const std::vector<std::int64_t> rows_;  // the ids of the instances' rows
    const RunTables tables_;
};

}  // namespace runs
