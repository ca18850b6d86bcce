/*
 * Tests the client against real servers on this machine, each a `Peer` that serves one connection
 * on its own thread. `Open` completes the server's handshake and hands the stream on, mostly to
 * `Echo`, while `Stall` keeps a connection open without a word. `FailureOf` turns an Error into
 * its text, and success into "", so that a test can compare reasons. The upper bounds on elapsed
 * time lie well below the waits they cut short, which proves that something other than the wait's
 * own limit ended it.
 */
#include "http/client/websocket.h"

#include <gtest/gtest.h>

#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl/context.hpp>
#include <boost/asio/ssl/stream.hpp>
#include <boost/beast/core/buffers_to_string.hpp>
#include <boost/beast/core/flat_buffer.hpp>
#include <boost/beast/websocket.hpp>
#include <boost/beast/websocket/ssl.hpp>

#include <cstdlib>
#include <functional>
#include <future>
#include <thread>

#include "base/error.h"
#include "http/test_certificate.h"

namespace http {
namespace {

namespace asio = boost::asio;
namespace beast = boost::beast;
namespace websocket = beast::websocket;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using tcp = asio::ip::tcp;
using Server = websocket::stream<tcp::socket>;

// Takes one connection and does with it what the test says.
class Peer {
public:
    explicit Peer(std::function<void(tcp::socket)> serve)
        : thread_([this, serve = std::move(serve)] {
              boost::system::error_code failure;
              tcp::socket socket = acceptor_.accept(failure);
              // A test may leave in the middle of anything.
              try {
                  if (!failure) serve(std::move(socket));
              } catch (const boost::system::system_error&) {
              }
          }) {}

    std::string Url(const std::string& scheme = "ws") const {
        // The query holds a secret so that a test can check that no error text repeats it.
        return scheme + "://127.0.0.1:" + std::to_string(acceptor_.local_endpoint().port()) + "/stream?ticket=secret-1";
    }

private:
    asio::io_context context_;
    // Port 0 lets the system pick a free one, which `Url` reads back. It listens once constructed,
    // so a client may connect before the thread gets to `accept`.
    tcp::acceptor acceptor_{context_, {asio::ip::address_v4::loopback(), 0}};
    // Last, so that the acceptor exists before the thread starts and outlives it. The destructor
    // joins, and would wait forever for a peer to which nobody connects.
    std::jthread thread_;
};

std::function<void(tcp::socket)> Open(std::function<void(Server&)> serve) {
    return [serve = std::move(serve)](tcp::socket socket) {
        Server stream(std::move(socket));
        stream.accept();
        serve(stream);
    };
}

// Sends back what comes until the client says goodbye, which throws.
template <class Stream>
void Echo(Stream& stream) {
    for (beast::flat_buffer buffer; true; buffer.clear()) {
        stream.read(buffer);
        stream.binary(stream.got_binary());
        stream.write(buffer.data());
    }
}

// Takes raw bytes and drops them, so a ping gets no answer. It ends by the exception that
// `read_some` throws when the client leaves, which `Peer` catches.
void Stall(tcp::socket& socket) {
    char rest[64];
    while (socket.read_some(asio::buffer(rest)) > 0) continue;
}

std::string FailureOf(const std::function<void()>& call) {
    try {
        call();
        return "";
    } catch (const base::Error& error) {
        return error.what();
    }
}

TEST(WebSocketTest, CarriesMessagesOfAnySizeBothWays) {
    const Peer peer(Open(Echo<Server>));
    WebSocket socket(peer.Url(), 5s, {});
    // The second message is 3 MiB of zero bytes, below the client's limit of 16 MiB. It shows that
    // neither size nor zeros cut a message short.
    for (const auto& [data, is_binary] : {std::pair{std::string("hello"), false}, {std::string(3 << 20, '\0'), true}}) {
        socket.Send(data, is_binary);
        const auto echo = socket.Read(5s);
        ASSERT_TRUE(echo);
        // `EXPECT_EQ` would print megabytes on a failure.
        EXPECT_TRUE(echo->data == data);
        EXPECT_EQ(echo->isBinary, is_binary);
    }
    // Nothing is left over, and silence on an open connection gives an empty result instead of an
    // Error.
    EXPECT_FALSE(socket.Read(10ms));
}

TEST(WebSocketTest, OthersSendWhileOneReads) {
    const Peer peer(Open(Echo<Server>));
    WebSocket socket(peer.Url(), 5s, {});
    // Declared after the socket, so the threads are joined before it is destroyed.
    std::vector<std::jthread> senders;
    for (int sender = 0; sender < 4; ++sender)
        senders.emplace_back([&] {
            for (int message = 0; message < 250; ++message) socket.Send("x");
        });
    // Four senders with 250 messages each make 1000 echoes. Whichever thread drives the context
    // also does the others' work.
    int seen = 0;
    while (seen < 1000 && socket.Read(5s)) ++seen;
    EXPECT_EQ(seen, 1000);
}

TEST(WebSocketTest, TellsHowAConnectionEnds) {
    const Peer polite(Open([](Server& stream) {
        stream.write(asio::buffer("last words", 10));
        stream.close({websocket::close_code::going_away, "come back later"});
    }));
    WebSocket left(polite.Url(), 5s, {});
    // The message came before the goodbye and must still be delivered; from then on reading and
    // sending both report the server's reason.
    EXPECT_EQ(left.Read(5s)->data, "last words");
    EXPECT_EQ(FailureOf([&] { left.Read(5s); }), "127.0.0.1: come back later");
    EXPECT_EQ(FailureOf([&] { left.Send("too late"); }), "127.0.0.1: come back later");

    const Peer silent(Open([](Server& stream) { Stall(stream.next_layer()); }));
    WebSocket mute(silent.Url(), 5s, {}, 200ms);
    const auto begin = Clock::now();
    EXPECT_NE(FailureOf([&] { mute.Read(5s); }), "");
    // The permitted silence of 200 ms must end this, not the 5 s of `Read`.
    EXPECT_LT(Clock::now() - begin, 2s);

    // Pongs are signs of life.
    const Peer idle(Open(Echo<Server>));
    WebSocket kept(idle.Url(), 5s, {}, 200ms);
    // The wait is five times the permitted silence. The server's pending read answers the pings,
    // so the connection stays open.
    EXPECT_FALSE(kept.Read(1s));
}

TEST(WebSocketTest, SaysWhyThereIsNoConnection) {
    // Answers the upgrade with plain HTTP, which Beast reports as declined.
    const Peer busy([](tcp::socket socket) {
        socket.write_some(asio::buffer(std::string("HTTP/1.1 503 Busy\r\nContent-Length: 0\r\n\r\n")));
        Stall(socket);
    });
    const Peer silent([](tcp::socket socket) { Stall(socket); });
    const struct {
        std::string url;
        std::string_view failure;
    } cases[] = {{"http://127.0.0.1/x?ticket=secret-1", "must begin with ws://"},
                 {"ws://127.0.0.1:1/x?ticket=secret-1", "refused"},
                 {busy.Url(), "declined"},
                 {silent.Url(), "time limit"}};
    for (const auto& [url, wanted] : cases) {
        // With 300 ms left, Beast's own limit is rounded up to 1 s, so the silent peer yields the
        // text about the time limit.
        const std::string failure = FailureOf([&, &url = url] { WebSocket(url, 300ms, {}); });
        EXPECT_NE(failure.find(wanted), failure.npos) << url << ": " << failure;
        EXPECT_EQ(failure.find("secret"), failure.npos) << failure;
    }
}

TEST(WebSocketTest, AStopEndsEveryWait) {
    std::stop_source stop;
    const Peer silent([](tcp::socket socket) { Stall(socket); });
    const Peer peer(Open(Echo<Server>));
    WebSocket open(peer.Url(), 5s, stop.get_token());
    const auto begin = Clock::now();
    auto reading = std::async(std::launch::async, [&] { return FailureOf([&] { open.Read(10s); }); });
    auto connecting = std::async(std::launch::async,
                                 [&] { return FailureOf([&] { WebSocket(silent.Url(), 10s, stop.get_token()); }); });
    // Gives both calls time to begin waiting. One that comes later fails with the same text, since
    // the token stays stopped.
    std::this_thread::sleep_for(50ms);
    stop.request_stop();
    EXPECT_EQ(reading.get(), "127.0.0.1: stopped");
    EXPECT_EQ(connecting.get(), "127.0.0.1: stopped");
    // Here the stop precedes the constructor, which must not connect at all.
    EXPECT_EQ(FailureOf([&] { WebSocket(peer.Url(), 10s, stop.get_token()); }), "127.0.0.1: stopped");
    EXPECT_LT(Clock::now() - begin, 2s);
}

TEST(WebSocketTest, ChecksTheCertificate) {
    // Each is the path of a file that holds both certificate and key, as the server below loads
    // both from it.
    const std::string known = MakeCertificate();
    const std::string unknown = MakeCertificate();
    const auto secured = [](const std::string& certificate) {
        return [certificate](tcp::socket socket) {
            asio::ssl::context keys(asio::ssl::context::tls_server);
            keys.use_certificate_chain_file(certificate);
            keys.use_private_key_file(certificate, asio::ssl::context::pem);
            websocket::stream<asio::ssl::stream<tcp::socket>> stream(std::move(socket), keys);
            stream.next_layer().handshake(asio::ssl::stream_base::server);
            stream.accept();
            Echo(stream);
        };
    };
    // The client reads this variable once per process, at its first wss connection. No test above
    // opens one; a test that did would make this one fail.
    setenv("SSL_CERT_FILE", known.c_str(), 1);
    const Peer trusted(secured(known));
    const Peer stranger(secured(unknown));
    {
        // Passes the check of the host name too, so the certificate must be valid for 127.0.0.1.
        WebSocket socket(trusted.Url("wss"), 5s, {});
        socket.Send("hello");
        EXPECT_EQ(socket.Read(5s)->data, "hello");
    }
    EXPECT_NE(FailureOf([&] { WebSocket(stranger.Url("wss"), 5s, {}); }).find("certificate verify failed"),
              std::string::npos);
    unsetenv("SSL_CERT_FILE");
    std::filesystem::remove(known);
    std::filesystem::remove(unknown);
}

}  // namespace
}  // namespace http
