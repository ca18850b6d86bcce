#include "api/runs/webhook.h"

#include <algorithm>

#include "api/frame/routes.h"
#include "runs/live/runs.h"

namespace api {

namespace {

constexpr std::string_view kRepeatedOperation = "requestError.repeatedOperation";

// The week in which the run began, "202501", and 26 hexadecimal digits.
bool IsCallbackId(std::string_view id) {
    constexpr std::size_t kWeek = 6;
    return id.size() == 32 && id.find_first_not_of("0123456789") >= kWeek &&
           id.find_first_not_of("0123456789abcdef", kWeek) == std::string_view::npos;
}

void Check(const runs::Runs::Verdict& verdict) {
    switch (verdict.answered) {
        case runs::Runs::Answered::Yes: return;
        case runs::Runs::Answered::NotExist: throw base::Error(base::codes::kNotExist);
        case runs::Runs::Answered::Repeated: throw base::Error(kRepeatedOperation);
        case runs::Runs::Answered::Cancelled: throw base::Error(kRepeatedOperation, verdict.node + " is canceled");
        case runs::Runs::Answered::NotReady: throw base::Error(base::codes::kNotReady);
    }
}

}  // namespace

void WebHookApi::Register(Routes& routes) {
    // The body is not validated: it reaches the run as it is.
    const auto callback = [this](const http::Request& request) {
        const std::string id = request.path.substr(request.path.rfind('/') + 1);
        if (!IsCallbackId(id)) throw base::Error(base::codes::kInvalidParams, "Invalid callback_id");
        Check(runs_.Answer(id, request.body));
        return Ok();
    };
    const RouteOptions options{Right::Public, {.session = SessionUse::Ignore, .largeBody = true}};
    routes.Get("/webhook/callback/:callback_id", options, callback);
    routes.Post("/webhook/callback/:callback_id", options, callback);
}

}  // namespace api
