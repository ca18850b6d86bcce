/*
 * Sends frames to WeCom bots whose connection may be held by another process. Send repeats
 * SendOnce while the failure is a passing one and there is time left. SendOnce uses a connection
 * from this process's map or else asks the holder of Connections::kLock, where the handler set up
 * in the constructor looks in its own map and sends the frame. Request and reply travel between
 * them as JSON. Add puts connections into the map, and the handle it returns takes them out.
 */
#include "chat/wecom_aibot/aibot_connections.h"

#include <future>

#include "base/sleep.h"
#include "chat/messages/connections.h"
#include "state/locks.h"
#include "state/unavailable.h"
#include "storage/database.h"

namespace chat {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr const char* kTopic = "wecom-aibot";
// Longer than the connection waits for an acknowledgement, and for some that are due before it.
constexpr std::chrono::milliseconds kAskLimit = 30s;
constexpr std::chrono::milliseconds kPause = 200ms;

struct AiBotRequest {
    std::string botId;
    WsFrame frame;
};
BOOST_DESCRIBE_STRUCT(AiBotRequest, (), (botId, frame))

// Whether the connection, or the process that has it, may soon be back.
bool IsPassing(const base::Error& error) {
    return error.Code() == base::codes::kNotReady || dynamic_cast<const state::AskedHasDied*>(&error) ||
           dynamic_cast<const state::Unavailable*>(&error) || dynamic_cast<const storage::Unavailable*>(&error);
}

}  // namespace

// The handler uses Find and not SendOnce, so a request that meets no connection here fails at once
// and is not passed on to yet another process.
AiBotConnections::AiBotConnections(state::Locks& locks, state::Asks& asks)
    : locks_(locks), asks_(asks), serving_(asks.Serve(kTopic, [this](const std::string& body) {
          const auto request = json::To<AiBotRequest>(json::Parse(body));
          const auto connection = Find(request.botId);
          if (!connection)
              throw base::Error(base::codes::kNotReady,
                                "wecom-aibot client not found or not connected for botID: " + request.botId);
          return json::Text(json::ToValue(connection->SendReply(request.frame)));
      })) {}

std::shared_ptr<void> AiBotConnections::Add(const std::string& bot_id, std::shared_ptr<WecomAiBot> connection) {
    const std::lock_guard lock(mutex_);
    connections_[bot_id] = connection;
    // The pointer is null, but its deleter still runs when the last copy of the handle goes. Until
    // then it keeps the connection alive, and as it uses this object, it must go first.
    return {nullptr, [this, bot_id, connection = std::move(connection)](void*) {
                const std::lock_guard all(mutex_);
                const auto found = connections_.find(bot_id);
                // A newer connection may have taken its place.
                if (found != connections_.end() && found->second == connection) connections_.erase(found);
            }};
}

// Returns a shared pointer so that the caller can send without holding mutex_, and the connection
// lives on even if its entry is removed meanwhile.
std::shared_ptr<WecomAiBot> AiBotConnections::Find(const std::string& bot_id) {
    const std::lock_guard lock(mutex_);
    const auto found = connections_.find(bot_id);
    return found == connections_.end() ? nullptr : found->second;
}

WsFrame AiBotConnections::SendOnce(const std::string& bot_id, const WsFrame& frame) {
    if (const auto connection = Find(bot_id)) return connection->SendReply(frame);
    // Shared with the callback, so that the promise exists for as long as either side needs it.
    const auto answered = std::make_shared<std::promise<std::string>>();
    asks_.AskHolder(locks_, Connections::kLock, kTopic, json::Text(json::ToValue(AiBotRequest{bot_id, frame})),
                    kAskLimit, [answered](std::exception_ptr failure, std::string answer) {
                        if (failure) answered->set_exception(std::move(failure));
                        else answered->set_value(std::move(answer));
                    });
    // Blocks until the callback has set a result. A failure that it was given is thrown here, and
    // so reaches the test in Send.
    return json::To<WsFrame>(json::Parse(answered->get_future().get()));
}

WsFrame AiBotConnections::Send(const std::string& bot_id, const WsFrame& frame, std::chrono::milliseconds patience,
                               const std::stop_token& stop) {
    // The frame is tried once even if patience is zero. With 500ms and attempts that fail at once,
    // they start at about 0, 200, 400 and 600ms, and the last one gives up. Time is checked only
    // after a failure, so a slow attempt can exceed the limit.
    for (const auto end = Clock::now() + patience;; base::Sleep(kPause, stop_.get_token())) {
        try {
            return SendOnce(bot_id, frame);
        } catch (const base::Error& error) {
            // Other errors would not go away by waiting, so they reach the caller at once.
            if (!IsPassing(error)) throw;
            // A node that is cut off so runs again after the restart.
            if (stop_.stop_requested()) throw storage::Unavailable("the server is stopping");
            // The caller's own stop is looked at only here, after a failed attempt; a frame that
            // gets through is still answered normally.
            if (stop.stop_requested() || Clock::now() >= end)
                throw base::Error(base::codes::kNotReady,
                                  "wecom-aibot client is not connected, please ensure the bot is running",
                                  error.what());
        }
    }
}

}  // namespace chat
