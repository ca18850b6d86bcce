#include "runs/live/start_request.h"

#include <utility>

#include "runs/live/runs.h"
#include "workflows/definitions.h"
#include "workflows/workflow.h"

namespace runs {

WorkflowToRun StoredWorkflow(const workflows::Workflow& workflow) {
    return {.id = workflow.id,
            .name = workflow.name,
            .project = workflow.project,
            .owner = workflow.user,
            .triggerApp = workflow.triggerApp,
            .engine = workflow.engine,
            .document = std::string(workflows::kByDigest) + workflow.md5};
}

StartRequest RepetitionOf(const Snapshot& run) {
    const Execution& before = run.execution;
    return {.kind = StartKind::Repetition,
            .workflow = {.id = before.workflowId},
            .data = before.triggerData,
            .parent = {.uid = before.pUid,
                       .nodeId = before.pNodeId,
                       .nodeName = before.pNodeName,
                       .agentDepth = before.agentDepth}};
}

bool MayBeLeftOut(StartKind kind) {
    return kind == StartKind::Trigger || kind == StartKind::Outside || kind == StartKind::Repetition;
}

Execution RecordOf(StartRequest&& request) {
    WorkflowToRun& workflow = request.workflow;
    std::string executor = request.executor ? *std::move(request.executor) : workflow.owner;
    return {.workflowId = workflow.id,
            .pUid = std::move(request.parent.uid),
            .name = std::move(workflow.name),
            .mode = std::string(request.kind == StartKind::Test ? kTest : "trigger"),
            .project = std::move(workflow.project),
            .user = std::move(workflow.owner),
            .executor = std::move(executor),
            .triggerData = std::move(request.data),
            .triggerApp = std::move(workflow.triggerApp),
            .startAppInstId = std::move(request.startNode),
            .endAppInstId = std::move(request.endNode),
            .engine = std::move(workflow.engine),
            .apps = std::move(workflow.document),
            .pNodeId = std::move(request.parent.nodeId),
            .pNodeName = std::move(request.parent.nodeName),
            .agentDepth = request.parent.agentDepth,
            .ipCountry = std::move(request.callerCountry),
            .ipProvince = std::move(request.callerCity)};
}

}  // namespace runs
