#pragma once

#include <map>
#include <optional>
#include <string>
#include <vector>

#include "runs/records/repetition.h"
#include "storage/database.h"

namespace runs {

// Which runs repeat which.
class Repetitions {
public:
    // Of one run. Both are "" when there is none.
    struct Links {
        std::string repeats;
        std::string repeatedBy;  // the latest
    };

    explicit Repetitions(storage::Databases& databases) : databases_(databases) {}

    // By uid, for those of the runs that have any.
    std::map<std::string, Links> LinksOf(const std::string& project, const std::vector<std::string>& uids);
    // The run that an earlier call with the same key has started.
    std::optional<std::string> FindStarted(const std::string& project, const std::string& repeated,
                                           const std::string& start_key);

private:
    storage::Databases& databases_;
};

}  // namespace runs
