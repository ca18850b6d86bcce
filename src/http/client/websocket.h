#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>

namespace http {

// A WebSocket connection to another server. One thread reads; any thread may send meanwhile. It holds no thread of its
// own: whoever waits here does the work, which includes answering the server's pings. A server that falls silent is
// pinged, and if it doesn't answer either, the connection counts as closed.
class WebSocket {
public:
    struct Message {
        std::string data;
        bool isBinary = false;
    };

    // Connects to a "ws://" or "wss://" address. These throw Error, whose text never holds the path or query, where
    // people put their secrets. A requested stop ends every call with an Error, too.
    WebSocket(const std::string& url, std::chrono::milliseconds time_limit, const std::stop_token& stop,
              std::chrono::milliseconds max_silence = std::chrono::seconds(10));
    // Says goodbye, without waiting for an answer.
    ~WebSocket();
    WebSocket(const WebSocket&) = delete;

    // The next message, or nothing when none has come within this time. Throws Error once the connection is closed.
    std::optional<Message> Read(std::chrono::milliseconds wait);
    // Returns when the message is written. Throws Error when the connection is closed or takes nothing for 10 s.
    void Send(std::string data, bool is_binary = false);
    // Lets a waiting `Read` throw. From any thread.
    void Close();

private:
    struct State;
    std::unique_ptr<State> state_;
};

}  // namespace http
