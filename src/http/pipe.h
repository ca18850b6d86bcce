#pragma once

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <string_view>

namespace http {

// The pieces of a streamed body on their way from the thread that writes them to the connection.
class Pipe {
public:
    // Writer's side. Both return true when the connection must be told that there is something to send.
    bool Write(std::string_view piece);  // blocks while the buffer is full
    bool End();

    // Connection's side.
    struct Pieces {
        std::string bytes;
        bool last = false;
    };
    Pieces Take();
    // Call when the client has disconnected. Returns the callback that WhenGone stored, if any.
    std::function<void()> Break();

    bool Broken() const;
    // Stores the callback for Break. Returns it instead when the client has already disconnected.
    std::function<void()> WhenGone(std::function<void()> call);

private:
    bool Tell();

    mutable std::mutex mutex_;
    std::condition_variable room_;
    std::string waiting_;
    std::function<void()> when_gone_;
    bool told_ = false;
    bool ended_ = false;
    bool broken_ = false;
};

}  // namespace http
