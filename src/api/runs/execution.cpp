#include "api/runs/execution.h"

#include "api/frame/routes.h"
#include "runs/live/document.h"
#include "runs/live/runs.h"

namespace api {

namespace {

using base::codes::kNotExist;

struct Uid {
    std::string uid;
};
BOOST_DESCRIBE_STRUCT(Uid, (), (uid))

struct Outcome {
    std::string uid;
    std::string status;
    std::string output;
};
BOOST_DESCRIBE_STRUCT(Outcome, (), (uid, status, output))

runs::RunPtr FindRun(runs::Runs& runs, const Caller& caller, const Uid& request) {
    runs::RunPtr run = runs.GetExecutionById(caller.project, request.uid);
    if (!run) throw base::Error(kNotExist);
    return run;
}

}  // namespace

void ExecutionApi::Register(Routes& routes) {
    for (const std::string family : {"/execution/", "/job/"}) {
        routes.Post(family + "get", Right::Read, [this](const Caller& caller, const Uid& request) {
            const runs::RunPtr run = FindRun(runs_, caller, request);
            const std::lock_guard lock(run->mutex);
            json::Object answer = json::ToValue(runs::Document(*run)).as_object();
            answer["startAt"] = json::ToValue(run->startAt);
            answer["endAt"] = json::ToValue(run->endAt);
            return Result{std::move(answer)};
        });

        routes.Post(family + "result", Right::Read, [this](const Caller& caller, const Uid& request) {
            const runs::RunPtr run = FindRun(runs_, caller, request);
            const std::lock_guard lock(run->mutex);
            return Ok(Outcome{run->Uid(), std::string(runs::Text(run->status)), run->output});
        });

        routes.Post(family + "stop", Right::Write, [this](const Caller& caller, const Uid& request) {
            if (!runs_.StopExecution(caller.project, request.uid)) throw base::Error(kNotExist);
            return Ok();
        });
    }
}

}  // namespace api
