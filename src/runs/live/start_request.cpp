/*
 * Turns a wish to start a workflow into the `Execution` record of a new run. A caller fills a
 * `StartRequest`, with the workflow from `StoredWorkflow`, or gets a whole one for an earlier run
 * from `RepetitionOf`. `RecordOf` then consumes the request and gives a record without a uid.
 * Nothing here touches a database or keeps state between calls.
 */
#include "runs/live/start_request.h"

#include <algorithm>
#include <utility>

#include "runs/live/snapshot.h"
#include "workflows/definitions.h"
#include "workflows/document/live_start.h"
#include "workflows/workflow.h"

namespace runs {
namespace {

// What the start of a test gave, with the values that its expressions had.
std::string SampleOf(const Snapshot& test) {
    const Execution& record = test.execution;
    const auto& nodes = test.document.apps;
    // The start node that the record names goes first; if the document has no node with that id,
    // `LiveStart` picks one by the trigger's kind, and may find none.
    const auto named = std::ranges::find(nodes, record.startAppInstId, &workflows::AppData::instId);
    const workflows::AppData* const start =
        named == nodes.end() ? workflows::LiveStart(test.document, record.triggerApp) : &*named;
    if (!start || !start->runtime) return {};
    // "debug_data" wins over "debug" if both are there. A string is taken as it is, without
    // quotes; any other value becomes its JSON text.
    for (const char* key : {"debug_data", "debug"})
        if (const json::Value* sample = start->runtime->parameters.if_contains(key))
            return sample->is_string() ? std::string(sample->get_string()) : json::Text(*sample);
    return {};
}

}  // namespace

WorkflowToRun StoredWorkflow(const workflows::Workflow& workflow) {
    // The document is only a reference here, "md5#" and the digest, so its text isn't copied into
    // the request.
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
    const bool was_test = before.mode == kTest;
    // Repeating a repetition keeps the first uid: if B repeats A and C repeats B, C's `firstRun`
    // is A. `byStranger` is handed on explicitly, since `RecordOf` would otherwise take it as
    // false for this kind.
    return {.kind = StartKind::Repetition,
            .workflow = {.id = before.workflowId},
            .data = was_test ? SampleOf(run) : before.triggerData,
            .byStranger = before.byStranger,
            .begunBy = before.begunBy,
            // A sample may show a variable's value, which not everybody may read who may read the data of callers.
            .parent = {.uid = was_test ? before.uid : before.pUid, .agentDepth = before.agentDepth},
            .firstRun = before.firstUid.empty() ? before.uid : before.firstUid,
            .startNode = before.startAppInstId,
            .endNode = before.endAppInstId};
}

bool MayBeLeftOut(StartKind kind) {
    return kind == StartKind::Trigger || kind == StartKind::Outside || kind == StartKind::Repetition;
}

Execution RecordOf(StartRequest&& request) {
    WorkflowToRun& workflow = request.workflow;
    // Must come before the record is built, which moves `owner` away. An executor that is set but
    // empty stays empty and doesn't fall back to the owner.
    std::string executor = request.executor ? *std::move(request.executor) : workflow.owner;
    // Every kind but `Test` gets the mode "trigger". `extraWrite`, `ifUnclear` and `whenAborted`
    // have no place in the record and stay in the request.
    return {.workflowId = workflow.id,
            .pUid = std::move(request.parent.uid),
            .firstUid = std::move(request.firstRun),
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
            .byStranger = request.byStranger.value_or(request.kind == StartKind::Outside),
            .begunBy = std::move(request.begunBy),
            .ipCountry = std::move(request.callerCountry),
            .ipProvince = std::move(request.callerCity)};
}

}  // namespace runs
