/*
 * Runs the WebSocket connection of one bot. Listen signs in, then reads frames and sends
 * heartbeats on one thread, while other threads wait in SendReply for the acknowledgement that
 * this thread reads. They meet in replies_, where a queue for each request id lets one reply at a
 * time be under way, guarded by mutex_ and signalled by changed_. When Listen fails, it sets
 * closed_, which ends the waiting of all senders. Without a running Listen, no acknowledgement
 * arrives.
 */
#include "chat/wecom_aibot/wecom_aibot.h"

#include <fmt/format.h>

#include <algorithm>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/log/log.h"

namespace chat {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds kConnectTimeout = 10s;
constexpr auto kSubscribeTimeout = 10s;
constexpr auto kHeartbeatInterval = 30s;
// Pings go out 30 s and 60 s after the sign-in; if neither is answered, the third heartbeat at 90
// s throws instead.
constexpr int kMaxMissedPongs = 2;
constexpr auto kAckTimeout = 5s;
constexpr std::size_t kMaxQueue = 100;

constexpr std::string_view kSubscribe = "aibot_subscribe";
constexpr std::string_view kPing = "ping";
constexpr std::string_view kUpload = "aibot_upload_media_";

}  // namespace

// HandleFrame tells answers to the subscription and to pings by this prefix, so the command must
// stay in front.
std::string GenerateReqID(std::string_view command) {
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return fmt::format("{}_{}_{}", command, std::chrono::duration_cast<std::chrono::milliseconds>(now).count(),
                       base::RandomHex(4));
}

// A reply's place among those under the same request id.
class WecomAiBot::Turn {
public:
    // Throwing here leaves nothing behind: a full queue exists already, and the destructor of an
    // object whose constructor threw doesn't run.
    Turn(WecomAiBot& bot, const std::string& req_id, Reply& reply) : bot_(bot), req_id_(req_id), reply_(reply) {
        const std::lock_guard lock(bot_.mutex_);
        std::deque<Reply*>& queue = bot_.replies_[req_id];
        if (queue.size() >= kMaxQueue)
            base::ThrowInternal(fmt::format("reply queue for reqId {} exceeds max size ({})", req_id, kMaxQueue));
        queue.push_back(&reply);
    }
    ~Turn() {
        const std::lock_guard lock(bot_.mutex_);
        const auto queue = bot_.replies_.find(req_id_);
        std::erase(queue->second, &reply_);
        if (queue->second.empty()) bot_.replies_.erase(queue);
        // All senders share one condition variable, so each must be woken to see whether its turn
        // has come.
        bot_.changed_.notify_all();
    }
    Turn(const Turn&) = delete;

    // Needs mutex_ held. The queue is there, as this reply stays in it until the destructor.
    bool HasCome() const { return bot_.replies_.at(req_id_).front() == &reply_; }

private:
    WecomAiBot& bot_;
    const std::string& req_id_;
    Reply& reply_;
};

WecomAiBot::WecomAiBot(const std::string& url, Account account, const std::stop_token& stop)
    : account_(std::move(account)), socket_(url, kConnectTimeout, stop) {}

void WecomAiBot::Listen(const Events& events) try {
    base::log::Debug("[wecom-aibot {}] WebSocket connection established, sending auth...", account_.id);
    Send({.cmd = std::string(kSubscribe),
          .headers = {GenerateReqID(kSubscribe)},
          .body = {{"bot_id", account_.id}, {"secret", account_.secret}}});
    // next is first the deadline of the sign-in, then the time of the next ping; frames that
    // arrive before it don't move it, except the one that signs the bot in.
    for (auto next = Clock::now() + kSubscribeTimeout;;) {
        // Rounded up, as a wait of 0.4 ms cut to 0 would spin until next.
        const auto wait = std::chrono::ceil<std::chrono::milliseconds>(next - Clock::now());
        const bool was_authenticated = is_authenticated_;
        if (const auto message = socket_.Read(std::max(wait, 0ms))) HandleFrame(message->data, events);
        if (is_authenticated_ && !was_authenticated) next = Clock::now() + kHeartbeatInterval;
        if (Clock::now() < next) continue;
        if (!is_authenticated_) base::ThrowInternal("the platform doesn't answer the subscription");
        SendHeartbeat();
        next += kHeartbeatInterval;
    }
} catch (const std::exception& error) {
    // Whoever tries to connect again tells about a bot that never gets so far.
    if (is_authenticated_)
        base::log::Warning("[wecom-aibot {}] WebSocket connection closed: {}", account_.id, error.what());
    {
        const std::lock_guard lock(mutex_);
        closed_ = fmt::format("WebSocket connection closed ({})", error.what());
        changed_.notify_all();
    }
    socket_.Close();
    throw;
}

void WecomAiBot::Send(const WsFrame& frame) { socket_.Send(json::Text(json::ToValue(frame))); }

void WecomAiBot::SendHeartbeat() {
    if (missed_pongs_ >= kMaxMissedPongs)
        base::ThrowInternal(fmt::format(
            "No heartbeat ack received for {} consecutive pings, connection considered dead", missed_pongs_));
    ++missed_pongs_;
    Send({.cmd = std::string(kPing), .headers = {GenerateReqID(kPing)}});
}

void WecomAiBot::HandleFrame(const std::string& text, const Events& events) {
    WsFrame frame;
    try {
        frame = json::To<WsFrame>(json::Parse(text));
    } catch (const base::Error& error) {
        return base::log::Error("[wecom-aibot {}] Failed to parse WebSocket message: {}", account_.id, error.what());
    }
    const std::string& req_id = frame.headers.reqId;
    if (frame.cmd == "aibot_msg_callback" || frame.cmd == "aibot_event_callback") {
        events.onMessage(std::move(frame));
    } else if (HandleReplyAck(frame)) {
    } else if (req_id.starts_with(kSubscribe)) {
        if (frame.errcode != 0)
            base::ThrowInternal(fmt::format("authentication failed: {} (code: {})", frame.errmsg, frame.errcode));
        base::log::Info("[wecom-aibot {}] Authentication successful", account_.id);
        is_authenticated_ = true;
        events.onAuthenticated();
    } else if (req_id.starts_with(kPing)) {
        // A ping answered with an error still counts as missed.
        if (frame.errcode == 0) missed_pongs_ = 0;
        else
            base::log::Warning("[wecom-aibot {}] Heartbeat ack error: errcode={}, errmsg={}", account_.id,
                               frame.errcode, frame.errmsg);
    } else {
        base::log::Warning("[wecom-aibot {}] Received unknown frame with req_id: {}", account_.id, req_id);
    }
}

bool WecomAiBot::HandleReplyAck(WsFrame& frame) {
    const std::lock_guard lock(mutex_);
    const auto queue = replies_.find(frame.headers.reqId);
    if (queue == replies_.end()) return false;
    Reply& reply = *queue->second.front();
    // An acknowledgement before the sending, or a second one, isn't taken; the frame stays unmoved
    // then, so HandleFrame can still look at its id.
    if (!reply.isSent || reply.isAcknowledged) return false;
    reply.acknowledgement = std::move(frame);
    reply.isAcknowledged = true;
    changed_.notify_all();
    return true;
}

void WecomAiBot::ThrowIfClosed(const std::string& req_id) const {
    if (!closed_.empty())
        throw base::Error(base::codes::kNotReady, fmt::format("{}, reply for reqId: {} cancelled", closed_, req_id));
}

WsFrame WecomAiBot::SendReply(const WsFrame& frame) {
    const std::string& req_id = frame.headers.reqId;
    Reply reply;
    // The order of these locals matters: on the way out lock lets go of mutex_, then the
    // destructor of turn takes it to remove the pointer to reply, and reply goes last.
    const Turn turn(*this, req_id, reply);
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [&] { return !closed_.empty() || turn.HasCome(); });
    ThrowIfClosed(req_id);
    // Set before sending, as the listening thread may read the acknowledgement before Send
    // returns.
    reply.isSent = true;
    lock.unlock();
    try {
        Send(frame);
    } catch (const base::Error& error) {
        base::log::Error("[wecom-aibot {}] Failed to send reply for reqId {}: {}", account_.id, req_id, error.what());
        throw base::Error(base::codes::kNotReady, error.what());
    }
    lock.lock();
    changed_.wait_for(lock, kAckTimeout, [&] { return !closed_.empty() || reply.isAcknowledged; });
    if (reply.isAcknowledged) return std::move(reply.acknowledgement);
    // Nobody reads it twice.
    if (frame.cmd.starts_with(kUpload)) ThrowIfClosed(req_id);
    base::log::Warning("[wecom-aibot {}] no acknowledgement for reqId {}: {}", account_.id, req_id,
                       closed_.empty() ? fmt::format("timeout ({}s)", kAckTimeout.count()) : closed_);
    // The errcode of an empty frame is 0, so callers that check just the code treat the reply as
    // accepted and don't repeat it.
    return {};
}

}  // namespace chat
