#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <stop_token>
#include <string>
#include <string_view>

#include "http/client/cloud_api.h"

namespace config {
struct CmdFlag;
}

namespace workspace {

// The functions that this installation has at Tencent Cloud, in a namespace of their own. All calls block, and throw
// http::CloudRefusal when the service refuses.
class CloudFunctions {
public:
    CloudFunctions(http::Client& client, const config::CmdFlag& settings);

    // Whether the administrator has switched them on.
    bool AreOn() const;

    // Leaves one that exists as it is. Does nothing while functions are off; failures are only logged.
    void CreateScfNameSpace(std::stop_token stop = {}) const;

    // False when there is one of this name already, which then keeps its code.
    bool CreateFunction(const std::string& name, std::string_view archive, const std::string& runtime,
                        std::int64_t timeout, const std::stop_token& stop) const;
    void UpdatePython36Function(const std::string& name, std::string_view archive, const std::stop_token& stop) const;
    struct Info {
        std::string status;  // "Active" once it can be invoked
    };
    Info GetFunctionInfo(const std::string& name, const std::stop_token& stop) const;
    bool Has(const std::string& name, const std::stop_token& stop) const;
    bool IsActive(const std::string& name, const std::stop_token& stop) const;
    // A new function can't be invoked at once. Goes on after half a minute, too.
    void WaitUntilActive(const std::string& name, const std::stop_token& stop) const;

    struct Invocation {
        std::string returned;  // a text as it is, anything else as JSON
        std::string error;     // of code that raised, or was ended by the service
    };
    Invocation InvokeFunction(const std::string& name, const json::Object& event, std::chrono::seconds timeout,
                              const std::stop_token& stop) const;
    // The same for one that may not be there yet: `create` sees to it, and then it is invoked once more.
    Invocation InvokeFunction(const std::string& name, const json::Object& event, std::chrono::seconds timeout,
                              const std::stop_token& stop, const std::function<void()>& create) const;

    // The name for a function of somebody whose own name the service may not accept.
    static std::string NameOf(const std::string& wanted);

private:
    json::Object WithNamespace(json::Object parameters) const;

    const config::CmdFlag& settings_;
    const http::CloudApi api_;
};

BOOST_DESCRIBE_STRUCT(CloudFunctions::Info, (), (status))

}  // namespace workspace
