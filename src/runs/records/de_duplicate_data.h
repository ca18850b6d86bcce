#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace runs {

// A datum that a workflow has seen.
struct DeDuplicateData {
    std::int64_t id = 0;
    std::int64_t workflowId = 0;
    std::string md5;
    // The node instance that has got it, so that its step may run again after a crash, and the run that this one
    // repeats.
    std::string seenBy;
    base::Time createAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(DeDuplicateData, (), (id, workflowId, md5, seenBy, createAt))

}  // namespace runs
