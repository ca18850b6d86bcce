/*
 * Runs a websocket client connection, plain or TLS, without a thread of its own: whichever caller
 * waits in the constructor, Read or Send runs the asio handlers meanwhile, through Drive. Opening
 * goes from name lookup over connect and TLS handshake to the websocket upgrade; then each
 * finished read starts the next and fills the queue that Read empties. Send posts its message to
 * the context, where one write at a time is under way. The first failure stays in closed and makes
 * later waits throw. While no call is waiting, nothing moves, not even pings.
 */
#include "http/websocket.h"

#include <fmt/format.h>

#include <boost/asio/connect.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/post.hpp>
#include <boost/asio/ssl/context.hpp>
#include <boost/asio/ssl/host_name_verification.hpp>
#include <boost/beast/core/buffers_to_string.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/core/tcp_stream.hpp>
#include <boost/beast/ssl/ssl_stream.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>
#include <boost/url/parse.hpp>

#include <condition_variable>
#include <cstdlib>
#include <deque>
#include <functional>
#include <mutex>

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

constexpr auto kIdleLimit = 60s;
constexpr auto kSendLimit = 10s;
// 16 MiB, or 16777216 bytes; a longer message fails the read and so ends the connection.
constexpr std::size_t kMaxMessage = 16 << 20;

struct Address {
    std::string host;
    std::string port;
    std::string target;
    bool isSecure = false;
};

Address ParseAddress(const std::string& text) {
    const auto url = boost::urls::parse_uri(text);
    const bool is_secure = url && url->scheme() == "wss";
    if (!url || url->host().empty() || (!is_secure && url->scheme() != "ws"))
        base::ThrowInvalid("the address must begin with ws:// or wss://");
    std::string target(url->encoded_target());
    return {.host = std::string(url->encoded_host_address()),
            .port = url->has_port() ? std::string(url->port())
                    : is_secure     ? "443"
                                    : "80",
            .target = target.starts_with('/') ? target : "/" + target,
            .isSecure = is_secure};
}

asio::ssl::context ClientKeys() {
    asio::ssl::context context(asio::ssl::context::tls_client);
    // The handshake fails unless the server's certificate leads to a known CA; ShakeHands adds the
    // check of the host name.
    context.set_verify_mode(asio::ssl::verify_peer);
    // A company's own CA certificates, from the variable that other programs read, too.
    if (const char* certificates = std::getenv("SSL_CERT_FILE")) context.load_verify_file(certificates);
    else context.set_default_verify_paths();
    return context;
}

}  // namespace

// Everything but waiting happens in handlers of `context`, which one thread at a time runs.
struct WebSocket::State {
    using Plain = websocket::stream<beast::tcp_stream>;
    using Secure = websocket::stream<beast::ssl_stream<beast::tcp_stream>>;

    // done is shared because Send may give up and return while the write is still under way.
    struct Writing {
        std::string data;
        bool isBinary;
        std::shared_ptr<bool> done;
    };

    State(const std::string& url, std::chrono::milliseconds limit)
        : address(ParseAddress(url)), resolver(context), keys(ClientKeys()) {
        // Exactly one of the two streams exists from here on, and OnStream and Tcp rely on that.
        if (address.isSecure) secure = std::make_unique<Secure>(context, keys);
        else plain = std::make_unique<Plain>(context);
        // One deadline covers all steps of opening, from name lookup to upgrade.
        deadline = Clock::now() + limit;
    }

    // The stream types differ, so callers pass a generic lambda, which is compiled for both and
    // must return the same type for each.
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
        std::unique_lock lock(mutex);
        // is_done runs with the mutex held and is asked before closed, so messages that came
        // before the end can still be read.
        while (!is_done()) {
            if (!closed.empty()) Fail(closed);
            if (Clock::now() >= until) return false;
            // Handlers touch the streams and the write queue without a lock, so a second thread
            // must not run them at the same time.
            if (is_driven) {
                changed.wait_until(lock, until);
                continue;
            }
            is_driven = true;
            // Handlers lock the mutex themselves and would deadlock if it were still held.
            lock.unlock();
            // A context that ran out of work stays stopped, and without this run_one_until would
            // return at once.
            context.restart();
            context.run_one_until(until);
            lock.lock();
            is_driven = false;
            // Another waiting thread may find its result now, or must take over running the
            // handlers.
            changed.notify_all();
        }
        return true;
    }

    void Closed(const std::string& why) {
        const std::lock_guard lock(mutex);
        // Only the first reason counts: after Abort("stopped") the cancelled operations report
        // errors of their own, which must not replace it.
        if (closed.empty()) closed = why.empty() ? "the connection is closed" : why;
        changed.notify_all();
    }
    bool Failed(const Failure& failure) {
        if (failure) Closed(failure.message());
        return static_cast<bool>(failure);
    }

    void Connect() {
        resolver.async_resolve(address.host, address.port, [this](Failure failure, tcp::resolver::results_type found) {
            if (Failed(failure)) return;
            // Bounds the TCP connect and the TLS handshake; the name lookup is bounded only by
            // Drive below.
            Tcp().expires_at(deadline);
            Tcp().async_connect(found, [this](Failure refused, const tcp::endpoint&) {
                if (Failed(refused)) return;
                if (secure) ShakeHands();
                else Upgrade();
            });
        });
        if (!Drive(deadline, [this] { return is_open; })) Fail("no connection within the time limit");
    }
    void ShakeHands() {
        // Names the host in the handshake, so a server with several sites can pick the right
        // certificate.
        SSL_set_tlsext_host_name(secure->next_layer().native_handle(), address.host.c_str());
        // Without this, a valid certificate for any other host would pass.
        secure->next_layer().set_verify_callback(asio::ssl::host_name_verification(address.host));
        secure->next_layer().async_handshake(asio::ssl::stream_base::client, [this](Failure failure) {
            if (!Failed(failure)) Upgrade();
        });
    }
    void Upgrade() {
        // The websocket stream has timeouts of its own from here on, and Beast wants the one of
        // the TCP stream off then.
        Tcp().expires_never();
        OnStream([this](auto& stream) {
            // Rounded up, so 2.3 s left give 3 s; Drive in Connect still gives up at the deadline
            // itself. The last value turns on pings, which keep a quiet connection from reaching
            // the idle limit as long as the server answers.
            stream.set_option(websocket::stream_base::timeout{
                std::chrono::ceil<std::chrono::seconds>(deadline - Clock::now()), kIdleLimit, true});
            stream.read_message_max(kMaxMessage);
            stream.async_handshake(address.host + ":" + address.port, address.target, [this](Failure failure) {
                if (Failed(failure)) return;
                {
                    const std::lock_guard lock(mutex);
                    is_open = true;
                }
                ReadNext();
            });
        });
    }
    // Starts one read, whose handler queues the message and calls this again; an error ends the
    // chain.
    void ReadNext() {
        OnStream([this](auto& stream) {
            stream.async_read(buffer, [this, &stream](Failure failure, std::size_t) {
                if (failure) {
                    // A reason the server gave in its close frame tells more than the bare error.
                    const std::string said(stream.reason().reason.data(), stream.reason().reason.size());
                    return Closed(said.empty() ? failure.message() : said);
                }
                {
                    const std::lock_guard lock(mutex);
                    received.push_back({beast::buffers_to_string(buffer.data()), stream.got_binary()});
                }
                // async_read appends to the buffer, so without this the next message would begin
                // with the old one.
                buffer.consume(buffer.size());
                ReadNext();
            });
        });
    }
    // Needs a non-empty queue and no write under way, since Beast allows one at a time. The front
    // entry holds the bytes until the handler has run, and push_back on a deque doesn't move it.
    void WriteNext() {
        OnStream([this](auto& stream) {
            stream.binary(writing.front().isBinary);
            stream.async_write(asio::buffer(writing.front().data), [this](Failure failure, std::size_t) {
                if (Failed(failure)) return;
                {
                    // Drive reads the flag under this mutex in Send's is_done.
                    const std::lock_guard lock(mutex);
                    *writing.front().done = true;
                }
                writing.pop_front();
                if (!writing.empty()) WriteNext();
            });
        });
    }
    // Can be called from any thread. Closed wakes those that wait for the condition variable; the
    // posted handler wakes the one that runs the context and cancels there, because the streams
    // must not be touched from outside.
    void Abort(const std::string& why) {
        Closed(why);
        asio::post(context, [this] {
            resolver.cancel();
            Tcp().cancel();
        });
    }

    const Address address;
    asio::io_context context{1};
    tcp::resolver resolver;
    asio::ssl::context keys;
    std::unique_ptr<Plain> plain;
    std::unique_ptr<Secure> secure;
    beast::flat_buffer buffer;
    std::deque<Writing> writing;  // the first one is under way
    // Concerns opening only; Read and Send have limits of their own.
    Clock::time_point deadline;

    std::mutex mutex;  // guards what follows
    std::condition_variable changed;
    bool is_driven = false;
    bool is_open = false;
    std::string closed;  // why; "": it isn't
    std::deque<Message> received;
    // Declared last and so destroyed first: when the constructor throws, the callback is gone
    // before the members that Abort uses.
    std::optional<std::stop_callback<std::function<void()>>> on_stop;
};

WebSocket::WebSocket(const std::string& url, std::chrono::milliseconds time_limit, const std::stop_token& stop)
    : state_(std::make_unique<State>(url, time_limit)) {
    // If a stop was already requested, the callback runs right here, and Connect then throws
    // "stopped" with the host before it.
    state_->on_stop.emplace(stop, [state = state_.get()] { state->Abort("stopped"); });
    state_->Connect();
}

WebSocket::~WebSocket() {
    // Comes first, so a stop request can't call Abort while the rest is taken down; reset waits
    // for a callback running in another thread.
    state_->on_stop.reset();
    if (state_->closed.empty()) {
        bool has_said_goodbye = false;
        state_->OnStream([&](auto& stream) {
            stream.async_close(websocket::close_code::normal, [&](Failure) { has_said_goodbye = true; });
        });
        // A server that doesn't answer the close frame delays the destructor by 200 ms at most.
        const auto until = Clock::now() + 200ms;
        // Runs the context directly, because Drive could throw once the pending read reports the
        // end, and a destructor must not.
        while (!has_said_goodbye && Clock::now() < until) {
            state_->context.restart();
            state_->context.run_one_until(until);
        }
    }
    state_->Tcp().close();
    // Handlers that never ran refer to the streams.
    state_->context.restart();
    state_->context.poll();
}

// Gives nullopt when the time is up, and throws when the connection has ended and the queue is
// empty.
std::optional<WebSocket::Message> WebSocket::Read(std::chrono::milliseconds wait) {
    State& state = *state_;
    if (!state.Drive(Clock::now() + wait, [&] { return !state.received.empty(); })) return std::nullopt;
    // Drive has released the mutex, and a handler run by a thread in Send may be adding a message.
    const std::lock_guard lock(state.mutex);
    Message message = std::move(state.received.front());
    state.received.pop_front();
    return message;
}

// Returns once the message is written to the stream, which doesn't mean that the server has read
// it.
void WebSocket::Send(std::string data, bool is_binary) {
    State& state = *state_;
    const auto done = std::make_shared<bool>(false);
    asio::post(state.context, [&state, data = std::move(data), is_binary, done]() mutable {
        state.writing.push_back({std::move(data), is_binary, done});
        // A size of 1 means that nothing was under way; otherwise the handler of the current write
        // goes on to this message.
        if (state.writing.size() == 1) state.WriteNext();
    });
    if (state.Drive(Clock::now() + kSendLimit, [&] { return *done; })) return;
    // The write may be stuck halfway through a message, so the whole connection is given up, not
    // just this call.
    state.Abort("the server takes no more messages");
    state.Fail("the server takes no more messages");
}

// A Read waiting in another thread throws, unless a message is queued, and the destructor then
// skips the closing handshake.
void WebSocket::Close() { state_->Abort("the connection is closed"); }

}  // namespace http
