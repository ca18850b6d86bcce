/*
 * Tests the server from outside, through real sockets on this machine. The fixture starts a server
 * on a free port with small limits and a handler that echoes what it understood, or leaves an
 * Answer or Stream in the fixture for the test to use later. Tests change settings_ first and call
 * Start after, since the server gets its own copy. The handler runs on worker threads, so the kept
 * objects are guarded by a mutex and tests poll for them. Many tests end with a fresh request, to
 * show that the server still works.
 */
#include "http/server.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <zlib.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <deque>
#include <filesystem>
#include <fstream>
#include <mutex>
#include <random>
#include <thread>
#include <vector>

#include "base/error.h"
#include "base/test_torture.h"
#include "base/workers.h"
#include "http/test_certificate.h"
#include "http/test_client.h"

namespace http {
namespace {

using namespace std::chrono_literals;

// Asks every millisecond and returns at the first yes, so a passing test waits no longer than it
// must. The condition may have side effects, as in TakeStream, because it isn't asked again after
// a yes.
template <class Condition>
bool Soon(Condition condition, std::chrono::milliseconds limit = 5s) {
    const auto end = std::chrono::steady_clock::now() + limit;
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end) return false;
        std::this_thread::sleep_for(1ms);
    }
    return true;
}

// For /proc/self/task this is the number of threads, for /proc/self/fd that of open files. The
// latter includes the one that reads the folder, but equally in each count, so comparisons hold.
std::size_t CountEntries(const char* folder) {
    return static_cast<std::size_t>(std::distance(std::filesystem::directory_iterator(folder), {}));
}

Response Text(std::string body) {
    Response response;
    response.headers.Add("Content-Type", "text/plain");
    response.body = std::move(body);
    return response;
}

// Inflates in a single call, so the result must fit into 1 MiB. Data that is cut off or damaged
// doesn't reach Z_STREAM_END and gives "broken".
std::string Unpack(const std::string& packed) {
    std::string plain(1 << 20, '\0');
    z_stream stream{};
    inflateInit2(&stream, MAX_WBITS + 32);  // recognises gzip and deflate
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(packed.data()));
    stream.avail_in = static_cast<uInt>(packed.size());
    stream.next_out = reinterpret_cast<Bytef*>(plain.data());
    stream.avail_out = static_cast<uInt>(plain.size());
    const int result = inflate(&stream, Z_FINISH);
    plain.resize(stream.total_out);
    inflateEnd(&stream);
    return result == Z_STREAM_END ? plain : "broken";
}

// A server that shows what it understood. "/keep" leaves the Answer to the test, "/stream" a stream.
class ServerTest : public testing::Test {
protected:
    // Low limits make requests of a few kilobytes too large, and half a second of silence too
    // long.
    ServerTest() {
        settings_.headerLimit = 4 << 10;
        settings_.bodyLimit = 64 << 10;
        settings_.readLimit = 500ms;
        settings_.lost = [] {
            Response response = Text("lost");
            response.status = 500;
            return response;
        };
    }

    // A second call replaces the server of the first. Port 0 lets the system choose, so tests that
    // run side by side don't collide.
    void Start(Handler handler = {}) {
        if (!handler)
            handler = [this](Request request, Answer answer) { Handle(std::move(request), std::move(answer)); };
        server_.emplace(settings_, workers_, std::move(handler));
        port_ = server_->Listen(0, 0, 0);
        server_->Start();
    }

    void Handle(Request request, Answer answer) {
        if (request.path == "/keep") {
            std::lock_guard lock(mutex_);
            kept_.push_back(std::move(answer));
            return;
        }
        if (request.path == "/stream") {
            // The lock is taken only after Begin, so it guards just the handover to TakeStream.
            auto stream = answer.Begin(Text(""));
            std::lock_guard lock(mutex_);
            stream_ = std::move(stream);
            return;
        }
        // The Answer is destroyed unanswered here, which makes the server send settings_.lost.
        if (request.path == "/drop") return;
        if (request.path == "/throw") throw base::Error(base::codes::kInternal, "a handler that fails");
        const std::string query(request.query.Get("q"));
        // Empty parts leave their spaces: "GET /still" without query and body gives three spaces
        // before the address.
        answer.Send(Text(request.method + " " + request.path + " " + query + " " + request.body + " " + request.peer));
    }

    std::size_t Kept() {
        std::lock_guard lock(mutex_);
        return kept_.size();
    }
    // Takes the oldest. The deque must not be empty, so wait for Kept first.
    Answer TakeKept() {
        std::lock_guard lock(mutex_);
        Answer answer = std::move(kept_.front());
        kept_.pop_front();
        return answer;
    }

    // Waits until the handler has stored the stream; null after five seconds.
    std::unique_ptr<Stream> TakeStream() {
        std::unique_ptr<Stream> stream;
        Soon([&] {
            std::lock_guard lock(mutex_);
            stream = std::move(stream_);
            return stream != nullptr;
        });
        return stream;
    }

    static std::string Get(std::string_view target) { return fmt("GET ", target, " HTTP/1.1\r\nHost: here\r\n\r\n"); }
    static std::string fmt(auto... parts) {
        std::string text;
        ((text += parts), ...);
        return text;
    }
    // Needs an answer with a complete head; the 4 skips the blank line that ends it.
    static std::string BodyOf(const std::string& answer) { return answer.substr(answer.find("\r\n\r\n") + 4); }

    void ExpectServes() {
        TestClient client(port_);
        client.Send(Get("/still"));
        EXPECT_EQ(BodyOf(client.ReadAnswer()), "GET /still   127.0.0.1");
    }

    Settings settings_;
    std::mutex mutex_;
    std::deque<Answer> kept_;
    std::unique_ptr<Stream> stream_;
    base::Workers workers_{"test", 16};
    // Declared after the workers and the kept answers, so it is destroyed before them: the handler
    // uses both until the server has ended.
    std::optional<Server> server_;
    std::uint16_t port_ = 0;
};

TEST_F(ServerTest, UnderstandsRequests) {
    Start();
    // An encoded plus comes out as a plus, an empty line before the request is skipped, and dots
    // and double slashes in a path stay as they are. Unknown methods pass, HTTP/1.0 needs no host,
    // and the chunk extension and the trailer field leave no trace in the body.
    const struct {
        std::string request;
        std::string_view body;
    } cases[] = {
        {"GET /a%20b?q=x%2By HTTP/1.1\r\nHost: here\r\n\r\n", "GET /a b x+y  127.0.0.1"},
        {"GET http://here/a?q=1 HTTP/1.1\r\nHost: here\r\n\r\n", "GET /a 1  127.0.0.1"},
        {"\r\nGET /a//../b HTTP/1.1\r\nHost: here\r\n\r\n", "GET /a//../b   127.0.0.1"},
        {"BREW /pot HTTP/1.1\r\nHost: here\r\nContent-Length: 3\r\n\r\ntea", "BREW /pot  tea 127.0.0.1"},
        {"OPTIONS * HTTP/1.1\r\nHost: here\r\n\r\n", "OPTIONS *   127.0.0.1"},
        {"GET /old HTTP/1.0\r\n\r\n", "GET /old   127.0.0.1"},
        {"POST /c HTTP/1.1\r\nHost: here\r\nTransfer-Encoding: chunked\r\n\r\n3\r\nabc\r\n2;x=y\r\nde\r\n0\r\nT: "
         "1\r\n\r\n",
         "POST /c  abcde 127.0.0.1"},
    };
    for (const auto& [request, body] : cases) {
        TestClient client(port_);
        client.Send(request);
        EXPECT_EQ(BodyOf(client.ReadAnswer()), body) << request;
        // The same in single bytes.
        TestClient slow(port_);
        // Each byte may arrive alone, so no step of the parsing may rely on seeing a whole line at
        // once.
        for (const char byte : request) slow.Send({&byte, 1});
        EXPECT_EQ(BodyOf(slow.ReadAnswer()), body) << request;
    }
}

TEST_F(ServerTest, RefusesBadRequestsAndCloses) {
    Start();
    const std::string head = "POST / HTTP/1.1\r\nHost: here\r\n";
    std::string many_fields = head;
    // Each field is harmless alone; together they make 400 times 21, or 8400 bytes, against a
    // limit of 4096.
    for (int i = 0; i < 400; i++) many_fields += "X-Field: some value\r\n";
    // A chunk size is hexadecimal: 20000 means 131072 bytes and is refused before any of them
    // arrives. The same unfinished requests appear twice: with half_sent the client ends its side,
    // which makes them malformed, and without it the server waits until readLimit has passed and
    // answers 408.
    const struct {
        std::string request;
        std::string_view status;
        bool half_sent = false;
    } cases[] = {
        {"\x01\x02\x03 nonsense\r\n\r\n", "400"},
        {"GET / HTTP/1.1\r\n\r\n", "400"},  // no host
        {"GET / HTTP/2.0\r\nHost: here\r\n\r\n", "505"},
        {"GET /%zz HTTP/1.1\r\nHost: here\r\n\r\n", "400"},
        {"GET /%00 HTTP/1.1\r\nHost: here\r\n\r\n", "400"},
        {"GET /" + std::string(8000, 'a') + " HTTP/1.1\r\nHost: here\r\n\r\n", "431"},
        {head + "X: " + std::string(8000, 'a') + "\r\n\r\n", "431"},
        {many_fields, "431"},
        {head + "Content-Length: 100000\r\n\r\n", "413"},
        {head + "Transfer-Encoding: chunked\r\n\r\n20000\r\n", "413"},
        {head + "Content-Length: -1\r\n\r\n", "400"},
        {head + "Content-Length: 3\r\nContent-Length: 4\r\n\r\nabcd", "400"},
        {head + "Content-Length: 3\r\nTransfer-Encoding: chunked\r\n\r\n0\r\n\r\n", "400"},
        {head + "Transfer-Encoding: gzip\r\n\r\n", "501"},
        {head + "Transfer-Encoding: chunked\r\n\r\nxyz\r\n", "400"},
        {head + "Transfer-Encoding: chunked\r\n\r\n1;" + std::string(8000, 'x'), "431"},
        {head + "Expect: wonders\r\n\r\n", "417"},
        {"GET / HT", "400", true},
        {head + "Content-Length: 10\r\n\r\nabc", "400", true},
        {"GET / HT", "408"},
        {head + "Content-Length: 10\r\n\r\nabc", "408"},
    };
    for (const auto& [request, status, half_sent] : cases) {
        const std::string shown = request.substr(0, 120);
        TestClient client(port_);
        client.Send(request);
        if (half_sent) client.EndSending();
        const std::string answer = client.ReadAll();  // ends only when the server closes
        EXPECT_EQ(answer.substr(0, 12), fmt("HTTP/1.1 ", status)) << shown;
        EXPECT_NE(answer.find("Connection: close"), std::string::npos) << shown;
    }
    ExpectServes();
}

TEST_F(ServerTest, ClientThatSendsTooMuchCanReadWhy) {
    Start();
    TestClient client(port_);
    EXPECT_TRUE(client.Send("POST / HTTP/1.1\r\nHost: here\r\nContent-Length: 20000000\r\n\r\n"));
    // The refusal is certain after the header, yet the server must go on reading. If it closed
    // with unread input, TCP would send a reset and the client could lose the answer.
    EXPECT_TRUE(client.Send(std::string(20'000'000, 'x')));  // to the end, before it looks at the answer
    EXPECT_TRUE(client.ReadAnswer().starts_with("HTTP/1.1 413 "));
}

TEST_F(ServerTest, OnlyWholeBodiesCountWithWhatParsingTakes) {
    settings_.bodyLimit = 1 << 20;
    settings_.bodyBudget = 3 << 20;
    // Long enough that the unfinished requests don't time out during the test.
    settings_.readLimit = 5s;
    Start();
    const std::string zeros = std::string(20'000, ',') + std::string(30'000, '0');  // some 1.1 MB once it is parsed
    // With one byte missing the body never becomes whole, so only its 50,000 bytes count.
    const auto send = [&](TestClient& client, std::size_t missing) {
        client.Send(fmt("POST /keep HTTP/1.1\r\nHost: here\r\nContent-Length: ", std::to_string(zeros.size() + missing),
                        "\r\n\r\n", zeros));
    };
    std::deque<TestClient> clients;
    // Ten unfinished bodies take about 0.5 MB of the 3 MiB. If they counted like parsed ones, at
    // 1.1 MB each, not even one whole body would fit after them.
    for (int unfinished = 0; unfinished < 10; ++unfinished) send(clients.emplace_back(port_), 1);
    // Two whole bodies take some 2.2 MB. Waiting for each makes sure that it holds its share
    // before the next one comes.
    for (std::size_t whole = 1; whole <= 2; ++whole) {
        send(clients.emplace_back(port_), 0);
        EXPECT_TRUE(Soon([&] { return Kept() == whole; }));
    }
    TestClient late(port_);
    // A third whole body would bring the sum to about 3.8 MB, so it gets 503, which tells the
    // client that a later try may work.
    send(late, 0);
    EXPECT_TRUE(late.ReadAnswer().starts_with("HTTP/1.1 503 "));
    // The answer gives back the share of the first body, and the next one fits.
    TakeKept().Send(Text("done"));
    TestClient next(port_);
    send(next, 0);
    EXPECT_TRUE(Soon([&] { return Kept() == 2; }));
}

TEST_F(ServerTest, ABodyThatNobodyTakesIsNotAwaited) {
    settings_.smallBodyLimit = 100;
    settings_.takesBody = [](const Request& head) {
        // When the question itself fails, the body is received as if somebody took it.
        if (head.path == "/outage") throw base::Error(base::codes::kInternal, "an outage");
        return head.path != "/nobody";
    };
    Start();
    const std::string body(1000, 'x');
    // 3e8 is 1000 in hexadecimal.
    const std::string chunk = "3e8\r\n" + body + "\r\n";
    const std::string begin = " HTTP/1.1\r\nHost: here\r\n";
    const std::string length = "Content-Length: 1000\r\n";
    const std::string chunked = "Transfer-Encoding: chunked\r\n\r\n";
    // The requests to /nobody send the body in part, whole without its last chunk, or not at all.
    // They are answered all the same, with an empty body; waiting for the rest would end in a 408.
    const std::pair<std::string, std::string> cases[] = {
        {"/somebody" + begin + length + "\r\n" + body, body},
        {"/somebody" + begin + chunked + chunk + "0\r\n\r\n", body},
        {"/outage" + begin + length + "\r\n" + body, body},
        {"/nobody" + begin + length + "\r\n", ""},
        {"/nobody" + begin + length + "Expect: 100-continue\r\n\r\n", ""},
        {"/nobody" + begin + length + "\r\nxxx", ""},
        {"/nobody" + begin + chunked + chunk, ""},
    };
    for (const auto& [request, received] : cases) {
        TestClient client(port_);
        client.Send("POST " + request);
        const std::string path = request.substr(0, request.find(' '));
        EXPECT_EQ(BodyOf(client.ReadAnswer()), "POST " + path + "  " + received + " 127.0.0.1")
            << request.substr(0, 99);
    }
}

TEST_F(ServerTest, ExpectContinue) {
    Start();
    TestClient client(port_);
    client.Send("POST / HTTP/1.1\r\nHost: here\r\nExpect: 100-continue\r\nContent-Length: 4\r\n\r\n");
    // The client holds its body back until this interim answer has come, so the server must send
    // it before it waits for bytes.
    EXPECT_EQ(client.ReadUntil("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
    client.Send("body");
    EXPECT_EQ(BodyOf(client.ReadAnswer()), "POST /  body 127.0.0.1");
}

TEST_F(ServerTest, HeadHasNoBodyAndTheConnectionGoesOn) {
    Start();
    TestClient client(port_);
    client.Send("HEAD /x HTTP/1.1\r\nHost: here\r\n\r\n" + Get("/y"));
    const std::string head = client.ReadUntil("\r\n\r\n");
    // The length is that of the body a GET would get: "HEAD /x", three spaces and the address make
    // 19. If the body were sent too, it would stand before the answer to /y.
    EXPECT_NE(head.find("Content-Length: 19\r\n"), std::string::npos) << head;
    EXPECT_EQ(BodyOf(client.ReadAnswer()), "GET /y   127.0.0.1");
}

TEST_F(ServerTest, PipelinedRequestsAreAnsweredInOrder) {
    Start();
    TestClient client(port_);
    client.Send(Get("/keep") + Get("/second") + Get("/third"));
    ASSERT_TRUE(Soon([&] { return Kept() == 1; }));
    // Gives the later requests time to overtake, if the server let them.
    std::this_thread::sleep_for(50ms);
    TakeKept().Send(Text("first"));
    EXPECT_EQ(BodyOf(client.ReadAnswer()), "first");
    EXPECT_EQ(BodyOf(client.ReadAnswer()), "GET /second   127.0.0.1");
    EXPECT_EQ(BodyOf(client.ReadAnswer()), "GET /third   127.0.0.1");
}

TEST_F(ServerTest, LostAnswersAreReplaced) {
    Start();
    TestClient client(port_);
    // Both requests use one connection, so the first lost answer must not close it.
    for (const char* path : {"/drop", "/throw"}) {
        client.Send(Get(path));
        const std::string answer = client.ReadAnswer();
        EXPECT_TRUE(answer.starts_with("HTTP/1.1 500 ")) << answer;
        EXPECT_EQ(BodyOf(answer), "lost");
    }
}

TEST_F(ServerTest, HeaderValuesCannotAddLines) {
    Start([](Request, Answer answer) {
        Response response = Text("x");
        response.headers.Add("Location", "/a\r\nSet-Cookie: stolen=1");
        answer.Send(std::move(response));
        answer.Send(Text("a second answer"));  // does not count
    });
    TestClient client(port_);
    client.Send(Get("/"));
    const std::string answer = client.ReadAnswer();
    // The text may survive inside the Location value, but must not begin a line of its own.
    EXPECT_EQ(answer.find("\r\nSet-Cookie"), std::string::npos) << answer;
    EXPECT_EQ(BodyOf(answer), "x");
}

TEST_F(ServerTest, WaitingRequestsHoldNoThreads) {
    rlimit files{};
    getrlimit(RLIMIT_NOFILE, &files);
    // Each connection takes two files in this process, the client's and the server's. So the limit
    // is raised as far as allowed, and the count stays below half of it: a maximum of 4096 files
    // gives 1948 clients.
    files.rlim_cur = files.rlim_max;
    setrlimit(RLIMIT_NOFILE, &files);
    const std::size_t count = std::min<std::size_t>(4000, files.rlim_max / 2 - 100);
    Start();
    const std::size_t before = CountEntries("/proc/self/task");
    std::vector<TestClient> clients;
    for (std::size_t i = 0; i < count; i++) {
        clients.emplace_back(port_);
        ASSERT_TRUE(clients.back().Send(Get("/keep")));
    }
    ASSERT_TRUE(Soon([&] { return Kept() == count; }));
    EXPECT_LT(CountEntries("/proc/self/task"), before + 16);  // a burst may call more workers, never one a request
    // Thousands of unanswered requests must leave room for a new one.
    ExpectServes();
    while (Kept() > 0) TakeKept().Send(Text("done"));
    for (auto& client : clients) ASSERT_EQ(BodyOf(client.ReadAnswer()), "done");
}

TEST_F(ServerTest, ClientThatLeavesIsForgottenWhileItsAnswerIsKept) {
    Start();
    // Counted after Start, so the server's own files are included.
    const std::size_t before = CountEntries("/proc/self/fd");
    {
        std::vector<TestClient> clients;
        for (int i = 0; i < 50; i++) {
            clients.emplace_back(port_);
            // Every second client has sent another request ahead, which lies unread when it
            // leaves; the server must notice the disconnect in both cases.
            clients.back().Send(Get("/keep") + (i % 2 ? Get("/more") : ""));
        }
        ASSERT_TRUE(Soon([&] { return Kept() == 50; }));
    }
    // The connections must be closed although their answers are still held by the test.
    EXPECT_TRUE(Soon([&] { return CountEntries("/proc/self/fd") <= before; }));
    while (Kept() > 0) TakeKept().Send(Text("nobody reads this"));
    ExpectServes();
}

TEST_F(ServerTest, StreamsPieceByPiece) {
    Start();
    TestClient client(port_);
    // The second request waits behind the stream and shows at the end that the connection is still
    // usable.
    client.Send(Get("/stream") + Get("/next"));
    auto stream = TakeStream();
    ASSERT_TRUE(stream);
    EXPECT_NE(client.ReadUntil("\r\n\r\n").find("Transfer-Encoding: chunked"), std::string::npos);
    EXPECT_TRUE(stream->Write("one"));
    // Reads after each write, so a piece that waited for the next one would stall the test.
    EXPECT_EQ(client.ReadUntil("one\r\n"), "3\r\none\r\n");
    EXPECT_TRUE(stream->Write(""));  // would end the body if it were sent
    EXPECT_TRUE(stream->Write("two"));
    EXPECT_EQ(client.ReadUntil("two\r\n"), "3\r\ntwo\r\n");
    // Destroying the stream sends the empty last chunk.
    stream.reset();
    EXPECT_EQ(client.ReadUntil("0\r\n\r\n"), "0\r\n\r\n");
    EXPECT_EQ(BodyOf(client.ReadAnswer()), "GET /next   127.0.0.1");
}

TEST_F(ServerTest, StreamsToOldClientsEndWithTheConnection) {
    Start();
    TestClient client(port_);
    client.Send("GET /stream HTTP/1.0\r\nConnection: keep-alive\r\n\r\n");
    // HTTP/1.0 knows no chunks, so the bytes go out bare and only the closed connection marks
    // their end, whatever the client asked for. The temporary stream is destroyed with this
    // statement, which ends the answer.
    TakeStream()->Write("plain");
    EXPECT_EQ(BodyOf(client.ReadAll()), "plain");
}

TEST_F(ServerTest, StreamNoticesThatTheClientHasGone) {
    Start();
    // A request sent ahead leaves input to read, which must not hide that the client has gone.
    for (const bool sends_ahead : {false, true}) {
        TestClient client(port_);
        client.Send(Get("/stream"));
        auto stream = TakeStream();
        ASSERT_TRUE(stream);
        std::atomic<int> told = 0;
        stream->WhenGone([&] { told++; });
        if (sends_ahead) client.Send(Get("/more"));
        // The callback must not run while the client is merely silent.
        std::this_thread::sleep_for(20ms);
        EXPECT_EQ(told, 0);
        client.Close();
        EXPECT_TRUE(Soon([&] { return told == 1; }, 1s));
        EXPECT_TRUE(stream->Gone());
        EXPECT_FALSE(stream->Write("x"));
        // Registered after the disconnect, a callback still runs, and at once.
        stream->WhenGone([&] { told++; });
        EXPECT_TRUE(Soon([&] { return told == 2; }));
    }
}

TEST_F(ServerTest, StreamWaitsForASlowClient) {
    Start();
    TestClient client(port_);
    client.Send(Get("/stream"));
    constexpr std::size_t kPieces = 1000;
    // 1000 pieces of 32 KiB make about 31 MiB, more than the socket buffers and the pipe can hold.
    // The writer therefore blocks until the client reads.
    const std::string piece(32 << 10, '#');
    std::atomic<std::size_t> written = 0;
    std::thread writer([&, stream = TakeStream()]() mutable {
        while (written < kPieces && stream->Write(piece)) written++;
        stream.reset();
    });
    std::this_thread::sleep_for(300ms);
    EXPECT_LT(written, kPieces);  // the system's own buffers hold some megabytes
    // Reading makes room and wakes the writer. The chunk frames contain no '#', so counting that
    // sign gives exactly the bytes of the body.
    const std::string all = client.ReadUntil("\r\n0\r\n\r\n");
    writer.join();
    EXPECT_EQ(written, kPieces);
    EXPECT_EQ(static_cast<std::size_t>(std::count(all.begin(), all.end(), '#')), kPieces * piece.size());
}

TEST_F(ServerTest, SendsFilesInPieces) {
    settings_.certificateFile = settings_.keyFile = MakeCertificate();
    const std::string path = settings_.keyFile + ".bytes";
    const auto write = [&](const std::string& bytes) { std::ofstream(path, std::ios::binary) << bytes; };
    const auto handler = [&](const Request& request, Answer answer) {
        Response response = Text("not this");
        response.file = std::make_shared<FileBody>(
            FileBody{base::File(::open(path.c_str(), O_RDONLY)), std::filesystem::file_size(path)});
        // The size has been taken before the file is cut, so the head promises more bytes than the
        // file still has.
        if (request.path == "/shrinks") std::filesystem::resize_file(path, 100'000);
        answer.Send(std::move(response));
    };
    Start(handler);
    std::string bytes(3'000'001, ' ');
    // A fixed seed gives the same bytes in each run.
    std::ranges::generate(bytes, std::mt19937(1));
    for (const bool tls : {false, true}) {
        TestClient client(port_, tls);
        // One large odd size, an empty file, a single byte and exactly 128 KiB. The last one stays
        // on the disk for the HEAD request, which must announce 131072.
        for (const std::string& content : {bytes, std::string(), std::string("x"), bytes.substr(0, 128 << 10)}) {
            write(content);
            client.Send(Get("/"));
            EXPECT_TRUE(BodyOf(client.ReadAnswer()) == content) << content.size();
        }
        client.Send("HEAD / HTTP/1.1\r\nHost: here\r\n\r\n");
        EXPECT_NE(client.ReadUntil("\r\n\r\n").find("Content-Length: 131072"), std::string::npos);
        // Clients that read nothing hold no thread, and may leave in the middle.
        write(bytes);
        std::deque<TestClient> idle;
        // Twenty clients ask for 3 MB and read nothing. The next request must be answered in full
        // meanwhile, and after ten of them have been reset the last must still get all its bytes.
        for (int count = 0; count < 20; ++count) idle.emplace_back(port_, tls).Send(Get("/"));
        client.Send(Get("/"));
        EXPECT_TRUE(BodyOf(client.ReadAnswer()) == bytes);
        for (int count = 0; count < 10; ++count) idle[static_cast<std::size_t>(count)].Reset();
        EXPECT_TRUE(BodyOf(idle.back().ReadAnswer()) == bytes);
    }
    // Some clients end their side as soon as they have asked.
    TestClient asker(port_);
    asker.Send(Get("/"));
    // The end of the client's input must not be taken for its departure.
    asker.EndSending();
    EXPECT_TRUE(BodyOf(asker.ReadAll()) == bytes);
    // The connection ends where bytes are missing, and the client knows that they are.
    TestClient client(port_);
    client.Send(Get("/shrinks"));
    EXPECT_EQ(BodyOf(client.ReadAll()).size(), 100'000);
    // The handler refers to `path`, a local of this test, so the server must end first.
    server_.reset();
    std::filesystem::remove(path);
}

TEST_F(ServerTest, TlsWithPlainHttpForThisMachine) {
    settings_.certificateFile = settings_.keyFile = MakeCertificate();
    Start();
    // The files are read only at the start, so the server no longer needs them.
    std::filesystem::remove(settings_.keyFile);
    ExpectServes();  // plain

    TestClient client(port_, true);
    ASSERT_TRUE(client.Connected());
    const std::string large(50'000, 'x');
    // The body of 50,000 bytes is longer than a TLS record, which holds at most 16 KiB, so it
    // comes in several. The repetition shows that the connection stays in step after each answer.
    for (int round = 0; round < 3; round++) {
        client.Send(fmt("POST / HTTP/1.1\r\nHost: here\r\nExpect: 100-continue\r\nContent-Length: 50000\r\n\r\n"));
        EXPECT_EQ(client.ReadUntil("\r\n\r\n"), "HTTP/1.1 100 Continue\r\n\r\n");
        client.Send(large);
        EXPECT_EQ(BodyOf(client.ReadAnswer()), "POST /  " + large + " 127.0.0.1");
    }
    client.Send("POST / HTTP/1.1\r\nHost: here\r\nContent-Length: 5000000\r\n\r\n" + std::string(5'000'000, 'x'));
    EXPECT_TRUE(client.ReadAnswer().starts_with("HTTP/1.1 413 "));

    TestClient watcher(port_, true);
    watcher.Send(Get("/stream"));
    auto stream = TakeStream();
    ASSERT_TRUE(stream);
    // The event must reach the client at once through TLS too, and the later disconnect must be
    // noticed without another write.
    EXPECT_TRUE(stream->Write("event"));
    watcher.ReadUntil("event\r\n");
    watcher.Close();
    EXPECT_TRUE(Soon([&] { return stream->Gone(); }, 1s));

    TestClient nonsense(port_);
    nonsense.Send("\x16\x03\x01 this is no handshake at all");
    // Returns only when the connection ends, so a failed handshake must close it.
    nonsense.ReadAll();
    ExpectServes();
}

TEST_F(ServerTest, RefusesAnUnusableCertificate) {
    settings_.certificateFile = settings_.keyFile = "/nowhere/key.pem";
    // The constructor throws before a port is opened.
    EXPECT_THROW(Start(), base::Error);
}

TEST_F(ServerTest, WarnsOfAnExpiredCertificate) {
    // One certificate is valid for another hour, the other ended a minute ago. Both servers start;
    // only the second one warns.
    for (const long seconds : {3600L, -60L}) {
        settings_.certificateFile = settings_.keyFile = MakeCertificate(seconds);
        testing::internal::CaptureStderr();
        Start();
        const bool warns = testing::internal::GetCapturedStderr().find("has expired") != std::string::npos;
        EXPECT_EQ(warns, seconds < 0);
    }
}

TEST_F(ServerTest, CompressesWhatIsWorthIt) {
    static const std::string kConstant(5000, 'c');
    Start([](Request request, Answer answer) {
        Response response = Text(std::string(request.path == "/small" ? 100 : 5000, 'a'));
        if (request.path == "/image") response.headers.Set("Content-Type", "image/png");
        if (request.path == "/constant") response.constant = kConstant;
        answer.Send(std::move(response));
    });
    // A quality of 0 forbids an encoding, so gzip is passed over for deflate. Short bodies, images
    // and constant bodies go out as they are, and so does an answer to a client that accepts only
    // br.
    const struct {
        std::string_view path, accepted, encoding;
    } cases[] = {
        {"/", "gzip, deflate, br", "gzip"},
        {"/", "deflate", "deflate"},
        {"/", "gzip;q=0, deflate;q=0.5", "deflate"},
        {"/", "br", ""},
        {"/small", "gzip", ""},
        {"/image", "gzip", ""},
        {"/constant", "gzip", ""},
    };
    TestClient client(port_);
    for (const auto& [path, accepted, encoding] : cases) {
        client.Send(fmt("GET ", path, " HTTP/1.1\r\nHost: here\r\nAccept-Encoding: ", accepted, "\r\n\r\n"));
        const std::string answer = client.ReadAnswer();
        const std::string shown = fmt(path, " ", accepted);
        if (encoding.empty()) {
            EXPECT_EQ(answer.find("Content-Encoding"), std::string::npos) << shown;
            // The smallest of these bodies has 100 bytes.
            EXPECT_GE(BodyOf(answer).size(), 100u) << shown;
        } else {
            EXPECT_NE(answer.find(fmt("Content-Encoding: ", encoding, "\r\n")), std::string::npos) << shown;
            EXPECT_EQ(Unpack(BodyOf(answer)), std::string(5000, 'a')) << shown;
        }
    }
}

TEST_F(ServerTest, TakesTheNextFreePort) {
    Start();
    Server second(settings_, workers_, [](Request, Answer) {});
    // A `from` of 0 means that there is no second choice. The range of the next call holds nothing
    // but the taken port, so it fails as well.
    EXPECT_THROW(second.Listen(port_, 0, 0), base::Error);
    EXPECT_THROW(second.Listen(port_, port_, port_), base::Error);
    // Keeps the range within 16 bits: port 60500 gives 59500 to 60500.
    const std::uint16_t from = port_ < 60000 ? port_ : port_ - 1000;
    const std::uint16_t found = second.Listen(port_, from, from + 1000);
    EXPECT_NE(found, port_);
    // The system completes connections to a listening port by itself, so this works although the
    // second server was never started.
    EXPECT_TRUE(TestClient(found).Connected());
}

TEST_F(ServerTest, EndsInOrder) {
    std::atomic<bool> in_handler = false;
    std::atomic<bool> handler_done = false;
    Start([&](Request request, Answer answer) {
        if (request.path == "/slow") {
            in_handler = true;
            std::this_thread::sleep_for(300ms);
            answer.Send(Text("slow"));
            handler_done = true;
        } else {
            Handle(std::move(request), std::move(answer));
        }
    });
    TestClient idle(port_), slow(port_), kept(port_);
    slow.Send(Get("/slow"));
    kept.Send(Get("/keep"));
    // Both requests must have reached their handlers before the server ends, or they would not
    // count as pending.
    ASSERT_TRUE(Soon([&] { return in_handler && Kept() == 1; }));
    const auto start = std::chrono::steady_clock::now();
    server_.reset();
    // The slow answer needs 0.3 s and fits into the grace period of two seconds. The kept one
    // never comes, so the period runs out and its connection is closed without a byte.
    EXPECT_LT(std::chrono::steady_clock::now() - start, 4s);
    EXPECT_TRUE(handler_done);
    EXPECT_EQ(BodyOf(slow.ReadAnswer()), "slow");
    EXPECT_EQ(idle.ReadAll(), "");
    EXPECT_EQ(kept.ReadAll(), "");
    Answer late = TakeKept();
    // An Answer may outlive the server: writing to its stream reports that the client has gone,
    // and sending does nothing.
    EXPECT_FALSE(late.Begin(Text(""))->Write("x"));
    late.Send(Text("nobody"));
}

// A client's disconnect races with its answer.
TEST_F(ServerTest, ClientsMayLeaveWhileTheyAreAnswered) {
    Start();
    for (int round = 0; round < 2 * base::TortureFactor(); round++) {
        std::vector<TestClient> clients;
        for (int i = 0; i < 200; i++) {
            clients.emplace_back(port_);
            clients.back().Send(Get("/keep"));
        }
        ASSERT_TRUE(Soon([&] { return Kept() == clients.size(); }));
        std::this_thread::sleep_for(250ms);  // now the server watches them
        std::atomic<std::size_t> told = 0;
        std::vector<std::unique_ptr<Stream>> streams;
        std::thread answers([&] {
            // Only this thread takes answers away, so one that was counted is still there when it
            // is taken.
            while (Kept() > 0) {
                std::this_thread::sleep_for(1us);
                Answer answer = TakeKept();
                // The number left falls by one each time, so plain answers and streams alternate.
                if (Kept() % 2) {
                    answer.Send(Text("short"));
                } else {
                    streams.push_back(answer.Begin(Text("")));
                    streams.back()->WhenGone([&] { told++; });
                }
            }
        });
        for (auto& client : clients) {
            std::this_thread::sleep_for(1us);
            client.Reset();
        }
        answers.join();
        // Each client is reset, so each stream must report it, whether the client left before or
        // after WhenGone was called. The wait also makes sure that no callback still needs `told`
        // when the round ends.
        EXPECT_TRUE(Soon([&] { return told == streams.size(); }));
    }
    ExpectServes();
}

// Requests that a few random changes have broken, in pieces of any size, some of them never finished.
TEST_F(ServerTest, SurvivesRandomBytes) {
    // Unfinished requests are dropped soon, so they don't pile up.
    settings_.readLimit = 200ms;
    Start();
    const std::string valid =
        "POST /a?q=1 HTTP/1.1\r\nHost: here\r\nTransfer-Encoding: chunked\r\nExpect: "
        "100-continue\r\n\r\n5\r\nhello\r\n0\r\n\r\n" +
        Get("/c") + "PUT /b HTTP/1.1\r\nHost: x\r\nContent-Length: 5\r\n\r\nworld";
    const auto break_it = [&](std::mt19937& random) {
        std::string bytes = valid;
        // Between 0 and 7 changes; with none, the three valid requests go out as they are.
        for (unsigned change = random() % 8; change > 0; change--) {
            const std::size_t place = random() % bytes.size();
            switch (random() % 4) {
                case 0: bytes[place] = static_cast<char>(random()); break;
                case 1: bytes.erase(place, random() % 20); break;
                case 2: bytes.insert(place, bytes.substr(random() % bytes.size(), random() % 40)); break;
                default: bytes.insert(place, random() % 3000, static_cast<char>(random())); break;
            }
            // The next change divides by the size, which must not be 0.
            if (bytes.empty()) bytes = "x";
        }
        return bytes;
    };
    std::mt19937 seeds = base::TortureRandom();
    const auto end = std::chrono::steady_clock::now() + 2s * base::TortureFactor();
    std::vector<std::thread> strangers;
    // Each thread gets a generator of its own, seeded here on the main thread, so they share no
    // random state.
    for (int i = 0; i < 4; i++)
        strangers.emplace_back([&, random = std::mt19937(seeds())]() mutable {
            while (std::chrono::steady_clock::now() < end) {
                const std::string bytes = break_it(random);
                std::string_view rest = bytes;
                TestClient client(port_);
                while (!rest.empty()) {
                    // Pieces of 1 to 2000 bytes, so requests are cut at arbitrary places.
                    const std::size_t piece = std::min<std::size_t>(rest.size(), 1 + random() % 2000);
                    // A failed send means that the server has already closed the connection, which
                    // is a proper reaction to broken input.
                    if (!client.Send(rest.substr(0, piece))) break;
                    rest.remove_prefix(piece);
                }
                // Varies how the client leaves: with or without ending its side, after reading or
                // not, and sometimes with a reset.
                if (random() % 2) client.EndSending();
                if (random() % 8 == 0) client.ReadUntil("\r\n\r\n");
                if (random() % 8 == 0) client.Reset();
            }
        });
    for (auto& stranger : strangers) stranger.join();
    ExpectServes();
}

}  // namespace
}  // namespace http
