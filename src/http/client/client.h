#pragma once

#include <chrono>
#include <cstddef>
#include <functional>
#include <memory>
#include <stop_token>
#include <string>
#include <string_view>

#include "base/reason.h"
#include "http/message.h"

namespace http {

// The maximum size in memory of anything that is read from another system.
inline constexpr std::size_t kMaxAnswerBytes = 64 << 20;

// How a server is reached that takes no ordinary connection.
struct Access {
    std::string socket;  // of this machine, in place of the host in the address
    // Files in PEM: with whose signature the server's certificate counts, and by what the client shows who it is.
    std::string authorities;
    std::string certificate;
    std::string key;
};

// The failure of a request that may reach public addresses only.
inline constexpr std::string_view kInnerAddress = "access to internal network is denied";

// One request to another server, with limits that a hostile one can't exceed.
struct Outgoing {
    std::string method = "GET";
    std::string url;  // http or https
    Headers headers;
    std::string body;                               // empty: none
    std::shared_ptr<const FileBody> file;           // sent instead of `body`, piece by piece
    std::chrono::milliseconds timeLimit{30'000};    // for everything together: connecting, redirects, the answer's body
    std::chrono::milliseconds connectLimit{5'000};  // of it for a connection
    std::size_t sizeLimit = kMaxAnswerBytes;        // of the response body, decompressed
    int redirects = 10;                             // the maximum that is followed; one more is a failure
    // Refuses this machine and inner networks, also where a name or a redirect leads there. No proxy is used, which
    // could lead there, too.
    bool publicOnly = false;
    // Called with the address to which a redirect leads. An exception ends the request before it is followed.
    std::function<void(const std::string& url)> onRedirect;
    std::stop_token stop;  // cancels the request at once
    Access access;
    // The longest silence before the answer begins, and then between two pieces of it; 0: no such limit.
    std::chrono::milliseconds firstByteLimit{0};
    std::chrono::milliseconds idleLimit{0};
    // Whether the answer has begun for who waits for it. Without this, it does with its first byte.
    std::function<bool()> hasBegun;
    // Called with each piece of a successful answer's body as it arrives, on the caller's thread. Response::body is
    // then empty. An exception ends the request and reaches the caller.
    std::function<void(std::string_view)> onBody;
    // Asked with what has come so far: the head, then with each piece of the body. When it says so, the answer is taken
    // as it stands, and the rest is left: for a stream whose sender keeps it open.
    std::function<bool(const Response&)> isComplete;
};

// An answer that has begun with a status of success and didn't come whole: the server has read the request.
class HalfAnswer final : public base::Failure {
public:
    HalfAnswer(std::string message, base::Reason reason)
        : Failure(base::codes::kInternal, std::move(message), std::move(reason)) {}
};

// An address as it may be shown: without name, password and query.
std::string WithoutSecrets(const std::string& url);

// The parts of an address as requests use them: "http://127.1/a/../b?c" leads to "/b" on port 80 of 127.0.0.1.
struct Destination {
    std::string scheme;
    std::string host;  // of an IPv6 address with its brackets
    int port = 0;
    std::string path;
};
// Throws Error (kInvalidParams) for what is no address of a web server.
Destination DestinationOf(const std::string& url);

// Calls other servers. Connections are pooled. Thread-safe; Send blocks its caller.
class Client {
public:
    Client();
    ~Client();
    Client(const Client&) = delete;

    // The answer, whatever its status, its body decompressed. Without an answer it throws Error, whose text names the
    // server but never the query, where people put their secrets; its code is kInvalidParams when the request could not
    // even be made, and it has a Reason where one is known. After half an answer it's a HalfAnswer. A POST or PATCH
    // goes out once at most.
    Response Send(const Outgoing& request);

private:
    struct State;
    std::unique_ptr<State> state_;
};

// How long the server wants to be left alone; 0 when it doesn't say.
std::chrono::seconds RetryAfter(const Response& response);

}  // namespace http
