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
    // Writer's side. Both return true when the connection must be told that there is news.
    bool Write(std::string_view piece);  // waits while too much lies here
    bool End();

    // Connection's side.
    struct Pieces {
        std::string bytes;
        bool last = false;
    };
    Pieces Take();
    // The client has gone. Returns the call that WhenGone left, or nothing.
    std::function<void()> Break();

    bool Broken() const;
    // Keeps the call for Break. Returns it when the client has already gone.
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
