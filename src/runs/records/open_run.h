#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace runs {

// A run that has not ended, in its project's database. These rows are queue, timer list and fence at once: the first
// save inserts one and the last deletes it, so a run of one save never has one.
struct OpenRun {
    std::int64_t id = 0;
    std::string uid;
    std::string project;
    std::int64_t workflowId = 0;
    std::int64_t owner = 0;    // the member that has it in memory and alone writes its rows; 0: nobody
    std::int64_t fence = 0;    // raised by each save and each change of the owner
    std::int64_t due = 0;      // Unix milliseconds from which an unowned run has work; 0: only after a signal
    std::int64_t signals = 0;  // how many were ever sent to it
    std::int64_t frees = 0;    // how many owners have vanished since its last save
    bool fast = false;         // it lives only in its owner's memory: whoever inherits it can only end it
    bool needsSlot = false;    // not begun; waits for a worker with a free slot for "outside" nodes

    // The due time of a run that has work already. It is in the past, whatever becomes of the machine's clock.
    static constexpr std::int64_t kAtOnce = 1;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(OpenRun, (), (id, uid, project, workflowId, owner, fence, due, signals, frees, fast, needsSlot))

// Locked by the transaction that starts a workflow which forbids a second run beside an open one.
struct StartLock {
    std::int64_t id = 0;
    std::int64_t workflowId = 0;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(StartLock, (), (id, workflowId))

}  // namespace runs
