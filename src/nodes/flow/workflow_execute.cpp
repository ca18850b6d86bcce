/*
 * Run can be entered again for the same instance, and the stored link to the child tells it what
 * has been done. Without a link it checks and starts the child; with one it never starts a second,
 * but waits on or reports the child's end. Cancelling the wait stops the child.
 */
#include <fmt/format.h>

#include "nodes/nodes.h"
#include "runs/bundle.h"
#include "runs/runs.h"
#include "workflows/bundle.h"
#include "workflows/workflows.h"

namespace nodes {
namespace {

// Starts another workflow of the project. With "sync" it waits until that one has ended, and tells how, with its
// output.
class WorkflowExecute final : public engine::BaseApp, engine::Waits {
public:
    WorkflowExecute(const engine::NodeSetup& setup, runs::Runs& runs, workflows::Workflows& workflows)
        : BaseApp(setup), waits_(Settings().Text("operation") == "sync"), runs_(runs), workflows_(workflows) {}

    engine::Outcome Run() override {
        const auto link = runs_.Reader().GetSubExecution(Key());
        // Only a child that hasn't started is checked: it may be switched off while it runs.
        if (!link) {
            // FindChild throws for a workflow that can't be used, so no child is created for it.
            const std::string uid = Start(FindChild(Settings().Integer("child_workflow_id")));
            return waits_ ? Wait(Output(uid)) : Done(Output(uid));
        }
        if (!waits_) return Done(Output(link->cUid));
        // Being woken doesn't prove that the child has ended, so a status other than Done leads to
        // another wait.
        if (link->cStatus != runs::Text(runs::Status::Done)) return Wait(Output(link->cUid));
        // The child's status is now how it ended, not that it is done; if no end was recorded, the
        // value is null.
        return Done(Output(link->cUid, link->cEnd.empty() ? json::Value() : json::Value(link->cEnd),
                           engine::StrToJsonObj(link->cOutput)));
    }

    // It is static and gets no node, so the key of the waiting instance has to be enough to find
    // the child.
    static void Cancelled(storage::Connection& connection, const runs::InstanceKey& key, runs::CancelReason) {
        runs::Runs::StopChild(connection, key);
    }

private:
    workflows::Workflow FindChild(std::int64_t id) const {
        auto child = workflows_.GetWorkflow(id);
        // This check has to stay first, because the ones after it read through child.
        if (!child) Refuse(fmt::format("{} not exist!", id), base::Because("gone").At("child_workflow_id"));
        if (!child->enabled)
            Refuse(fmt::format("{} is not enabled!", id), base::Because("child_off").At("child_workflow_id"));
        if (child->project != Execution().Record().project)
            Refuse(fmt::format("{} is not permitted!", id), base::Because("gone").At("child_workflow_id"));
        return *std::move(child);
    }

    std::string Start(const workflows::Workflow& workflow) {
        // The child is created for this instance, which is how a later Run finds it by Key().
        std::string uid = runs_.CreateChild(Execution(), Instance(), workflow, Settings().Text("data"));
        Info(fmt::format("[subworkflow] add execution(id:{}) with workflow id:{}, name:{} success", uid, workflow.id,
                         workflow.name));
        return uid;
    }

    // The status that the child has for a workflow that doesn't know its end.
    static json::Value Output(const std::string& uid, json::Value status = json::Value(runs::Text(runs::Status::Doing)),
                              json::Value output = {}) {
        // The same three keys are there in each case, so nodes that read them needn't know whether
        // the child has ended. Until then the output is null.
        return {{"childExecutionUid", uid}, {"childStatus", std::move(status)}, {"childOutput", std::move(output)}};
    }

    // An operation other than "sync" starts the child and goes on at once.
    const bool waits_;
    runs::Runs& runs_;
    workflows::Workflows& workflows_;
};

}  // namespace

void AddWorkflowExecute(engine::Factory& factory, const Services& services) {
    factory.Add<WorkflowExecute>("workflow-execute", services.runs.live, services.workflows.store);
}

}  // namespace nodes
