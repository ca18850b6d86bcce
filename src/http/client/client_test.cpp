/*
 * Runs the HTTP client against real servers on the loopback interface and checks what it returns,
 * throws and puts on the wire. Peer writes raw bytes from a thread of its own, so a test can send
 * cut-off, endless or silent answers, and FailureOf turns the outcome of one request into text to
 * search. FriendlyTest starts a whole Server, whose echo shows what arrived and whose set of
 * caller ports shows how many connections were used. A client has to let go of its connection
 * before its Peer is destroyed, because that destructor joins a thread which may be waiting for
 * the client to hang up.
 */
#include "http/client/client.h"

#include <gtest/gtest.h>
#include <netinet/in.h>
#include <sys/socket.h>
#include <unistd.h>
#include <zlib.h>

#include <atomic>
#include <cstdlib>
#include <functional>
#include <set>
#include <thread>
#include <vector>

#include "base/error.h"
#include "base/reason.h"
#include "base/workers.h"
#include "http/server.h"
#include "http/test_certificate.h"

namespace http {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// A misbehaving server: it reads one request from each connection and then does what the test says.
class Peer {
public:
    // The socket listens before the constructor returns, so a test can connect at once:
    // connections queue in the backlog until the thread accepts them.
    explicit Peer(std::function<void(const Peer&, int socket)> answer) : answer_(std::move(answer)) {
        listener_ = ::socket(AF_INET, SOCK_STREAM, 0);
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        ::bind(listener_, reinterpret_cast<sockaddr*>(&address), sizeof address);
        ::listen(listener_, 16);
        // The port was left at 0, which lets the system choose a free one; it has to be asked for
        // here before Url can name it.
        socklen_t size = sizeof address;
        ::getsockname(listener_, reinterpret_cast<sockaddr*>(&address), &size);
        port_ = ntohs(address.sin_port);
        thread_ = std::thread([this] {
            // Connections are served strictly one after another, and each is closed as soon as the
            // answer returns. A client that opens a second one waits until the first is done.
            for (int socket; (socket = ::accept(listener_, nullptr, nullptr)) >= 0; ::close(socket)) {
                char request[4096];
                // A single recv is enough to know that a request has come; what it holds isn't
                // looked at. With https these bytes are the start of the TLS handshake, which gets
                // a plain answer or none.
                if (::recv(socket, request, sizeof request, 0) > 0) answer_(*this, socket);
            }
        });
    }
    ~Peer() {
        // Set before the shutdown, so that an answer still sending in a loop stops at its next
        // Send. The shutdown then wakes the blocked accept, and the listener is closed after the
        // join, when the thread no longer uses it.
        done_ = true;
        ::shutdown(listener_, SHUT_RDWR);
        thread_.join();
        ::close(listener_);
    }

    // The query holds a secret on purpose: tests search error texts for it.
    std::string Url(const std::string& scheme = "http") const {
        return scheme + "://127.0.0.1:" + std::to_string(port_) + "/page?key=secret-1";
    }
    // False once the client has gone or the Peer is being destroyed, which is what ends the
    // endless loops in the tests. MSG_NOSIGNAL turns a write to a closed connection into an error;
    // otherwise SIGPIPE would end the whole test program.
    bool Send(int socket, std::string_view bytes) const {
        return !done_ && ::send(socket, bytes.data(), bytes.size(), MSG_NOSIGNAL) > 0;
    }
    // Until the client has gone.
    void Stall(int socket) const {
        // What the client still sends is dropped. A recv that is already blocked doesn't notice
        // done_; it returns when the client closes its end.
        char rest[64];
        while (!done_ && ::recv(socket, rest, sizeof rest, 0) > 0) {
        }
    }

private:
    const std::function<void(const Peer&, int socket)> answer_;
    // Written by the thread that destroys the Peer and read by the one that answers.
    std::atomic<bool> done_ = false;
    int listener_;
    int port_;
    std::thread thread_;
};

// Each call has a client of its own, so no pooled connection carries over from an earlier request.
// A success becomes "status 200", which a search for an error text then doesn't match. Exceptions
// other than base::Error pass through to the test.
std::string FailureOf(const Outgoing& request) {
    Client client;
    try {
        return "status " + std::to_string(client.Send(request).status);
    } catch (const base::Error& error) {
        return error.what();
    }
}

// Packs that many zero bytes in zlib's format, which is what "deflate" means as a
// Content-Encoding. compress takes the room in `size` and leaves the length used there, hence the
// second resize.
std::string Zeros(std::size_t count) {
    const std::string zeros(count, '\0');
    std::string packed(compressBound(count), '\0');
    uLongf size = packed.size();
    compress(reinterpret_cast<Bytef*>(packed.data()), &size, reinterpret_cast<const Bytef*>(zeros.data()), count);
    packed.resize(size);
    return packed;
}

// The peer holds back "two" until the callback has seen "one". A client that collected the whole
// body first would wait in vain until its time limit.
TEST(ClientTest, HandsOnEachPieceWhenItComes) {
    std::atomic<int> seen = 0;
    const Peer peer([&](const Peer& self, int socket) {
        self.Send(socket, "HTTP/1.1 200 OK\r\nContent-Length: 6\r\n\r\none");
        while (seen == 0) std::this_thread::sleep_for(1ms);
        self.Send(socket, "two");
    });
    std::string body;
    const auto take = [&](std::string_view piece) {
        body += piece;
        ++seen;
    };
    EXPECT_EQ(Client().Send({.url = peer.Url(), .onBody = take}).body, "");
    EXPECT_EQ(body, "onetwo");

    // Throws something that is no base::Error, to show that the caller's own exception arrives
    // with its type unchanged.
    const auto refuse = [&](std::string_view) -> void {
        seen = 1;
        throw std::out_of_range("mine");
    };
    EXPECT_THROW(Client().Send({.url = peer.Url(), .onBody = refuse}), std::out_of_range);
    const Peer refusing(
        [](const Peer& self, int socket) { self.Send(socket, "HTTP/1.1 429 Slow\r\nContent-Length: 4\r\n\r\nwait"); });
    // A 429 is no success, so its body goes to the Response and the throwing callback isn't
    // called.
    EXPECT_EQ(Client().Send({.url = refusing.Url(), .onBody = refuse}).body, "wait");
}

TEST(ClientTest, TheCallerSaysWhenAnOpenStreamIsComplete) {
    // Without a Content-Length the body lasts until the connection closes, and Stall keeps that
    // open. The pause lets "one" and "two" arrive as separate pieces.
    const Peer open([](const Peer& self, int socket) {
        self.Send(socket, "HTTP/1.1 200 OK\r\nMcp-Session-Id: 7\r\n\r\none");
        std::this_thread::sleep_for(20ms);
        self.Send(socket, "two");
        self.Stall(socket);
    });
    // With "" the head alone completes the answer, and the body stays empty although "one" was
    // sent along with the head. With "onetwo" the callback declines at "one" and agrees after the
    // second piece.
    for (const std::string whole : {"", "onetwo"}) {
        const Response response =
            Client().Send({.url = open.Url(), .isComplete = [&](const Response& so_far) {
                               return so_far.headers.Get("Mcp-Session-Id") == "7" && so_far.body == whole;
                           }});
        EXPECT_EQ(response.status, 200);
        EXPECT_EQ(response.body, whole);
    }
}

TEST(ClientTest, SilenceHasALimitOfItsOwn) {
    const Peer mute([](const Peer& self, int socket) { self.Stall(socket); });
    EXPECT_NE(FailureOf({.url = mute.Url(), .firstByteLimit = 100ms}).find("was silent for 0.1 s"), std::string::npos);
    // Six pieces 100 ms apart take 600 ms, and the silence after them lasts the full 400 ms, so
    // the failure comes after about 1 s. Were the idle limit not restarted by each piece, it would
    // come at 400 ms, which the check for more than 900 ms rules out.
    const Peer slow([](const Peer& self, int socket) {
        self.Send(socket, "HTTP/1.1 200 OK\r\n\r\n");
        for (int piece = 0; piece < 6; ++piece) {
            std::this_thread::sleep_for(100ms);
            self.Send(socket, "more");
        }
        self.Stall(socket);
    });
    const auto began = Clock::now();
    EXPECT_NE(FailureOf({.url = slow.Url(), .firstByteLimit = 10s, .idleLimit = 400ms}).find("was silent for 0.4 s"),
              std::string::npos);
    EXPECT_GT(Clock::now() - began, 900ms);

    // A head or a sign of life at once is no word yet.
    const Peer busy([](const Peer& self, int socket) {
        self.Send(socket, "HTTP/1.1 200 OK\r\nContent-Length: 6\r\n\r\n.");
        std::this_thread::sleep_for(600ms);
        self.Send(socket, "words");
    });
    std::string body;
    const auto add = [&](std::string_view piece) { body += piece; };
    // One byte isn't enough to count as begun, so the pause of 600 ms falls under the first limit
    // of 10 s and not under the idle limit of 200 ms, which would end the request.
    const auto has_begun = [&] { return body.size() > 1; };
    const Outgoing patient{
        .url = busy.Url(), .firstByteLimit = 10s, .idleLimit = 200ms, .hasBegun = has_begun, .onBody = add};
    EXPECT_EQ(FailureOf(patient), "status 200");

    // A caller who takes his time is no silent peer.
    const Peer quick([](const Peer& self, int socket) {
        self.Send(socket, "HTTP/1.1 200 OK\r\nContent-Length: 6\r\n\r\none");
        std::this_thread::sleep_for(50ms);
        self.Send(socket, "two");
    });
    // Each call takes 600 ms, longer than the idle limit of 400 ms, while "two" has been waiting
    // in the socket since 50 ms. Time spent in the callback must not count as silence.
    const auto ponder = [](std::string_view) { std::this_thread::sleep_for(600ms); };
    EXPECT_EQ(FailureOf({.url = quick.Url(), .idleLimit = 400ms, .onBody = ponder}), "status 200");
}

TEST(ClientTest, HostilePeersMeetLimits) {
    const std::string ok = "HTTP/1.1 200 OK\r\n";
    // 50 MiB of zeros shrink to about 50 kB, so a limit on the bytes received would let them pass;
    // it has to apply to the unpacked size. The assertion makes sure that the packed form really
    // is far below the limit of 1'000'000.
    const std::string bomb = ok + "Content-Encoding: deflate\r\n\r\n" + Zeros(50 << 20);
    ASSERT_LT(bomb.size(), 60'000u);
    // Each row has the scheme to call, what the peer does after the first bytes from the client,
    // and a part of the error text expected.
    const struct {
        const char* scheme;
        std::function<void(const Peer&, int)> answer;
        std::string_view failure;
    } cases[] = {
        {"http",
         [&](const Peer& peer, int socket) {
             // No length is announced and the body has no end; the loop stops when Send fails
             // because the client has hung up.
             for (peer.Send(socket, ok + "\r\n"); peer.Send(socket, std::string(10'000, 'x'));) continue;
         },
         "the answer is larger than 1000000 bytes"},
        {"http", [&](const Peer& peer, int socket) { peer.Send(socket, bomb); },
         "the answer is larger than 1000000 bytes"},
        {"http",
         [&](const Peer& peer, int socket) {
             // The head never ends, so this has to be stopped by a limit on headers, before there
             // is any body to measure.
             for (peer.Send(socket, ok); peer.Send(socket, "X-More: " + std::string(1000, 'x') + "\r\n");) continue;
         },
         "oo large"},
        {"http",
         [](const Peer& peer, int socket) {
             // The address leads back to the peer itself. "Connection: close" is needed because
             // the peer reads one request per connection. The first request and ten followed
             // redirects are answered, and the eleventh redirect is the failure.
             peer.Send(socket, "HTTP/1.1 302 Found\r\nContent-Length: 0\r\nConnection: close\r\nLocation: " +
                                   peer.Url() + "\r\n\r\n");
         },
         "stopped after 10 redirects"},
        {"http",
         [](const Peer& peer, int socket) {
             // The rule on schemes holds for redirects as well as for the address that the caller
             // gave.
             peer.Send(socket, "HTTP/1.1 302 Found\r\nContent-Length: 0\r\nLocation: file:///etc/passwd\r\n\r\n");
         },
         "the address must begin with http:// or https://"},
        {"http", [](const Peer& peer, int socket) { peer.Stall(socket); }, "within the time limit (0.4 s)"},
        {"http",
         [&](const Peer& peer, int socket) {
             // A byte every 50 ms means the peer is never silent for long, but the time limit
             // covers the whole request and isn't extended by progress.
             for (peer.Send(socket, ok + "\r\n"); peer.Send(socket, "x");) std::this_thread::sleep_for(50ms);
         },
         "within the time limit (0.4 s)"},
        {"http", [&](const Peer& peer, int socket) { peer.Send(socket, ok + "Content-Length: 100\r\n\r\nhalf"); },
         "transfer closed with 96 bytes remaining"},
        {"http",
         [&](const Peer& peer, int socket) {
             // The two names differ in case only and have to be counted as the same header.
             peer.Send(socket, ok + "Content-Encoding: br\r\ncontent-encoding: br\r\n\r\n");
         },
         "the answer is packed more than once"},
        {"https", [](const Peer& peer, int socket) { peer.Stall(socket); }, "no connection within 0.4 s"},
        {"http", [](const Peer&, int) {}, "Empty reply from server"},
        {"https", [&](const Peer& peer, int socket) { peer.Send(socket, ok + "\r\n"); }, "SSL"},
    };
    for (const auto& [scheme, answer, failure] : cases) {
        const Peer peer(answer);
        // The short limit is for rows that expect it in their text; the others get 30 s, so that a
        // slow machine doesn't run into the time limit first. For https with a stalled handshake,
        // 0.4 s also cuts short the default connection limit of 5 s.
        const auto limit = failure.find("0.4 s") == failure.npos ? 30s : 400ms;
        const std::string message = FailureOf({.url = peer.Url(scheme), .timeLimit = limit, .sizeLimit = 1'000'000});
        EXPECT_NE(message.find(failure), message.npos) << message;
        // Holds for each row, including the redirects, whose Location carries the query too.
        EXPECT_EQ(message.find("secret-1"), message.npos) << message;
    }
}

TEST(ClientTest, WaitsForAConnectionAsLongAsItsCallerSays) {
    // The TCP connection succeeds, but the TLS handshake gets no reply. The failure shows that the
    // handshake counts towards the connection limit.
    const Peer peer([](const Peer& self, int socket) { self.Stall(socket); });
    const std::string message = FailureOf({.url = peer.Url("https"), .connectLimit = 200ms});
    EXPECT_NE(message.find("no connection within 0.2 s"), message.npos) << message;
}

TEST(ClientTest, APostIsSentOnceWhenItsConnectionBreaks) {
    std::atomic<int> received = 0;
    // The first POST is answered and the connection stays open. The second one is read from that
    // same connection and counted, then the connection closes without an answer. Counting comes
    // before the close, so the number is final when the client fails.
    const Peer peer([&](const Peer& self, int socket) {
        self.Send(socket, "HTTP/1.1 200 OK\r\nContent-Length: 0\r\n\r\n");
        char request[4096];
        if (::recv(socket, request, sizeof request, 0) > 0) ++received;
    });
    Client client;
    const Outgoing post{.method = "POST", .url = peer.Url(), .body = "b"};
    client.Send(post);
    try {
        // Were the POST repeated over a new connection, the peer would answer it with 200 and this
        // call would return, which FAIL reports.
        client.Send(post);
        FAIL() << "nobody has answered";
    } catch (const base::Error& error) {
        EXPECT_EQ(base::ReasonOf(error).code, "no_answer") << error.what();
    }
    EXPECT_EQ(received, 1);
}

TEST(ClientTest, TellsWhetherASuccessfulAnswerHadBegun) {
    // What counts is whether a status of success has arrived: nothing at all and half of a 500 are
    // plain errors, while a 200 cut off within its head or after 4 of 9 bytes is a HalfAnswer. The
    // reason is "no_answer" in all four.
    for (const auto& [answer, has_begun] : {std::pair("", false), std::pair("HTTP/1.1 200 OK\r\nContent-Le", true),
                                            std::pair("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nhalf", true),
                                            std::pair("HTTP/1.1 500 No\r\nContent-Length: 9\r\n\r\nhalf", false)}) {
        const Peer peer([&](const Peer& self, int socket) { self.Send(socket, answer); });
        try {
            Client().Send({.method = "POST", .url = peer.Url(), .body = "b"});
            ADD_FAILURE() << "this is no answer: " << answer;
        } catch (const base::Error& error) {
            EXPECT_EQ(dynamic_cast<const HalfAnswer*>(&error) != nullptr, has_begun) << answer << error.what();
            EXPECT_EQ(base::ReasonOf(error).code, "no_answer") << answer << error.what();
        }
    }
}

TEST(ClientTest, StopEndsTheWaitAtOnce) {
    const Peer peer([](const Peer& self, int socket) { self.Stall(socket); });
    std::stop_source stop;
    // Declared after the stop source, so it's joined before the source that it uses is destroyed.
    const std::jthread later([&] {
        std::this_thread::sleep_for(50ms);
        stop.request_stop();
    });
    const auto start = Clock::now();
    const std::string message = FailureOf({.url = peer.Url(), .stop = stop.get_token()});
    EXPECT_NE(message.find("canceled"), message.npos) << message;
    EXPECT_LT(Clock::now() - start, 10s);  // its time limit is 30 s
    // The token has been stopped already, so this request must be refused or ended without waiting
    // for the silent peer.
    EXPECT_NE(FailureOf({.url = peer.Url(), .stop = stop.get_token()}).find("canceled"), std::string::npos);
}

TEST(ClientTest, RefusesWhatWouldForgeARequest) {
    // No server is expected on port 1. The last row has a proper request and gets as far as
    // connecting, so the other texts show a refusal before that. Its message also names the server
    // without the path.
    const std::string url = "http://127.0.0.1:1/";
    const struct {
        Outgoing request;
        std::string_view failure;
    } cases[] = {
        {{.url = ""}, "must begin with http"},
        {{.url = "ftp://127.0.0.1/"}, "must begin with http"},
        {{.url = "example"}, "must begin with http"},
        {{.url = "http://127.0.0.1:1/a\r\nX: y"}, "the address can't be read"},
        {{.url = url + std::string(1, '\0')}, "the address can't be read"},
        {{.method = "GET / HTTP/1.1\r\nX: y\r\n", .url = url}, "the method is no word"},
        {{.url = url}, "GET http://127.0.0.1:1: Failed to connect"},
    };
    for (const auto& [request, failure] : cases) {
        const std::string message = FailureOf(request);
        EXPECT_NE(message.find(failure), message.npos) << message;
    }
    // A line break in a name or a value would start another header, even a lone \n. The zero byte
    // and the empty name are refused too. A failed connection wouldn't mention "header", so the
    // check shows that nothing was sent.
    for (const auto& [name, value] : std::vector<std::pair<std::string, std::string>>{
             {"X", "a\r\nY: b"}, {"X", "a\nY: b"}, {"X: a\r\nY", "b"}, {"X", std::string("a\0b", 3)}, {"", "a"}}) {
        Outgoing request{.url = url};
        request.headers.Add(name, value);
        const std::string message = FailureOf(request);
        EXPECT_NE(message.find("header"), message.npos) << message;
    }
}

// What a host may reach is judged by this name, too.
TEST(ClientTest, HostsInAnyScriptHaveTheNameThatNameServersKnow) {
    // Hosts are decoded from percent signs, composed, put in lower case and written in the ASCII
    // form of IDNA. So U with a separate U+0308 equals ü, the ideographic full stop separates
    // labels, and full-width １２７．１ becomes 127.1 and then 127.0.0.1. The sign ℀ would turn into
    // "a/c", whose slash can't be in a host. The last literal is split since "c" after \xFC would
    // be read as another hex digit; that lone byte is no valid UTF-8.
    const std::pair<const char*, const char*> cases[] = {
        {"http://bücher.example/größe", "http xn--bcher-kva.example 80 /gr%c3%b6%c3%9fe"},
        {"https://me:pw@BU\u0308CHER.example:81", "https xn--bcher-kva.example 81 /"},
        {"http://b%C3%BCcher.example/", "http xn--bcher-kva.example 80 /"},
        {"http://例え。テスト/", "http xn--r8jz45g.xn--zckzah 80 /"},
        {"http://ｌoｃalhost/", "http localhost 80 /"},
        {"http://１２７．１/", "http 127.0.0.1 80 /"},
        {"http://a℀b.example/", "the address can't be read: its host has letters that no host can have"},
        {"http://b\xFC"
         "cher.example/",
         "the address can't be read: its host has letters that no host can have"},
    };
    for (const auto& [address, expected] : cases) {
        // Takes either the parts or the error text, so that one table covers both outcomes.
        std::string found;
        try {
            const Destination to = DestinationOf(address);
            found = fmt::format("{} {} {} {}", to.scheme, to.host, to.port, to.path);
        } catch (const base::Error& error) {
            found = error.what();
        }
        EXPECT_EQ(found, expected) << address;
    }
}

// A well-behaved server that echoes what it received.
class FriendlyTest : public testing::Test {
protected:
    // Certificate and key come from the same file. The handler runs on the workers and captures
    // `this`, so the fixture must outlive the server.
    void Start(const std::string& certificate = {}) {
        Settings settings;
        settings.certificateFile = settings.keyFile = certificate;
        server_ = std::make_unique<Server>(settings, workers_, [this](Request request, Answer answer) {
            // A reused connection keeps its client port, so the size of this set is the number of
            // connections opened.
            peers_.insert(request.peerPort);
            Response response;
            if (request.path == "/moved" || request.path == "/elsewhere") {
                response.status = request.query.Get("status") == "307" ? 307 : 303;
                const std::string host = request.path == "/moved" ? "127.0.0.1" : "127.0.0.2";
                response.headers.Add("Location", "http://" + host + ":" + std::to_string(port_) + "/end");
            }
            response.headers.Add("Content-Type", "text/plain");
            response.body = request.method + " " + request.rawPath + " " + request.body + "|";
            // A header that came with an empty value shows as "X-Mine=|", one that didn't come
            // leaves nothing. So the echo also reveals a Content-Type or Expect that the client
            // added by itself.
            for (const char* name : {"Content-Type", "Authorization", "X-Mine", "Expect"})
                for (const auto value : request.headers.All(name))
                    response.body += std::string(name) + "=" + std::string(value) + "|";
            if (request.path == "/long") response.body.append(100'000, 'x');
            answer.Send(std::move(response));
        });
        // The port is known before the server starts, since the handler needs it for Location.
        port_ = server_->Listen(0, 0, 0);
        server_->Start();
    }
    std::string Url(const std::string& path, const std::string& scheme = "http") const {
        return scheme + "://127.0.0.1:" + std::to_string(port_) + path;
    }

    // Members are destroyed in reverse order: the client first, then the server, and the workers
    // that it uses after it.
    base::Workers workers_{"test", 4};
    std::set<int> peers_;  // the callers' ports; requests come one after another
    std::unique_ptr<Server> server_;
    std::uint16_t port_ = 0;
    Client client_;
};

TEST_F(FriendlyTest, SendsWhatItWasGivenOverOneConnection) {
    Start();
    Outgoing post{.method = "POST", .url = Url("/a b"), .body = std::string(2'000'000, 'b')};
    post.headers.Add("X-Mine", "");
    // This false length must not reach the server, which would then take 7 of the 2'000'000 bytes
    // as the body. The echo returns all of them, with the space in the path encoded.
    post.headers.Add("Content-Length", "7");
    EXPECT_EQ(client_.Send(post).body, "POST /a%20b " + post.body + "|X-Mine=|");
    EXPECT_EQ(client_.Send({.url = Url("/")}).body, "GET / |");
    // A body doesn't turn a GET into a POST.
    EXPECT_EQ(client_.Send({.url = Url("/"), .body = "{}"}).body, "GET / {}|");
    EXPECT_EQ(client_.Send({.method = "DELETE", .url = Url("/")}).body, "DELETE / |");
    const Response head = client_.Send({.method = "HEAD", .url = Url("/"), .body = "{}"});
    // The server counts "HEAD / |", which is 8 bytes; had the body "{}" arrived, it would be 10.
    // The answer's own body is empty, so the joined text is just "8".
    EXPECT_EQ(head.body + std::string(head.headers.Get("Content-Length")), "8");
    const Response packed = client_.Send({.url = Url("/long")});
    // 100'000 letters and the 11 characters of "GET /long |". The caller gets the body unpacked,
    // so no Content-Encoding may be left to say otherwise.
    EXPECT_EQ(packed.body.size(), 100'011u);
    EXPECT_EQ(packed.headers.Get("Content-Encoding"), "");
    EXPECT_EQ(peers_.size(), 1u);
}

// The server may just be closing it, and a POST can't be sent again.
TEST_F(FriendlyTest, APostTakesNoConnectionThatWasIdleForLong) {
    Start();
    client_.Send({.method = "POST", .url = Url("/")});
    // Has to be longer than the client lets a connection rest before a POST avoids it. Two caller
    // ports then prove that a new one was opened.
    std::this_thread::sleep_for(4100ms);
    client_.Send({.method = "POST", .url = Url("/")});
    EXPECT_EQ(peers_.size(), 2u);
}

TEST_F(FriendlyTest, RedirectsKeepSecretsFromOtherServers) {
    Start();
    Outgoing post{.method = "POST", .url = Url("/moved"), .body = "b"};
    post.headers.Add("Authorization", "secret");
    post.headers.Add("Content-Type", "text/x");
    // The 303 turns the POST into a GET and drops the body with its Content-Type; Authorization
    // stays because the host is the same.
    EXPECT_EQ(client_.Send(post).body, "GET /end |Authorization=secret|");
    post.url = Url("/moved?status=307");
    // A 307 keeps method, body and Content-Type.
    EXPECT_EQ(client_.Send(post).body, "POST /end b|Content-Type=text/x|Authorization=secret|");
    post.url = Url("/elsewhere?status=307");
    // On another host just Authorization is left out; the rest of the request is repeated as it
    // was.
    EXPECT_EQ(client_.Send(post).body, "POST /end b|Content-Type=text/x|");
}

TEST_F(FriendlyTest, TrustsOnlyKnownCertificates) {
    const std::string certificate = MakeCertificate();
    Start(certificate);
    EXPECT_NE(FailureOf({.url = Url("/", "https")}).find("self-signed"), std::string::npos);
    // client_ exists already at this point, so the variable has to take effect on a later Send and
    // not just when a client is made.
    setenv("SSL_CERT_FILE", certificate.c_str(), 1);
    EXPECT_EQ(client_.Send({.url = Url("/", "https")}).body, "GET / |");
    // The environment belongs to the whole process; left set, it would change which certificates
    // later tests accept.
    unsetenv("SSL_CERT_FILE");
    std::filesystem::remove(certificate);
}

}  // namespace
}  // namespace http
