#include <fmt/format.h>

#include "nodes/nodes.h"
#include "workflows/definitions.h"

namespace nodes {
namespace {

// Starts another workflow of the project. With "sync" it waits until that one has ended, and gives its output.
class WorkflowExecute final : public engine::BaseApp {
public:
    WorkflowExecute(const engine::NodeSetup& setup, runs::Runs& runs, workflows::Workflows& workflows)
        : BaseApp(setup),
          waits_(Settings().Text("operation") == "sync"),
          runs_(runs),
          link_(runs.GetSubExecution(Execution(), Instance())) {
        // A child that has started is nobody's to forbid any more.
        if (!link_) child_ = Check(workflows, Settings().Integer("child_workflow_id"));
    }

    engine::Outcome Run() override {
        if (!link_) {
            const std::string uid = Start();
            return waits_ ? Wait(Output(uid, nullptr)) : Done(Output(uid, nullptr));
        }
        if (!waits_) return Done(Output(link_->cUid, nullptr));
        if (link_->cStatus != runs::Text(runs::Status::Done)) return Wait(Output(link_->cUid, nullptr));
        return Done(Output(link_->cUid, engine::StrToJsonObj(link_->cOutput)));
    }

private:
    workflows::Workflow Check(workflows::Workflows& workflows, std::int64_t id) const {
        auto child = workflows.GetWorkflow(id);
        if (!child) Refuse(fmt::format("{} not exist!", id));
        if (!child->enabled) Refuse(fmt::format("{} is not enabled!", id));
        if (child->project != Execution().About().project) Refuse(fmt::format("{} is not permitted!", id));
        return *std::move(child);
    }

    std::string Start() {
        const runs::Execution& parent = Execution().About();
        runs::Execution child{.workflowId = child_.id,
                              .pUid = parent.uid,
                              .name = child_.name,
                              .mode = "trigger",
                              .project = child_.project,
                              .user = child_.user,
                              .executor = child_.user,
                              .triggerData = Settings().Text("data"),
                              .triggerApp = child_.triggerApp,
                              .engine = child_.engine,
                              .apps = std::string(workflows::kByDigest) + child_.md5};
        runs::SubExecution link{.pWorkflowId = parent.workflowId,
                                .pUid = parent.uid,
                                .pName = App().name,
                                .pIndex = Instance().index,
                                .pLoopIndex = Instance().loopIndex,
                                .pNodeId = App().instId,
                                .cWorkflowId = child_.id,
                                .depth = Execution().link ? Execution().link->depth + 1 : 1};
        std::string uid = runs_.CreateChild(std::move(child), std::move(link));
        Info(fmt::format("[subworkflow] add execution(id:{}) with workflow id:{}, name:{} success", uid, child_.id,
                         child_.name));
        return uid;
    }

    static json::Value Output(const std::string& uid, json::Value output) {
        return {{"childExecutionUid", uid}, {"childOutput", std::move(output)}};
    }

    const bool waits_;
    runs::Runs& runs_;
    const std::optional<runs::SubExecution> link_;
    workflows::Workflow child_;
};

}  // namespace

void AddWorkflowExecute(engine::Factory& factory, const Services& services) {
    factory.Add<WorkflowExecute>("workflow-execute", services.runs, services.workflows);
}

}  // namespace nodes
