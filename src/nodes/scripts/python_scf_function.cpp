/*
 * Runs a node's Python code by calling a cloud function that belongs to the whole workflow.
 * BeforeRun settles which document of the workflow counts, Run brings the function up to date with
 * it and then calls it with the node's id and parameters. The answer is read as JSON, and its
 * "code" member decides between success and failure. The document is kept in a member because the
 * function's name, its deployment and a possible second deployment during the call all depend on
 * it.
 */
#include "nodes/code/params.h"
#include "nodes/nodes.h"
#include "nodes/scripts/cloud_call.h"
#include "workflows/bundle.h"
#include "workflows/workflows.h"
#include "workspace/bundle.h"
#include "workspace/serverless/deployments.h"

namespace nodes {
namespace {

// Runs its code in the cloud function of its workflow, where that code lies as a module.
class ScfPython39 final : public engine::BaseApp {
public:
    ScfPython39(const engine::NodeSetup& setup, workflows::Workflows& workflows, workspace::Bundle& workspace)
        : BaseApp(setup), workflows_(workflows), workspace_(workspace) {
        const double timeout = Settings().Number("timeout");
        // A timeout of 5 gives 5 seconds, while 0 or 30 leaves the default of 10. A fraction such
        // as 0.5 gets past this condition, and the next check refuses it if its whole number is 0.
        if (timeout > 0.1 && timeout <= 10) limit_ = std::chrono::seconds(Settings().Integer("timeout"));
        if (limit_.count() <= 0) Refuse("timeout should be > 0", base::Because("no_time").At("timeout"));
    }

    // A test has the editor's document; any other run has the code that was saved last.
    void BeforeRun() override {
        const runs::Execution& run = Execution().Record();
        if (!Execution().IsTest())
            if (auto stored = workflows_.GetWorkflowData(run.workflowId)) document_ = *std::move(stored);
        // Serves a test, and also a run whose workflow has no stored document or one without apps.
        if (document_.apps.empty()) document_ = Execution().Definition().Document();
        // Whichever document was chosen, these come from the run itself.
        document_.project = run.project;
        document_.user = run.user;
        document_.workflowId = run.workflowId;
        document_.mode = run.mode;
    }

    engine::Outcome Run() override {
        workspace::Deployments& deployments = workspace_.deployments;
        const std::string function = workspace::Deployments::FunctionOf(document_);
        // Comes before the call, so that the function holds the code of this document when it is
        // called.
        deployments.CreateOrUpdatePythonScfByWorkflowId(document_, StopToken());
        const std::string text =
            CallCloudFunction(workspace_.cloudFunctions,
                              {.function = function,
                               .event = {{"module", App().instId}, {"params", CloudParams(ParamsOf(Settings()))}},
                               .limit = limit_,
                               .create =
                                   [&] {
                                       // Drops what is remembered of the function before the same
                                       // document is deployed again.
                                       deployments.Forget(function);
                                       deployments.CreateOrUpdatePythonScfByWorkflowId(document_, StopToken());
                                   }},
                              StopToken(), "the server has no cloud functions");
        Debug("python scf function done...");
        json::Value answer = engine::StrToJsonObj(text);
        const json::Object* members = answer.if_object();
        // An answer that isn't an object has no "code" to look at and counts as a success.
        if (!members || engine::Settings(*members).Integer("code") == 0) return Done(std::move(answer));
        // members points into answer, so the reason has to be complete before the next line moves
        // the answer away.
        base::Reason reason = base::Because("code").At("code").Quoting(engine::Settings(*members).Text("error"));
        return Fail(text, std::move(reason), std::move(answer));
    }

private:
    workflows::Workflows& workflows_;
    workspace::Bundle& workspace_;
    std::chrono::seconds limit_{10};
    workflows::WorkflowData document_;
};

}  // namespace

void AddPythonScfFunction(engine::Factory& factory, const Services& services) {
    factory.Add<ScfPython39>("python-scf-function", services.workflows.store, services.workspace);
}

}  // namespace nodes
