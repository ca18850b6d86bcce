/*
 * Runs a WebSocket client on a private io_context without a thread of its own: the constructor,
 * `Read` and `Send` each call `Drive`, which runs handlers one at a time or waits while another
 * caller does so. Connecting is a chain of handlers, from the look-up through TCP, TLS for wss and
 * the upgrade to the first `ReadNext`, which then renews itself. Handlers own the streams and the
 * queue `writing`, so other threads reach them by posting; `received`, `closed` and the flags are
 * shared under `mutex`. The first reason stored in `closed` ends the connection for good.
 */
#include "http/client/websocket.h"

#include <fmt/format.h>

#include <boost/asio/connect.hpp>
#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl/context.hpp>
#include <boost/asio/ssl/host_name_verification.hpp>
#include <boost/asio/steady_timer.hpp>
#include <boost/beast/core/buffers_to_string.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/core/tcp_stream.hpp>
#include <boost/beast/ssl/ssl_stream.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>
#include <boost/url/parse.hpp>

#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>
#include <thread>

#include "base/error.h"

namespace http {
namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace websocket = beast::websocket;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Failure = boost::system::error_code;
using tcp = asio::ip::tcp;

// Counted from the call, so the time that a message waits behind others in the queue is included.
constexpr auto kSendLimit = 10s;
// 16 MiB. A longer message from the server makes the read fail, which closes the connection.
constexpr std::size_t kMaxMessage = 16 << 20;

struct Address {
    std::string host;
    std::string port;
    std::string target;
    std::string authority;  // the host, with the port if that isn't the usual one: some servers know no other name
    bool isSecure = false;
};

// For scheme wss, host a.example and port 8443 the authority is "a.example:8443"; with port 443,
// or none, it is "a.example" alone.
Address ParseAddress(const std::string& text) {
    const auto url = boost::urls::parse_uri(text);
    const bool is_secure = url && url->scheme() == "wss";
    if (!url || url->host().empty() || (!is_secure && url->scheme() != "ws"))
        base::ThrowInvalid("the address must begin with ws:// or wss://");
    // Path and query. An address may have a query but no path: "?x=1" then becomes "/?x=1", since
    // a request target must begin with a slash.
    std::string target(url->encoded_target());
    const std::string usual_port = is_secure ? "443" : "80";
    const std::string port = url->port().empty() ? usual_port : std::string(url->port());
    const std::string host(url->encoded_host());
    return {.host = std::string(url->encoded_host_address()),
            .port = port,
            .target = target.starts_with('/') ? target : "/" + target,
            .authority = port == usual_port ? host : host + ":" + port,
            .isSecure = is_secure};
}

// Shared, since it keeps the certificates that it has read.
asio::ssl::context& ClientKeys() {
    // Made once, at the first secure connection. Certificates named in the environment after that
    // have no effect in this process.
    static asio::ssl::context context = [] {
        asio::ssl::context made(asio::ssl::context::tls_client);
        // This checks the chain of certificates; `ShakeHands` adds the check of the host name for
        // each connection.
        made.set_verify_mode(asio::ssl::verify_peer);
        // This heeds SSL_CERT_FILE, by which companies name their own authorities.
        made.set_default_verify_paths();
        return made;
    }();
    return context;
}

}  // namespace

// Everything but waiting happens in handlers of `context`, which one thread at a time runs.
struct WebSocket::State {
    using Plain = websocket::stream<beast::tcp_stream>;
    using Secure = websocket::stream<beast::ssl_stream<beast::tcp_stream>>;

    // `done` is shared with the caller of `Send`, who may give up before the handler that sets it
    // has run.
    struct Writing {
        std::string data;
        bool isBinary;
        std::shared_ptr<bool> done;
    };

    // The look-up of the host's address. Nothing can interrupt it, so its thread may outlive the connection.
    struct Lookup {
        std::mutex mutex;
        State* waiting;  // null once it is gone
    };

    State(const std::string& url, std::chrono::milliseconds limit, std::chrono::milliseconds silence)
        : address(ParseAddress(url)),
          deadline(Clock::now() + limit),
          max_silence(silence),
          lookup(std::make_shared<Lookup>()) {
        if (address.isSecure) secure = std::make_unique<Secure>(context, ClientKeys());
        else plain = std::make_unique<Plain>(context);
        lookup->waiting = this;
    }
    ~State() {
        // Destroying the callback waits for one that is running in another thread, so `Abort`
        // can't reach this object later.
        on_stop.reset();
        {
            // From here on the look-up thread posts nothing. A result that it posted earlier still
            // runs in `poll` below, where `ConnectTo` sees the closed state and returns.
            const std::lock_guard lock(lookup->mutex);
            lookup->waiting = nullptr;
        }
        Closed("");
        Tcp().close();
        // Handlers that never ran refer to the streams.
        context.poll();
    }

    template <class Call>
    auto OnStream(Call call) {
        return secure ? call(*secure) : call(*plain);
    }
    beast::tcp_stream& Tcp() { return secure ? beast::get_lowest_layer(*secure) : beast::get_lowest_layer(*plain); }

    [[noreturn]] void Fail(std::string_view what) const {
        base::ThrowInternal(fmt::format("{}: {}", address.host, what));
    }

    // Runs handlers, or waits while another thread does so, until `is_done` or that moment.
    bool Drive(Clock::time_point until, const std::function<bool()>& is_done) {
        // `run_one_until` would wake up each second.
        asio::steady_timer alarm(context, until);
        // The empty handler is enough: running it makes `run_one` return, and the loop then looks
        // at the clock.
        alarm.async_wait([](Failure) {});
        std::unique_lock lock(mutex);
        // This comes before the look at `closed`, so messages that arrived before the end can
        // still be read.
        while (!is_done()) {
            if (!closed.empty()) Fail(closed);
            if (Clock::now() >= until) return false;
            if (is_driven) {
                changed.wait_until(lock, until);
                continue;
            }
            is_driven = true;
            // Handlers lock the mutex themselves, so it must be free while one runs.
            lock.unlock();
            context.run_one();
            lock.lock();
            is_driven = false;
            // After each handler a waiting caller may find its own wish fulfilled. When this
            // caller leaves, one of those still waiting takes over the driving.
            changed.notify_all();
        }
        return true;
    }

    void Closed(const std::string& why) {
        const std::lock_guard lock(mutex);
        // The first reason wins: after "stopped", the cancelled read reports an error of its own,
        // which is dropped here. An empty reason is replaced, because an empty `closed` means
        // open.
        if (closed.empty()) closed = why.empty() ? "the connection is closed" : why;
        changed.notify_all();
    }
    bool IsClosed() {
        const std::lock_guard lock(mutex);
        return !closed.empty();
    }
    bool Failed(const Failure& failure) {
        if (failure) Closed(failure.message());
        return static_cast<bool>(failure);
    }

    void Connect() {
        // The thread works on copies, an io_context of its own and the shared `Lookup`, so it
        // needs nothing of this object while it resolves.
        std::thread([lookup = lookup, host = address.host, port = address.port] {
            asio::io_context own;
            tcp::resolver resolver(own);
            Failure failure;
            const tcp::resolver::results_type found = resolver.resolve(host, port, failure);
            // Held until the result is posted, so that the destructor can't get past its own lock
            // between the look at `waiting` and the use of the context.
            const std::lock_guard lock(lookup->mutex);
            if (State* const state = lookup->waiting)
                asio::post(state->context, [state, failure, found] { state->ConnectTo(failure, found); });
        }).detach();
        if (!Drive(deadline, [this] { return is_open; })) Fail("no connection within the time limit");
    }
    void ConnectTo(Failure failure, const tcp::resolver::results_type& found) {
        if (Failed(failure) || IsClosed()) return;
        // Covers the TCP connection and the TLS handshake.
        Tcp().expires_at(deadline);
        Tcp().async_connect(found, [this](Failure refused, const tcp::endpoint&) {
            if (Failed(refused)) return;
            if (secure) ShakeHands();
            else Upgrade();
        });
    }
    void ShakeHands() {
        // Must precede the handshake: a server with several names chooses its certificate by this
        // one.
        SSL_set_tlsext_host_name(secure->next_layer().native_handle(), address.host.c_str());
        secure->next_layer().set_verify_callback(asio::ssl::host_name_verification(address.host));
        secure->next_layer().async_handshake(asio::ssl::stream_base::client, [this](Failure failure) {
            if (!Failed(failure)) Upgrade();
        });
    }
    void Upgrade() {
        // From here on the WebSocket layer keeps its own time limits, and Beast wants those of the
        // TCP stream switched off then. The time left is rounded up, say from 280 ms to 1 s, so
        // `Drive` runs out first and names the time limit.
        Tcp().expires_never();
        OnStream([this](auto& stream) {
            stream.set_option(websocket::stream_base::timeout{
                std::chrono::ceil<std::chrono::seconds>(deadline - Clock::now()), max_silence, true});
            stream.read_message_max(kMaxMessage);
            // Some gateways compare the word as it stands in most examples.
            stream.set_option(websocket::stream_base::decorator([](websocket::request_type& request) {
                request.set(boost::beast::http::field::connection, "Upgrade");
            }));
            stream.async_handshake(address.authority, address.target, [this](Failure failure) {
                if (Failed(failure)) return;
                {
                    const std::lock_guard lock(mutex);
                    is_open = true;
                }
                // From now on a read is pending until the connection ends. Within it Beast answers
                // pings and notices a goodbye, even while callers only send.
                ReadNext();
            });
        });
    }
    void ReadNext() {
        OnStream([this](auto& stream) {
            stream.async_read(buffer, [this, &stream](Failure failure, std::size_t) {
                if (failure) {
                    // Prefers the words of the server's close frame, if it sent some, to the
                    // general error text.
                    const std::string said(stream.reason().reason.data(), stream.reason().reason.size());
                    return Closed(said.empty() ? failure.message() : said);
                }
                {
                    const std::lock_guard lock(mutex);
                    received.push_back({beast::buffers_to_string(buffer.data()), stream.got_binary()});
                }
                // Beast appends to the buffer; without this, the next message would begin with the
                // present one.
                buffer.consume(buffer.size());
                ReadNext();
            });
        });
    }
    // Beast allows one write at a time. The entry stays at the front until it is written, since
    // the write reads from its data; a deque leaves it in place while others are added behind it.
    void WriteNext() {
        OnStream([this](auto& stream) {
            stream.binary(writing.front().isBinary);
            stream.async_write(asio::buffer(writing.front().data), [this](Failure failure, std::size_t) {
                if (Failed(failure)) return;
                {
                    const std::lock_guard lock(mutex);
                    *writing.front().done = true;
                }
                writing.pop_front();
                if (!writing.empty()) WriteNext();
            });
        });
    }
    void Abort(const std::string& why) {
        Closed(why);
        // Besides cancelling, the posted handler makes a `run_one` that blocks in another thread
        // return, and its `Drive` then finds `closed` set.
        asio::post(context, [this] { Tcp().cancel(); });
    }

    const Address address;
    const Clock::time_point deadline;  // of connecting
    const std::chrono::milliseconds max_silence;
    const std::shared_ptr<Lookup> lookup;
    asio::io_context context{1};
    // Without it, the context would not wait for what other threads post.
    const asio::executor_work_guard<asio::io_context::executor_type> work = asio::make_work_guard(context);
    std::unique_ptr<Plain> plain;
    std::unique_ptr<Secure> secure;
    beast::flat_buffer buffer;
    std::deque<Writing> writing;  // the first one is under way
    bool has_said_goodbye = false;

    std::mutex mutex;  // guards what follows
    std::condition_variable changed;
    bool is_driven = false;
    bool is_open = false;
    std::string closed;  // why; "": it isn't
    std::deque<Message> received;
    std::optional<std::stop_callback<std::function<void()>>> on_stop;
};

WebSocket::WebSocket(const std::string& url, std::chrono::milliseconds time_limit, const std::stop_token& stop,
                     std::chrono::milliseconds max_silence)
    : state_(std::make_unique<State>(url, time_limit, max_silence)) {
    // If a stop was requested before, the callback runs right here, and `Connect` throws
    // "stopped".
    state_->on_stop.emplace(stop, [state = state_.get()] { state->Abort("stopped"); });
    state_->Connect();
}

WebSocket::~WebSocket() {
    State& state = *state_;
    if (state.IsClosed()) return;
    state.OnStream([&](auto& stream) {
        stream.async_close(websocket::close_code::normal, [&state](Failure) { state.has_said_goodbye = true; });
    });
    // No other call may be under way by now, since this runs the context without regard to
    // `is_driven`. If the 200 ms run out, ~State closes the socket all the same.
    const auto until = Clock::now() + 200ms;
    while (!state.has_said_goodbye && Clock::now() < until) {
        state.context.run_one_until(until);
    }
}

std::optional<WebSocket::Message> WebSocket::Read(std::chrono::milliseconds wait) {
    State& state = *state_;
    if (!state.Drive(Clock::now() + wait, [&] { return !state.received.empty(); })) return std::nullopt;
    // The lock was released in between, but the message is still there, as only one thread reads.
    const std::lock_guard lock(state.mutex);
    Message message = std::move(state.received.front());
    state.received.pop_front();
    return message;
}

void WebSocket::Send(std::string data, bool is_binary) {
    State& state = *state_;
    const auto done = std::make_shared<bool>(false);
    asio::post(state.context, [&state, data = std::move(data), is_binary, done]() mutable {
        state.writing.push_back({std::move(data), is_binary, done});
        // With others ahead, the handler in `WriteNext` gets to this message in its turn.
        if (state.writing.size() == 1) state.WriteNext();
    });
    if (state.Drive(Clock::now() + kSendLimit, [&] { return *done; })) return;
    // The message may be half written, so nothing else can follow it on this connection.
    state.Abort("the server takes no more messages");
    state.Fail("the server takes no more messages");
}

void WebSocket::Close() { state_->Abort("the connection is closed"); }

}  // namespace http
