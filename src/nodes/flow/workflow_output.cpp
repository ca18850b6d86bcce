/*
 * Hands one text on in two ways: unchanged to the run as its output, and through StrToJsonObj as
 * the output of this node, which other nodes read.
 */
#include "nodes/nodes.h"

namespace nodes {
namespace {

// Sets what the run's caller gets. The last one counts.
class WorkflowOutput final : public engine::BaseApp {
public:
    explicit WorkflowOutput(const engine::NodeSetup& setup)
        : BaseApp(setup), output_(Settings().Text("workflow_output")) {
        // The count must be exactly one, so a further setting is refused like a missing one.
        if (Settings().Count() != 1) throw base::Error(base::codes::kInvalidParams, "workflow_output is required");
    }

    engine::Outcome Run() override {
        SetRunOutput(output_);
        return Done(engine::StrToJsonObj(output_));
    }

private:
    const std::string output_;
};

}  // namespace

void AddWorkflowOutput(engine::Factory& factory, const Services&) { factory.Add<WorkflowOutput>("workflow-output"); }

}  // namespace nodes
