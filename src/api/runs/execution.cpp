#include "api/runs/execution.h"

#include <algorithm>

#include "api/frame/routes.h"
#include "api/runs/run_answer.h"
#include "api/workflows/secrets.h"
#include "runs/runs.h"

namespace api {

namespace {

using base::codes::kNotExist;

struct Uid {
    std::string uid;
};
BOOST_DESCRIBE_STRUCT(Uid, (), (uid))

struct RunRequest {
    std::string uid;
    bool latest = false;  // only the latest outputs of each node, and nothing that is very large
};
BOOST_DESCRIBE_STRUCT(RunRequest, (), (uid, latest))

// The settings of one node, and what they became in its latest pass.
struct InputRequest {
    std::string uid;
    std::string instId;
};
BOOST_DESCRIBE_STRUCT(InputRequest, (), (uid, instId))

// One output of one node.
struct OutputRequest {
    std::string uid;
    std::string instId;
    std::int64_t pass = 0;  // counted from 0
};
BOOST_DESCRIBE_STRUCT(OutputRequest, (), (uid, instId, pass))

struct StopRequest {
    std::string uid;
    std::int64_t workflowId = 0;  // in place of a uid: all open runs of this workflow
};
BOOST_DESCRIBE_STRUCT(StopRequest, (), (uid, workflowId))

// The run, masked if the caller may only read.
runs::Snapshot FindRun(runs::Runs& runs, const workflows::NodeTypes& types, const Caller& caller,
                       const std::string& uid, runs::Detail detail) {
    if (!caller.MayWrite()) detail = runs::Detail::Document;  // which tells whether the output is masked
    std::optional<runs::Snapshot> run = runs.Reader().GetExecutionById(caller.project, uid, detail);
    if (!run) throw base::Error(kNotExist);
    if (!caller.MayWrite()) MaskRun(*run, types);
    return *std::move(run);
}

// The output as a member sees it who may only read; null for one that the run's answer leaves out, which needs no mask.
// One that wasn't there yet when the run was masked isn't read either: nobody has looked whether it holds a secret.
const json::Value* ShownOutput(const runs::Snapshot& run, const OutputRequest& wanted) {
    const auto& apps = run.document.apps;
    const auto app = std::ranges::find(apps, wanted.instId, &workflows::AppData::instId);
    if (app == apps.end() || !app->runtime || wanted.pass < 0) throw base::Error(kNotExist);
    const std::int64_t at = wanted.pass - run.earlier[static_cast<std::size_t>(app - apps.begin())];
    const json::Array& outputs = app->runtime->output;
    if (at >= std::ssize(outputs)) throw base::Error(kNotExist);
    return at < 0 ? nullptr : &outputs[static_cast<std::size_t>(at)];
}

}  // namespace

void ExecutionApi::Register(Routes& routes) {
    for (const std::string family : {"/execution/", "/job/"}) {
        routes.Post(
            family + "get", Right::Read, [this](const Caller& caller, const RunRequest& request, const Reply& reply) {
                const auto run = FindRun(runs_, types_, caller, request.uid, runs::Detail::Document);
                const bool is_whole = std::ranges::count(run.earlier, 0) == std::ssize(run.earlier);
                if (request.latest || is_whole) {
                    json::Object answer = LatestOutputs(run);
                    if (request.latest) ShortenInputs(answer);
                    return reply.Send(Result{std::move(answer)});
                }
                reply.SendRaw(AllOutputs(run, [&](const std::string& node, std::size_t count, const auto& take) {
                    runs_.Reader().ReadOutputs(caller.project, request.uid, node, 0, count, take);
                }));
            });

        routes.Post(
            family + "output", Right::Read,
            [this](const Caller& caller, const OutputRequest& request, const Reply& reply) {
                if (!caller.MayWrite()) {
                    const auto run = FindRun(runs_, types_, caller, request.uid, runs::Detail::Document);
                    if (const json::Value* shown = ShownOutput(run, request))
                        return reply.Send(Result{json::Object{{"output", *shown}}});
                }
                runs_.Reader().ReadOutputs(
                    caller.project, request.uid, request.instId, static_cast<std::size_t>(request.pass), 1,
                    [&](const std::string& output) { reply.SendRaw(JsonResponse(R"({"output":)" + output + "}")); });
            });

        routes.Post(family + "input", Right::Read, [this](const Caller& caller, const InputRequest& request) {
            const auto run = FindRun(runs_, types_, caller, request.uid, runs::Detail::Document);
            const auto& apps = run.document.apps;
            const auto app = std::ranges::find(apps, request.instId, &workflows::AppData::instId);
            if (app == apps.end()) throw base::Error(kNotExist);
            json::Object answer{{"settings", app->parameters}};
            if (app->runtime) answer["input"] = app->runtime->parameters;
            return Result{std::move(answer)};
        });

        routes.Post(family + "result", Right::Read, [this](const Caller& caller, const Uid& request) {
            const runs::Execution run = FindRun(runs_, types_, caller, request.uid, runs::Detail::Record).execution;
            json::Object answer{{"uid", run.uid}, {"status", run.status}, {"output", run.workflowOutput}};
            if (!run.error.empty()) answer["failure"] = run.error;
            return Result{std::move(answer)};
        });

        routes.Post(family + "stop", Right::Write, [this](const Caller& caller, const StopRequest& request) {
            if (request.uid.empty() && request.workflowId > 0)
                runs_.StopExecutionsOf(caller.project, request.workflowId);
            else if (!runs_.StopExecution(caller.project, request.uid)) throw base::Error(kNotExist);
            return Ok();
        });
    }
}

}  // namespace api
