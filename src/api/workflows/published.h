#pragma once

#include <chrono>
#include <functional>
#include <string>

#include "runs/live/patience.h"

namespace config {
struct CmdFlag;
}
namespace http {
struct Request;
struct Response;
}  // namespace http
namespace runs {
class CallerPlaces;
class Runs;
struct StartRequest;
}  // namespace runs
namespace workflows {
class NodeTypes;
class TriggerTokens;
struct Workflow;
}  // namespace workflows

namespace api {

struct Caller;
class Routes;

inline constexpr runs::Patience kOutsideCaller{std::chrono::seconds(10), std::chrono::seconds(120)};

// The addresses under which outside programs call published workflows.
class PublishedApi {
public:
    PublishedApi(const config::CmdFlag& settings, const workflows::NodeTypes& types, workflows::TriggerTokens& tokens,
                 runs::Runs& runs, const runs::CallerPlaces& places)
        : settings_(settings), types_(types), tokens_(tokens), runs_(runs), places_(places) {}

    void Register(Routes& routes);

    // Runs a workflow as if the request had come to its address, without asking whether `caller` may call it. `answer`
    // gets what the address would have answered, and the run's uid, on any thread.
    using AnswerHandler = std::function<void(http::Response answer, const std::string& uid)>;
    void Call(const workflows::Workflow& workflow, const http::Request& request, const Caller& caller,
              AnswerHandler answer);

private:
    [[noreturn]] void RefuseUnknown(const http::Request& request);
    void Wait(runs::StartRequest request, AnswerHandler answer);

    const config::CmdFlag& settings_;
    const workflows::NodeTypes& types_;
    workflows::TriggerTokens& tokens_;
    runs::Runs& runs_;
    const runs::CallerPlaces& places_;
};

}  // namespace api
