#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "storage/database.h"

namespace runs {

// What each workflow has seen so far. Only digests are kept.
class SeenData {
public:
    explicit SeenData(storage::Databases& databases) : databases_(databases) {}

    // True when the workflow has not seen `data` before: of many who ask at once, one gets it. `seen_by` names who asks
    // in such a way that he gets the same answer when he asks again after a crash.
    bool Add(std::int64_t workflow_id, std::string_view data, const std::string& seen_by);

private:
    storage::Databases& databases_;
};

}  // namespace runs
