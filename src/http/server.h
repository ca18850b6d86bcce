#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "http/message.h"

namespace base {
class Workers;
}

namespace http {

// The body of an answer in pieces, for example server-sent events. Any thread may use it.
class Stream {
public:
    virtual ~Stream() = default;  // ends the answer
    // False once the client has gone. Waits while the client is slow to read what was written before.
    virtual bool Write(std::string_view piece) = 0;
    virtual bool Gone() const = 0;
    // Called once, on a worker thread, as soon as the client has gone; at once when it already has.
    virtual void WhenGone(std::function<void()> call) = 0;
};

// Sends the response to one request. Keep it and answer later, from any thread: nothing waits meanwhile. Only the first
// answer counts. An Answer that is destroyed unanswered sends what Settings::lost gives.
class Answer {
public:
    // Where answers go: a connection, or a caller within this process (LocalAnswer).
    class Receiver {
    public:
        virtual ~Receiver() = default;
        // Both take only the first answer.
        virtual void Send(Response response) = 0;
        virtual std::unique_ptr<Stream> Begin(Response head) = 0;
        virtual bool HasLeft() const = 0;
        // Nobody can answer any more.
        virtual void Release() noexcept = 0;
    };
    class Channel;
    explicit Answer(std::shared_ptr<Receiver> receiver);
    Answer(Answer&&) noexcept;
    Answer& operator=(Answer&&) noexcept;
    ~Answer();

    void Send(Response response);
    // The head goes out at once; its body is not used.
    std::unique_ptr<Stream> Begin(Response head);
    // Whether the client has hung up, and is unlikely to read an answer. It shows some 200 ms after the request, and
    // from then on at once.
    bool HasLeft() const { return receiver_->HasLeft(); }

private:
    std::shared_ptr<Receiver> receiver_;
};

// Runs on a worker thread.
using Handler = std::function<void(Request request, Answer answer)>;

inline constexpr std::size_t kSmallBodyLimit = 64 << 10;

struct Settings {
    int networkThreads = 3;
    std::size_t headerLimit = 64 << 10;
    std::size_t bodyLimit = 32 << 20;
    std::size_t smallBodyLimit = kSmallBodyLimit;
    std::size_t bodyBudget = 512 << 20;  // for all bodies together, as BodyBudget counts them
    // Whether a request may exceed smallBodyLimit; all may when it is not set. Runs on a network thread: must not
    // block.
    std::function<bool(const Request& head)> allowsLargeBody;
    // Whether a request's body is only read in place: unlike JSON, it takes no more memory than its bytes. The same
    // holds for this function.
    std::function<bool(const Request& head)> readsInPlace;
    // Whether somebody takes what such a request sends beyond smallBodyLimit. Else its body isn't awaited: the handler
    // gets the request without it, and says why. Runs on a worker thread.
    std::function<bool(const Request& head)> takesBody;
    std::chrono::milliseconds readLimit{30'000};   // from the first byte of a request to its last
    std::chrono::milliseconds idleLimit{120'000};  // between two requests of a connection
    std::chrono::milliseconds writeLimit{60'000};  // without progress
    std::string certificateFile;                   // with both files the port speaks TLS; plain HTTP stays open to
    std::string keyFile;                           // callers on this machine (loopback)
    std::function<Response()> lost;                // the answer for a request whose handler forgot or threw
};

class Server {
public:
    Server(Settings settings, base::Workers& workers, Handler handler);
    ~Server();  // stops accepting, gives pending responses a moment, closes the rest

    // Takes `port` on all interfaces, or, when it is taken, the first free one from `from` to `to`; keeps the socket
    // that succeeded and returns its port. Port 0 takes any free one. Throws base::Error with port and cause.
    std::uint16_t Listen(std::uint16_t port, std::uint16_t from, std::uint16_t to);
    // Begins to accept connections.
    void Start();
    // Stops accepting; requests that are being answered go on.
    void StopAccepting();

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace http
