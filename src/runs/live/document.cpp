#include "runs/live/document.h"

namespace runs {
namespace {

workflows::AppRuntimeData RuntimeOf(const Run& run, const Instance& instance) {
    const auto& node = run.NodeOf(instance);
    workflows::AppRuntimeData runtime{.parameters = instance.parameters.value_or(node.parameters),
                                      .startAt = base::TimeText(instance.startAt),
                                      .endAt = base::TimeText(instance.endAt),
                                      .error = instance.error,
                                      .status = std::string(Text(instance.status)),
                                      .index = instance.index,
                                      .loopIndex = instance.loopIndex,
                                      .template_ = node.app->template_,
                                      .name = node.app->name,
                                      .cost = instance.Cost()};
    if (instance.output) runtime.output.push_back(*instance.output);
    if (instance.reason) runtime.reason = *instance.reason;
    return runtime;
}

// What a step has added to its settings is shown among the node's own, too.
void Show(workflows::AppRuntimeData runtime, workflows::AppData& app) {
    for (const auto& [key, value] : runtime.parameters)
        if (const json::Value* own = app.parameters.if_contains(key); !own || *own == "") app.parameters[key] = value;
    app.runtime = std::move(runtime);
}

}  // namespace

std::string StoredRuntime(const Run& run, const Instance& instance) {
    return json::Text(json::Object{{"runtime", json::ToValue(RuntimeOf(run, instance))}});
}

void TakeRuntime(const std::string& stored, Instance& instance) {
    auto app = json::To<workflows::AppData>(json::Parse(stored));
    if (!app.runtime) return;
    instance.parameters = std::move(app.runtime->parameters);
    if (!app.runtime->output.empty()) instance.output = std::move(app.runtime->output.front());
    instance.error = std::move(app.runtime->error);
    if (!app.runtime->reason.empty())
        instance.reason = std::make_shared<const base::Reason>(std::move(app.runtime->reason));
    instance.startAt = base::TimeFromText(app.runtime->startAt);
    instance.endAt = base::TimeFromText(app.runtime->endAt);
}

std::vector<std::vector<const Instance*>> ShownPasses(const Run& run) {
    const auto& nodes = run.Definition().Nodes();
    const auto repeats = [&](std::size_t node) { return nodes[node].app->loopHandler.loopType == "for"; };
    std::vector<std::vector<const Instance*>> shown(nodes.size());
    for (std::size_t node = 0; node < nodes.size(); ++node)
        if (!repeats(node))
            for (const int number : run.Passes(static_cast<int>(node)))
                if (number >= 0) shown[node].push_back(&run.At(static_cast<std::size_t>(number)));
    for (const Instance& instance : run.Instances()) {
        const auto node = static_cast<std::size_t>(instance.node);
        if (repeats(node)) shown[node].push_back(&instance);
    }
    return shown;
}

workflows::WorkflowData Document(const Run& run) {
    workflows::WorkflowData document = run.Definition().Document();
    const Execution& record = run.Record();
    document.uid = record.uid;
    document.workflowId = record.workflowId;
    document.status = Text(run.status);
    document.mode = record.mode;
    document.executor = record.executor;
    document.startAppInstId = record.startAppInstId;
    document.endAppInstId = record.endAppInstId;
    document.triggerData = record.triggerData;

    // A node shows its latest pass, with one output for each that is shown.
    const std::vector<std::vector<const Instance*>> shown = ShownPasses(run);
    for (std::size_t node = 0; node < document.apps.size(); ++node) {
        if (shown[node].empty()) continue;
        workflows::AppRuntimeData runtime = RuntimeOf(run, *shown[node].back());
        runtime.output.clear();
        for (const Instance* instance : shown[node])
            runtime.output.push_back(instance->output ? *instance->output : json::Value(json::Array()));
        for (const Instance* instance : shown[node])
            if (instance->startAt != base::Time{}) {
                runtime.startAt = base::TimeText(instance->startAt);
                break;
            }
        Show(std::move(runtime), document.apps[node]);
    }
    return document;
}

}  // namespace runs
