#include "api/runs/execution.h"

#include "api/frame/routes.h"
#include "api/workflows/secrets.h"
#include "runs/live/runs.h"

namespace api {

namespace {

using base::codes::kNotExist;

struct Uid {
    std::string uid;
};
BOOST_DESCRIBE_STRUCT(Uid, (), (uid))

// The run, masked if the caller may only read.
runs::Snapshot FindRun(runs::Runs& runs, const workflows::NodeTypes& types, const Caller& caller, const Uid& request,
                       runs::Runs::Detail detail) {
    if (!caller.MayWrite()) detail = runs::Runs::Detail::Document;  // which tells whether the output is masked
    std::optional<runs::Snapshot> run = runs.GetExecutionById(caller.project, request.uid, detail);
    if (!run) throw base::Error(kNotExist);
    if (!caller.MayWrite()) MaskRun(run->execution, run->document, types);
    return *std::move(run);
}

}  // namespace

void ExecutionApi::Register(Routes& routes) {
    for (const std::string family : {"/execution/", "/job/"}) {
        routes.Post(family + "get", Right::Read, [this](const Caller& caller, const Uid& request) {
            const runs::Snapshot run = FindRun(runs_, types_, caller, request, runs::Runs::Detail::Document);
            json::Object answer = json::ToValue(run.document).as_object();
            answer["startAt"] = json::ToValue(base::TimeFromText(run.execution.startAt));
            answer["endAt"] = json::ToValue(base::TimeFromText(run.execution.endAt));
            answer["failure"] = run.execution.error;
            return Result{std::move(answer)};
        });

        routes.Post(family + "result", Right::Read, [this](const Caller& caller, const Uid& request) {
            const runs::Execution run = FindRun(runs_, types_, caller, request, runs::Runs::Detail::Record).execution;
            json::Object answer{{"uid", run.uid}, {"status", run.status}, {"output", run.workflowOutput}};
            if (!run.error.empty()) answer["failure"] = run.error;
            return Result{std::move(answer)};
        });

        routes.Post(family + "stop", Right::Write, [this](const Caller& caller, const Uid& request) {
            if (!runs_.StopExecution(caller.project, request.uid)) throw base::Error(kNotExist);
            return Ok();
        });
    }
}

}  // namespace api
