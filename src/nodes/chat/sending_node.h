#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "engine/node.h"

namespace chat {
class RunChats;
}

namespace nodes {

// What nodes share that write to people. A platform that is busy or can't be reached gets the message a little later:
// the node waits, for two minutes in all, and holds no thread.
class SendingNode : public engine::BaseApp, protected engine::Waits {
public:
    static constexpr std::nullptr_t Cancelled = nullptr;

protected:
    explicit SendingNode(const engine::NodeSetup& setup);

    struct Piece {
        const std::string& text;
        bool isCut;  // there are others
        bool isLast;
    };
    // Sends a text in the pieces into which `cut` divides it. After a pause or a crash, the node goes on with what is
    // left of it.
    void SendText(const std::string& text, const std::function<std::vector<std::string>(const std::string&)>& cut,
                  const std::function<void(const Piece&)>& send);

    // Sends one message. `SendText` does so with each piece.
    void SendOnce(const std::function<void()>& send);
    // Whether the next message was Unconfirmed, and now goes out once more. Says so once.
    bool TakeRepeated() { return std::exchange(is_repeated_, false); }
    bool HasProbablyArrived() const { return is_repeated_; }

    // Whether the first pieces are out.
    bool HasBegun() const { return left_.has_value(); }

    // What becomes of the node after a failure. `left` is what it needs to know to go on, and its output meanwhile. Who
    // may have got the message at `receiver` isn't told that it has failed: he would do all again.
    engine::Outcome Unsent(const base::Error& failure, chat::RunChats& chats, std::string_view receiver,
                           json::Object left = {}) const;

    // A member of what an earlier step has kept as its output; null when there is none.
    std::optional<json::Value> Kept(std::string_view key) const;

private:
    std::optional<std::string> left_;  // of a text whose first pieces are out
    bool is_repeated_ = false;
};

}  // namespace nodes
