#pragma once

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "storage/database.h"
#include "workflows/workflow.h"

namespace workflows {

class NodeTypes;
struct WorkflowData;

// A workflow and how many others it calls and is called by.
struct RelationNode {
    std::int64_t workflowId = 0;
    std::string name;
    bool enabled = false;
    std::string triggerApp;
    std::int64_t inDegree = 0;
    std::int64_t outDegree = 0;
    bool isEntry = false;     // calls others, and none calls it
    bool isIsolated = false;  // neither
    bool inCycle = false;
};
BOOST_DESCRIBE_STRUCT(RelationNode, (),
                      (workflowId, name, enabled, triggerApp, inDegree, outDegree, isEntry, isIsolated, inCycle))

// A node of one workflow that calls another one.
struct RelationEdge {
    std::int64_t source = 0;
    std::int64_t target = 0;
    std::string type;  // "sub_workflow", "api_request" or "script_call"
    std::string nodeName;
    std::string nodeInstId;
    std::string nodeTemplate;
    bool inCycle = false;
};
BOOST_DESCRIBE_STRUCT(RelationEdge, (), (source, target, type, nodeName, nodeInstId, nodeTemplate, inCycle))

struct WorkflowRelationGraph {
    std::vector<RelationNode> nodes;
    std::vector<RelationEdge> edges;
    std::int64_t cycleCount = 0;  // calls that lie on cycles
};
BOOST_DESCRIBE_STRUCT(WorkflowRelationGraph, (), (nodes, edges, cycleCount))

// Which workflows of the project call which, as their stored documents tell.
WorkflowRelationGraph GetWorkflowRelationGraph(storage::Databases& databases, const NodeTypes& types,
                                               std::string_view project);
// Whether a workflow with this document, or one that it calls, asks a language model, or may do so.
bool AsksModel(storage::Databases& databases, const NodeTypes& types, std::string_view project,
               const WorkflowData& document);
// Those in which a node asks this person for something, or works only for chosen people, among them this one.
std::vector<WorkflowName> GetWorkflowsNaming(storage::Databases& databases, const NodeTypes& types,
                                             std::string_view project, std::string_view person);
// The nodes whose agents may use this tool of a workflow.
struct NamedNode {
    std::string workflow;
    std::string node;
};
std::vector<NamedNode> GetNodesWithTool(storage::Databases& databases, const NodeTypes& types, std::string_view project,
                                        std::int64_t tool);
// The nodes that look things up in this knowledge base, and those whose agents may.
std::vector<NamedNode> GetNodesWithKnowledge(storage::Databases& databases, const NodeTypes& types,
                                             std::string_view project, std::int64_t knowledge);

}  // namespace workflows
