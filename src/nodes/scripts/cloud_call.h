#pragma once

#include <chrono>
#include <functional>
#include <stop_token>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace workspace {
class CloudFunctions;
}

namespace nodes {

// A call of a cloud function with a node's code. `create` makes one that isn't there.
struct CloudCall {
    std::string function;
    json::Object event;
    std::chrono::seconds limit;
    std::function<void()> create;
};

// What the function has returned, a text without its quotes. Throws Failure when there are no cloud functions, with
// `unavailable` as its message, and when the call or the code fails.
std::string CallCloudFunction(const workspace::CloudFunctions& functions, const CloudCall& call,
                              const std::stop_token& stop, const char* unavailable);

// Parameters as code in the cloud gets them: "argv0", "argv1" and so on.
json::Object CloudParams(const std::vector<std::string>& params);

}  // namespace nodes
