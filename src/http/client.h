#pragma once

#include <chrono>
#include <cstddef>
#include <memory>
#include <stop_token>
#include <string>

#include "http/message.h"

namespace http {

// The maximum size in memory of anything that is read from another system.
inline constexpr std::size_t kMaxAnswerBytes = 64 << 20;

// One request to another server, with limits that a hostile one can't exceed.
struct Outgoing {
    std::string method = "GET";
    std::string url;  // http or https
    Headers headers;
    std::string body;                             // empty: none
    std::chrono::milliseconds timeLimit{30'000};  // for everything together: connecting, redirects, the answer's body
    std::size_t sizeLimit = kMaxAnswerBytes;      // of the response body, decompressed
    int redirects = 10;                           // the maximum that is followed; one more is a failure
    std::stop_token stop;                         // cancels the request at once
};

// An address as it may be shown: without name, password and query.
std::string WithoutSecrets(const std::string& url);

// Calls other servers. Connections are pooled. Thread-safe; Send blocks its caller.
class Client {
public:
    Client();
    ~Client();
    Client(const Client&) = delete;

    // The answer, whatever its status, its body decompressed. Without an answer it throws Error, whose text names the
    // server but never the query, where people put their secrets; its code is kInvalidParams when the request could not
    // even be made, and it has a Reason where one is known. A POST or PATCH goes out once at most.
    Response Send(const Outgoing& request);

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace http
