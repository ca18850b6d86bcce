#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "storage/database.h"

namespace runs {

struct ExecutionRelationNode {
    std::string executionUid;
    std::int64_t workflowId = 0;
    std::string workflowName;
    std::string status;
    std::string triggerApp;
    std::string engine;
    std::string startAt;
    std::string endAt;
    bool isCurrent = false;  // the run that was asked about
};
BOOST_DESCRIBE_STRUCT(ExecutionRelationNode, (),
                      (executionUid, workflowId, workflowName, status, triggerApp, engine, startAt, endAt, isCurrent))

struct ExecutionRelationEdge {
    std::string source;
    std::string target;
    std::string type;  // how the one started the other: "sub_workflow" or "api_request"
    std::string nodeInstId;
    std::string nodeName;
};
BOOST_DESCRIBE_STRUCT(ExecutionRelationEdge, (), (source, target, type, nodeInstId, nodeName))

struct ExecutionRelationGraph {
    std::vector<ExecutionRelationNode> nodes;
    std::vector<ExecutionRelationEdge> edges;
};
BOOST_DESCRIBE_STRUCT(ExecutionRelationGraph, (), (nodes, edges))

// The run, its ancestors from the nearest upward, then its descendants, depth first. A run of another project is left
// out, with all runs that are reached through it. Throws Error when the project has no stored run with this uid.
ExecutionRelationGraph GetExecutionRelationGraph(storage::Databases& databases, const std::string& project,
                                                 const std::string& uid);

}  // namespace runs
