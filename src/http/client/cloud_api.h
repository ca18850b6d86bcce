#pragma once

#include <chrono>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/error.h"
#include "base/json/json.h"

namespace http {

class Client;

// One of the services of Tencent Cloud.
struct CloudService {
    std::string name;  // "scf"
    std::string version;
    std::string url;
    std::string region;  // "": it has none
};

// The key pair of a cloud account.
struct CloudKey {
    std::string id;
    std::string secret;
};

// The service has answered, but hasn't done what it was asked.
class CloudRefusal : public base::Error {
public:
    CloudRefusal(std::string reason, std::string_view message)
        : base::Error(base::codes::kInternal, reason + ": " + std::string(message)), reason_(std::move(reason)) {}

    const std::string& Reason() const { return reason_; }  // "ResourceNotFound.FunctionName"

private:
    std::string reason_;
};

// Calls a service as the owner of a key pair, which signs each request. Blocks its caller.
class CloudApi {
public:
    CloudApi(Client& client, CloudService service, CloudKey key)
        : client_(client), service_(std::move(service)), key_(std::move(key)) {}

    // What the service has answered, without the envelope. Throws CloudRefusal, or another Error without an answer.
    json::Object Send(std::string_view action, const json::Object& parameters,
                      std::chrono::milliseconds time_limit = std::chrono::seconds(60), std::stop_token stop = {}) const;

private:
    std::string Authorization(const std::string& body, std::int64_t timestamp) const;

    Client& client_;
    const CloudService service_;
    const CloudKey key_;
};

}  // namespace http
