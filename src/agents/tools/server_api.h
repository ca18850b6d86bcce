#pragma once

#include <chrono>
#include <optional>
#include <stop_token>
#include <string>

#include "http/message.h"

namespace agents {

// The routes of this very server, for tools that manage it. The HTTP side plugs itself in.
class ServerApi {
public:
    // For whom an agent works. It can do no more than this person.
    struct Member {
        std::string user;
        std::string project;
        bool forWorkflow = false;  // the project's workflow works as this person (accounts::Projects::WorksAs)
        bool byStranger = false;   // no member of the project has begun that workflow's run
    };

    virtual ~ServerApi() = default;

    // Answers as if the member had sent the request from a browser, or a stranger when there is none. Runs the handler
    // on the caller's thread, so that a busy server has room for it. Nothing when there is no answer in time or `stop`
    // is requested.
    virtual std::optional<http::Response> Call(const Member* member, http::Request request,
                                               std::chrono::steady_clock::time_point deadline,
                                               const std::stop_token& stop) = 0;
};

}  // namespace agents
