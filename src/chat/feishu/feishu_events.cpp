/*
 * Runs the event connection of an app on the caller's thread: read a frame, join the pieces of a
 * large event, hand the parsed JSON to `handle`, and send the same frame back as the receipt.
 * Pings go out from within the reading, so nothing is read or pinged while `handle` runs.
 * Half-joined events belong to one call and are lost when it ends.
 */
#include "chat/feishu/feishu_events.h"

#include <fmt/format.h>

#include <algorithm>
#include <charconv>
#include <chrono>
#include <map>
#include <optional>

#include "base/log/log.h"
#include "chat/feishu/feishu_frame.h"
#include "http/client/websocket.h"

namespace chat {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

constexpr auto kConnectLimit = 15s;
constexpr std::chrono::seconds kPingInterval = 120s;  // unless Feishu wants a shorter one
constexpr auto kPieceLifetime = 10s;
constexpr std::size_t kMaxPieces = 1000;
constexpr std::size_t kMaxIncomplete = 100;  // events
constexpr std::size_t kMaxBytes = 64 << 20;  // of them all

// Puts large events together again, which come in several frames.
class Pieces {
public:
    // The whole event, once its last piece is there.
    std::optional<std::string> Add(FeishuFrame& frame) {
        // A missing or unreadable "sum" counts as 0 and is refused below, while a missing "seq"
        // becomes place 0.
        const std::size_t count = NumberIn(frame, "sum");
        const std::size_t place = NumberIn(frame, "seq");
        if (count == 0 || count > kMaxPieces || place >= count)
            base::ThrowInvalid("Feishu has sent an impossible piece of an event");
        if (count == 1) return std::move(frame.payload);

        // Stale events go before the lookup, so a piece that comes more than ten seconds after the
        // first one begins its event anew.
        std::erase_if(events_, [](const auto& each) { return Clock::now() - each.second.begin > kPieceLifetime; });
        Event& event = events_[std::string(frame.Header("message_id"))];
        // Grows but never shrinks, so a smaller count in a later piece drops nothing. A piece that
        // comes twice overwrites its place.
        event.pieces.resize(std::max(event.pieces.size(), count));
        event.pieces[place] = std::move(frame.payload);
        std::size_t size = 0;
        for (const auto& [id, each] : events_)
            for (const auto& piece : each.pieces) size += piece ? piece->size() : 0;
        if (events_.size() > kMaxIncomplete || size > kMaxBytes)
            base::ThrowInvalid("Feishu has sent too many pieces of events");
        // With a sum of 3 and places 0 and 2 filled this is still nullopt. Place 1 completes the
        // event, and the pieces are joined by place, not by arrival.
        if (!std::ranges::all_of(event.pieces, &std::optional<std::string>::has_value)) return std::nullopt;
        std::string whole;
        for (const auto& piece : event.pieces) whole += *piece;
        events_.erase(std::string(frame.Header("message_id")));
        return whole;
    }

private:
    struct Event {
        std::vector<std::optional<std::string>> pieces;
        Clock::time_point begin = Clock::now();
    };

    static std::size_t NumberIn(const FeishuFrame& frame, std::string_view header) {
        const std::string_view text = frame.Header(header);
        std::size_t number = 0;
        std::from_chars(text.data(), text.data() + text.size(), number);
        return number;
    }

    std::map<std::string, Event> events_;
};

std::int32_t ServiceOf(const std::string& url) {
    // Without a '?' npos + 1 wraps to 0, and the whole URL is read as parameters.
    const auto query = http::Parameters::Parse(std::string_view(url).substr(std::min(url.find('?') + 1, url.size())));
    const std::string_view text = query.Get("service_id");
    std::int32_t service = 0;
    std::from_chars(text.data(), text.data() + text.size(), service);
    return service;
}

// 30s stays 30s, 300s becomes 120s, and so does 0s or less: an interval of 0 would report silence
// right after the first ping.
std::chrono::seconds IntervalOf(std::chrono::seconds wanted) {
    return wanted > 0s ? std::min(wanted, kPingInterval) : kPingInterval;
}

class EventConnection {
public:
    EventConnection(const FeishuApps::EventServer& server, const std::stop_token& stop)
        : socket_(server.url, kConnectLimit, stop),
          ping_{.service = ServiceOf(server.url), .headers = {{"type", "ping"}}},
          interval_(IntervalOf(server.pingInterval)) {}

    // The next frame. Meanwhile Feishu is asked in its own way whether it still listens.
    FeishuFrame Next() {
        while (true) {
            const auto now = Clock::now();
            if (now >= next_ping_) {
                // Any frame since the last ping will do, not just its answer. With 120s, a ping at
                // 0s that nothing follows ends the connection at 120s.
                if (!is_alive_) base::ThrowInternal("Feishu has fallen silent");
                Send(ping_);
                is_alive_ = false;
                next_ping_ = now + interval_;
            }
            const auto message = socket_.Read(std::chrono::ceil<std::chrono::milliseconds>(next_ping_ - now));
            if (!message) continue;
            is_alive_ = true;
            return FeishuFrame::Parse(message->data);
        }
    }
    void Send(const FeishuFrame& frame) { socket_.Send(frame.Bytes(), true); }

private:
    http::WebSocket socket_;
    const FeishuFrame ping_;
    const std::chrono::seconds interval_;
    // Due at once, so the first Next begins with a ping.
    Clock::time_point next_ping_ = Clock::now();
    bool is_alive_ = true;  // something has come since the last ping
};

}  // namespace

void ReceiveEvents(FeishuApps& apps, const FeishuApps::App& app, const std::stop_token& stop,
                   const std::function<void(json::Object)>& handle) {
    EventConnection connection(apps.FindEventServer(app, stop), stop);
    Pieces pieces;
    while (true) {
        FeishuFrame frame = connection.Next();
        if (frame.method != FeishuFrame::kData || frame.Header("type") != "event") continue;
        const std::optional<std::string> event = pieces.Add(frame);
        // The pieces before the last one get no receipt.
        if (!event) continue;
        const auto begin = Clock::now();
        int code = 200;
        try {
            handle(json::To<json::Object>(json::Parse(*event)));
        } catch (const base::Error& error) {
            // During a stop the error is passed on, and no receipt is sent.
            if (stop.stop_requested()) throw;
            base::log::Error("[feishu] an event must be delivered again: {}", error.what());
            code = 500;
        }
        const auto duration = std::chrono::duration_cast<std::chrono::milliseconds>(Clock::now() - begin);
        frame.headers.emplace_back("biz_rt", std::to_string(duration.count()));
        // Ids and headers go back as they came, but Add has moved the payload away, so it must be
        // set anew. The doubled braces print as one: {"code":200}.
        frame.payload = fmt::format(R"({{"code":{}}})", code);
        connection.Send(frame);
    }
}

}  // namespace chat
