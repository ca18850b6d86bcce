/*
 * Calls a cloud function and turns each failure it handles, be it no service, a failed call or
 * failing code, into an exception with a reason.
 */
#include "nodes/scripts/cloud_call.h"

#include <fmt/format.h>

#include "base/reason.h"
#include "nodes/code/code_failure.h"
#include "workspace/serverless/cloud_functions.h"

namespace nodes {

std::string CallCloudFunction(const workspace::CloudFunctions& functions, const CloudCall& call,
                              const std::stop_token& stop, const char* unavailable) {
    if (!functions.AreOn()) base::ThrowInternal(unavailable, base::Because("no_cloud"));
    workspace::CloudFunctions::Invocation result;
    try {
        result = functions.InvokeFunction(call.function, call.event, call.limit, stop, call.create);
    } catch (const base::Error& error) {
        // The second argument quotes the message under the code "other".
        base::Reason reason = base::ReasonOf(error, base::Because("other").Quoting(error.what()));
        if (reason.code == "too_slow") reason.setting = "timeout";
        throw base::Failure(error.Code(), error.what(), std::move(reason));
    }
    // Here the call itself went through; the code's own failure comes as part of the result.
    if (!result.error.empty()) base::ThrowInternal(result.error, CodeFailure(result.error, "code", false));
    return std::move(result.returned);
}

json::Object CloudParams(const std::vector<std::string>& params) {
    json::Object named;
    // {"x", "y"} becomes argv0 = "x" and argv1 = "y"; no parameters give an empty object.
    for (std::size_t at = 0; at < params.size(); ++at) named[fmt::format("argv{}", at)] = params[at];
    return named;
}

}  // namespace nodes
