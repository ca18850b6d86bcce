#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/json/json.h"
#include "http/client/client.h"

namespace scripts {

// Calls the Docker Engine API, which Podman offers, too: on the engine that Docker's own programs would take, by the
// variables DOCKER_HOST, DOCKER_CERT_PATH and DOCKER_API_VERSION.
class Docker {
public:
    Docker();

    struct Limit {
        std::chrono::steady_clock::time_point deadline;
        std::stop_token stop = {};
    };
    // For calls that must go through whatever has become of the run.
    static Limit Within(std::chrono::seconds time) { return {.deadline = std::chrono::steady_clock::now() + time}; }

    // The answer's body. Throws Error with the engine's message when it refuses.
    std::string Call(const std::string& method, const std::string& path, const Limit& limit,
                     const json::Value& body = nullptr);
    // What the answer holds at this place, such as "/State/OOMKilled".
    json::Value Ask(const std::string& method, const std::string& path, const Limit& limit, std::string_view place);
    // Like Call without an answer. False when the engine has no such image, network or container.
    bool Try(const std::string& method, const std::string& path, const Limit& limit);
    // Hands over what a path gives in pieces, until `receive` returns false.
    void Read(const std::string& path, const Limit& limit, const std::function<bool(std::string_view)>& receive);

    // The folder with the keys to an engine elsewhere, if there are any.
    static std::optional<std::filesystem::path> Keys();

private:
    http::Response Send(const std::string& method, const std::string& path, const Limit& limit, const json::Value& body,
                        std::function<void(std::string_view)> on_body = {});

    http::Client client_;
    http::Access access_;
    std::string host_;  // as people know it
    std::string url_;
};

// For the query of a path that lists or removes what has this label.
std::string LabelFilter(std::string_view label);

// The failure of a script that is not the script's fault.
[[noreturn]] void ThrowContainerError(const std::string& message);

}  // namespace scripts
