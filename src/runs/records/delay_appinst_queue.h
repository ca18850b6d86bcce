#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace runs {

// A node instance that waits until a time.
struct DelayAppinstQueue {
    std::int64_t id = 0;
    std::int64_t index = 0;
    std::int64_t loopIndex = 0;
    std::string engine;
    std::string executionUid;
    std::int64_t workflowId = 0;
    std::string workflowUser;
    std::string project;
    std::string appInstId;
    std::string name;
    std::int64_t ts = 0;            // Unix seconds, rounded up: nothing goes on too early
    std::int64_t milliseconds = 0;  // the exact moment, since 1970
    base::Time createAt;
    std::int64_t steady = 0;  // the same moment in milliseconds on the steady clock, which counts from this
    std::string boot;         // start of the machine

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(DelayAppinstQueue, (),
                      (id, index, loopIndex, engine, executionUid, workflowId, workflowUser, project, appInstId, name,
                       ts, milliseconds, createAt, steady, boot))

}  // namespace runs
