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

void SendAnswered(const Reply& reply, runs::Runs::Answered answered, const std::string& node) {
    const auto fail = [&](std::string_view code, const std::string& message = {}) {
        reply.Fail(std::make_exception_ptr(base::Error(code, message.empty() ? std::string(code) : message)));
    };
    switch (answered) {
        case runs::Runs::Answered::Yes: return reply.Send(Ok());
        case runs::Runs::Answered::NotExist: return fail(base::codes::kNotExist);
        case runs::Runs::Answered::Repeated: return fail(kRepeatedOperation);
        case runs::Runs::Answered::Cancelled: return fail(kRepeatedOperation, node + " is canceled");
        case runs::Runs::Answered::NotReady: return fail(base::codes::kNotReady);
    }
}

}  // namespace

void WebHookApi::Register(Routes& routes) {
    // The caller sends whatever he likes: the body reaches the run as it is.
    const auto callback = [this](const http::Request& request, const Reply& reply) {
        const std::string id = request.path.substr(request.path.rfind('/') + 1);
        if (!IsCallbackId(id)) throw base::Error(base::codes::kInvalidParams, "Invalid callback_id");
        runs_.Answer(id, request.body, [reply](runs::Runs::Answered answered, const std::string& node) {
            SendAnswered(reply, answered, node);
        });
    };
    const RouteOptions options{Right::Public, {.session = SessionUse::Ignore, .largeBody = true}};
    routes.Get("/webhook/callback/:callback_id", options, callback);
    routes.Post("/webhook/callback/:callback_id", options, callback);
}

}  // namespace api
