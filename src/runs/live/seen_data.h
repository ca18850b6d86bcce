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

    // True when the workflow has not seen `data` before; of concurrent callers exactly one gets true. `seen_by`
    // identifies the caller, so that it gets the same result when it asks again after a crash.
    bool Add(std::int64_t workflow_id, std::string_view data, const std::string& seen_by);

private:
    storage::Databases& databases_;
};

}  // namespace runs
