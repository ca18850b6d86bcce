/*
 * Wraps a node's failure in JSON that names the workflow, run and node, stores it as the
 * instance's error, and decides what it starts. A node with an exception branch passes it there;
 * otherwise the run fails and the error trigger may start. What is queued goes into the caller's
 * `ready`, and MessageOf later takes the bare message out of the stored JSON.
 */
#include "engine/failure.h"

#include "base/json/json_structure.h"
#include "engine/joins.h"
#include "engine/successors.h"
#include "runs/live/run_log.h"

namespace engine {

using workflows::Definition;

std::string MessageOf(const Definition::Node& node, const runs::Instance& failed) {
    if (node.app->errorHandler.operation == "ignore") return failed.error;
    // {"Error":"timeout"} gives timeout. Text that is no JSON object, or has no string under
    // "Error", comes back whole.
    const auto data = json::ParseStructure(failed.error);
    const json::Value* message = data && data->is_object() ? data->get_object().if_contains("Error") : nullptr;
    return message && message->is_string() ? std::string(message->get_string()) : failed.error;
}

void RouteFailure(runs::Run& run, std::size_t number, const std::string& error, const Factory& factory,
                  std::vector<std::size_t>& ready) {
    runs::Instance& instance = run.At(number);
    const Definition::Node& node = run.NodeOf(instance);
    const workflows::AppData& app = *node.app;
    instance.error = json::Text(json::ToValue(ErrorData{.workflowId = run.Record().workflowId,
                                                        .workflowName = run.Definition().Document().name,
                                                        .executionUid = run.Uid(),
                                                        .errorAppName = app.name,
                                                        .errorAppInstId = app.instId,
                                                        .error = error,
                                                        .createAt = base::Now()}));
    if (node.catcher != Definition::kUnknown) {
        const Definition::Node& next = run.Definition().At(node.catcher);
        // Only a catcher that joins has to ask MayBegin; any other is queued for each failure that
        // reaches it.
        const bool joins = next.joinsFailures || next.type->joins;
        if (!joins || MayBegin(run, node.catcher, factory))
            ready.push_back(QueueWithData(run, node.catcher, instance.error, PassBehind(run, number, node.catcher)));
        else if (run.HasRun(node.catcher) && !next.isInLoop)
            runs::WorkflowWarn(run.Uid(), "the failure of {} doesn't start {}, which another branch has started",
                               app.name, next.app->name);
        // A caught failure ends here, before FailRun, so it doesn't fail the run.
        return;
    }
    // Read before FailRun gets the error, so that a second failure finds the text of the first and
    // leaves the trigger alone.
    const bool is_first = run.error.empty();
    FailRun(run, instance.error);
    const int trigger = run.Definition().ErrorTrigger();
    if (is_first && trigger != Definition::kUnknown && !run.HasRun(trigger))
        ready.push_back(QueueWithData(run, trigger, instance.error));
}

}  // namespace engine
