#pragma once

#include <optional>
#include <string>
#include <vector>

#include "runs/records/where_clause.h"
#include "storage/database.h"

namespace runs {

// For how many days a project keeps its runs, as its page shows and stores it. While that isn't enabled, they stay.
struct LogConfig {
    std::string days;
    bool enabled = false;

    // What people may store.
    bool IsValid() const;
};
BOOST_DESCRIBE_STRUCT(LogConfig, (), (days, enabled))

// Runs that are kept no longer. Whoever deletes what is old takes from here which runs these are.
struct ExpiredRuns {
    std::string project;  // "": in all projects
    base::Time before;    // they ended earlier; those without a row, which alone knows the end, began earlier

    // What tells them from other runs, whenever they began: conditions for any table that has these columns.
    WhereClause Where() const;
    // The same for the same `Where`, so that whoever goes through them step by step knows how far he is.
    const std::string& Key() const { return project; }
};

// How long runs are kept.
class Retention {
public:
    explicit Retention(storage::Databases& databases) : databases_(databases) {}

    LogConfig GetLogConfig(const std::string& project);
    void AddOrUpdateLogConfig(const std::string& project, const LogConfig& config);
    // Those of all projects that don't keep them for ever.
    std::vector<ExpiredRuns> GetAllExpired();
    // Those that are older than this many days; nothing for a text that is no number.
    static std::optional<ExpiredRuns> ExpiredAfter(const std::string& project, const std::string& days);

private:
    storage::Databases& databases_;
};

}  // namespace runs
