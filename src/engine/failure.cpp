#include "engine/failure.h"

#include "base/json/json_structure.h"
#include "engine/successors.h"

namespace engine {

using workflows::Definition;

std::string MessageOf(const Definition::Node& node, const runs::Instance& failed) {
    if (node.app->errorHandler.operation == "ignore") return failed.error;
    const auto data = json::ParseStructure(failed.error);
    const json::Value* message = data && data->is_object() ? data->get_object().if_contains("Error") : nullptr;
    return message && message->is_string() ? std::string(message->get_string()) : failed.error;
}

int CatcherOf(const Definition& definition, const workflows::AppData& app) {
    if (app.errorHandler.operation != "catch") return Definition::kUnknown;
    return definition.Find(Settings(app.parameters).Text("exception_branch"));
}

void RouteFailure(runs::Run& run, runs::Instance& instance, const std::string& error, const Factory& factory,
                  std::vector<std::size_t>& ready) {
    const workflows::AppData& app = *run.NodeOf(instance).app;
    instance.error = json::Text(json::ToValue(ErrorData{.workflowId = run.Record().workflowId,
                                                        .workflowName = run.Definition().Document().name,
                                                        .executionUid = run.Uid(),
                                                        .errorAppName = app.name,
                                                        .errorAppInstId = app.instId,
                                                        .error = error,
                                                        .createAt = base::Now()}));
    if (const int branch = CatcherOf(run.Definition(), app); branch != Definition::kUnknown) {
        const bool is_join = factory.IsJoin(run.Definition().At(branch).app->template_);
        if (!is_join || MayBegin(run, branch, factory)) ready.push_back(QueueWithData(run, branch, instance.error));
        return;
    }
    const bool is_first = run.error.empty();
    FailRun(run, instance.error);
    const int trigger = run.Definition().ErrorTrigger();
    if (is_first && trigger != Definition::kUnknown && !run.HasRun(trigger))
        ready.push_back(QueueWithData(run, trigger, instance.error));
}

}  // namespace engine
