#pragma once

#include <cstdint>
#include <string>

#include "storage/record.h"

namespace runs {

// Ties the node instance that started another workflow to the run that it started.
struct SubExecution {
    std::int64_t id = 0;
    std::int64_t pWorkflowId = 0;
    std::string pUid;
    std::string pName;
    std::int64_t pIndex = 0;
    std::int64_t pLoopIndex = 0;
    std::string pNodeId;
    std::int64_t cWorkflowId = 0;
    std::string cUid;
    std::string cStatus = "todo";  // "done" once the child has ended, however it ended
    std::string cOutput;           // kept here too, since a "fast" child leaves no row
    std::string cEnd;              // the child's own status then; "" for links of earlier versions
    std::int64_t depth = 1;        // the number of the child's ancestors
    std::string callId;            // of this call, the same when the parent is run again
    std::string testUid;           // the test that has led to it; "" for none
    std::string firstUid;          // the run that has called it, or its caller, and so on; "" in earlier versions
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(SubExecution, (),
                      (id, pWorkflowId, pUid, pName, pIndex, pLoopIndex, pNodeId, cWorkflowId, cUid, cStatus, cOutput,
                       cEnd, depth, callId, testUid, firstUid, createAt, updateAt))

}  // namespace runs
