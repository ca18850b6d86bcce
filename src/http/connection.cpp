/*
 * Takes one client through its phases: finding out whether it speaks TLS, reading a request,
 * handing it to a worker, sending the answer, then the next request or a lingering goodbye.
 * Callbacks wrapped by `Bound` keep the object alive and do nothing once it is closed. Workers
 * share an `Answer::Channel` with it, and `Deliver` goes on with what they put there. `head_`,
 * `body_` and `sent_` describe the one output under way, and `sending_` is true until it is out.
 * `Check` applies the time limits, counted from the start of the phase or the last progress.
 */
#include "http/connection.h"

#include <poll.h>

#include <boost/asio/buffer.hpp>
#include <boost/beast/core/string.hpp>
#include <boost/beast/http/error.hpp>

#include <array>

#include "base/log/log.h"
#include "base/workers.h"
#include "http/status.h"

namespace http {

namespace asio = boost::asio;
using namespace std::chrono_literals;

namespace {

constexpr std::size_t kSmallRead = 4 << 10;
constexpr std::size_t kLargeRead = 64 << 10;
constexpr std::size_t kSmallBody = 8 << 10;       // below it, one buffer for head and body is cheaper than two
constexpr std::size_t kMinUploadRate = 64 << 10;  // bytes a second; each second's worth extends the time limit
constexpr auto kHalfOpen = 1s;                    // a client that closed its side may still read a quick answer
constexpr auto kLingerTimeout = 2s;               // without a byte from the client, after the last answer
constexpr auto kMaxLingerTime = 30s;

// The first byte of a TLS handshake. It is a control character, with which no HTTP method begins.
constexpr int kTlsHandshake = 0x16;

// A line break inside a value would inject header lines.
void AppendClean(std::string& head, std::string_view text) {
    for (const char c : text) head += c == '\r' || c == '\n' || c == '\0' ? ' ' : c;
}

// These statuses carry no body whatever the handler supplied, and then no Content-Length is sent
// either.
bool HasBody(int status) { return status >= 200 && status != 204 && status != 304; }

}  // namespace

template <class Call>
auto Connection::Bound(Call call) {
    // Closing the socket cancels pending operations, whose callbacks still arrive afterwards; the
    // look at the phase drops them. The size has a default because waits and handshakes report an
    // error alone.
    return [self = shared_from_this(), call](Code error, std::size_t size = 0) {
        if (self->phase_ == Phase::Closed) return;
        self->Guard([&] { call(error, size); });
    };
}

template <class Call>
void Connection::Guard(Call call) {
    try {
        call();
    } catch (const std::exception& error) {
        base::log::Error("connection of {}: {}", peer_, error.what());
        Close();
    }
}

Connection::Connection(Network& network, Network::Socket socket)
    : network_(network), settings_(network.outbox->core->settings), socket_(std::move(socket)) {}

void Connection::Start() {
    Enter(Phase::Opening);
    Code error;
    const auto peer = socket_.remote_endpoint(error);
    auto address = peer.address();
    // `Send` relies on this: it writes until the socket reports that it would block.
    if (!error) socket_.non_blocking(true, error);
    if (error) return Close();
    socket_.set_option(asio::ip::tcp::no_delay(true), error);
    // An IPv4 client on an IPv6 socket appears as a mapped address. It is turned back into IPv4,
    // so that it has one spelling and `is_loopback` recognizes it.
    if (address.is_v6()) {
        auto v6 = address.to_v6();
        v6.scope_id(0);
        if (v6.is_v4_mapped()) address = asio::ip::make_address_v4(asio::ip::v4_mapped, v6);
        else address = v6;
    }
    peer_ = address.to_string();
    peer_port_ = peer.port();
    loopback_ = address.is_loopback();
    if (network_.tls) return ChooseProtocol();
    Enter(Phase::Idle);
    Read();
}

void Connection::Enter(Phase phase) {
    phase_ = phase;
    since_ = progress_ = Clock::now();
}

void Connection::ChooseProtocol() {
    socket_.async_wait(Network::Socket::wait_read, Bound([this](Code error, std::size_t) {
                           char first = 0;
                           // Only peeks, so the byte is still there for the TLS handshake or the
                           // parser.
                           if (!error) socket_.receive(asio::buffer(&first, 1), Network::Socket::message_peek, error);
                           if (error) return Close();
                           if (first != kTlsHandshake) {
                               // Other machines must use TLS, while this one may speak plain HTTP
                               // to the same port. `tls_` is still empty here, so the refusal goes
                               // out in plain text, which such a client can read.
                               if (!loopback_) return Refuse(400, "This port speaks HTTPS.");
                               Enter(Phase::Idle);
                               return Read();
                           }
                           tls_.emplace(socket_, *network_.tls);
                           tls_->async_handshake(asio::ssl::stream_base::server, Bound([this](Code error, std::size_t) {
                                                     if (error) return Close();
                                                     Enter(Phase::Idle);
                                                     Read();
                                                 }));
                       }));
}

void Connection::Read() {
    auto room = input_.prepare(parser_ && parser_->BodySize() > 0 ? kLargeRead : kSmallRead);
    auto then = Bound([this](Code error, std::size_t size) {
        // `Check` may have answered 408 while this read was pending. What arrives now must not be
        // parsed as a request.
        if (phase_ == Phase::Replying || phase_ == Phase::Leaving) return;  // refused meanwhile
        // A client that ends its side in the middle of a request gets a 400; between requests the
        // connection just closes. After a reset nobody is left to answer.
        if (error) return phase_ == Phase::Reading && error != asio::error::connection_reset ? Refuse(400) : Close();
        input_.commit(size);
        progress_ = Clock::now();
        Parse();
    });
    if (tls_) tls_->async_read_some(room, std::move(then));
    else socket_.async_read_some(room, std::move(then));
}

void Connection::Parse() {
    while (input_.size() > 0) {
        if (!parser_) {
            const char first = *static_cast<const char*>(input_.data().data());
            if (first == '\r' || first == '\n') {  // some clients end a body with a line break too many
                input_.consume(1);
                continue;
            }
            // The parser is made at the first byte of a request, so the read limit starts here and
            // not while the connection was idle.
            parser_.emplace(settings_, network_.outbox->core->bodyBudget);
            continued_ = asked_ = false;
            Enter(Phase::Reading);
        }
        Code error;
        input_.consume(parser_->put(input_.data(), error));
        if (error == boost::beast::http::error::need_more) {
            // The parser leaves an unfinished head in the buffer, so the buffer's size shows when
            // the head has grown too long.
            if (input_.size() > settings_.headerLimit) return Refuse(431);
            break;
        }
        if (error) return Refuse(parser_->StatusOf(error));
        // Asks once per request, before more of the large body is read.
        if (settings_.takesBody && parser_->HasLargeBody() && !std::exchange(asked_, true)) return AskWhoTakes();
        // Bytes beyond this request stay in `input_`, and `NextRequest` parses them after the
        // answer.
        if (parser_->is_done()) return Dispatch();
    }
    // `continued_` is set even when the later conditions fail: a client that has already begun its
    // body isn't waiting for this line.
    if (parser_ && parser_->is_header_done() && parser_->ExpectsContinue() && !std::exchange(continued_, true) &&
        input_.size() == 0 && parser_->BodySize() == 0) {
        head_ = "HTTP/1.1 100 Continue\r\n\r\n";
        // When the line can't go out at once, `OnSent` starts the read instead, so there is one
        // read either way.
        if (!Send()) return;
    }
    Read();
}

void Connection::AskWhoTakes() {
    // No read is started in this phase, so the rest of the body waits, and `Check` sets no limit.
    Enter(Phase::Asking);
    const auto& core = network_.outbox->core;
    channel_ =
        std::make_shared<Answer::Channel>(network_.outbox, *this, parser_->Head(), BodyBudget::Share(core->bodyBudget));
    core->workers.Post([channel = channel_] { channel->outbox->core->AskWhoTakes(channel); });
}

void Connection::OnAsked() {
    const auto answered = std::exchange(channel_, nullptr);
    answered->connection = nullptr;
    // Restarts the clock, so the client isn't charged for the time that the question took.
    Enter(Phase::Reading);
    // A body that was already whole leaves no byte to bring `Parse` to its own check. After a 404
    // the request goes on without waiting for the rest.
    if (parser_->is_done() || answered->response.status == 404) return Dispatch();
    Parse();
}

void Connection::Dispatch() {
    Enter(Phase::Handling);
    const bool is_whole = parser_->is_done();
    Request request = parser_->Take();
    // A request without its whole body reaches the handler with none. The connection must end
    // after the answer, because the rest of the body would be read as the next request.
    if (!is_whole) request.body = {};
    BodyBudget::Share share = parser_->TakeShare();
    keep_alive_ = is_whole && parser_->keep_alive();
    http11_ = parser_->IsHttp11();
    parser_.reset();
    request.peer = peer_;
    request.peerPort = peer_port_;
    request.tls = tls_.has_value();
    head_only_ = request.method == "HEAD";
    sent_ahead_ = false;
    hung_up_.reset();
    channel_ = std::make_shared<Answer::Channel>(network_.outbox, *this, std::move(request), std::move(share));
    const auto& core = network_.outbox->core;
    // The job holds the channel and not the connection, which may close before the handler is
    // done.
    core->workers.Post([channel = channel_] { channel->outbox->core->Run(channel); });
}

void Connection::Refuse(int status, std::string_view text) {
    // Output such as "100 Continue" may be half written. `head_` is in use then, and no second
    // answer can begin.
    if (sending_) return Close();
    Enter(Phase::Replying);
    parser_.reset();  // frees the request body while the connection lingers
    keep_alive_ = false;
    head_only_ = false;
    Response response;
    response.status = status;
    response.headers.Add("Content-Type", "text/plain; charset=utf-8");
    response.body = text.empty() ? StatusText(status) : text;
    response.body += '\n';
    ComposeHead(response, response.body.size());
    head_ += response.body;
    if (Send()) OnSent();
}

void Connection::Deliver() {
    Guard([this] {
        if (phase_ == Phase::Asking) return OnAsked();
        if (phase_ == Phase::Streaming) return PumpStream();
        // News for any other phase comes too late and is dropped.
        if (phase_ != Phase::Handling) return;
        const Response& response = channel_->response;
        if (channel_->pipe && !(response.file && head_only_)) {
            Enter(Phase::Streaming);
            // Set for files alone: the bytes still to send. Without it, the length of a stream is
            // unknown.
            if (response.file) unsent_ = response.file->size;
            ComposeHead(response, unsent_);
            // The head waits in `head_` and leaves together with the first piece of the file.
            if (unsent_) return ReadFile();
            WatchClient();
            return PumpStream();
        }
        Enter(Phase::Replying);
        body_ = response.constant.value_or(response.body);
        // The length is taken before the body is dropped, so HEAD reports the size that GET would
        // send.
        ComposeHead(response, response.file ? response.file->size : body_.size());
        if (head_only_ || !HasBody(response.status)) body_ = {};
        if (body_.size() <= kSmallBody) {
            head_ += body_;
            body_ = {};
        }
        if (Send()) OnSent();
    });
}

void Connection::ComposeHead(const Response& response, std::optional<std::uint64_t> length) {
    using boost::beast::iequals;
    const auto out = std::back_inserter(head_);
    fmt::format_to(out, "HTTP/1.1 {} {}\r\n", response.status, StatusText(response.status));
    for (const auto& [name, value] : response.headers.Fields()) {
        // A handler can end the connection this way but can't keep it open against the client's
        // wish.
        if (iequals(name, "Connection")) keep_alive_ = keep_alive_ && !iequals(value, "close");
        // The server sets the headers that frame the body, not the handler.
        if (iequals(name, "Connection") || iequals(name, "Content-Length") || iequals(name, "Transfer-Encoding"))
            continue;
        AppendClean(head_, name);
        head_ += ": ";
        AppendClean(head_, value);
        head_ += "\r\n";
    }
    fmt::format_to(out, "Date: {}\r\n", network_.Date());
    if (length && HasBody(response.status)) fmt::format_to(out, "Content-Length: {}\r\n", *length);
    // Without a known length, HTTP/1.1 marks the end by a last chunk. An older client learns it
    // from the closing of the connection, hence the next line.
    if (!length && http11_) head_ += "Transfer-Encoding: chunked\r\n";
    if (!length && !http11_) keep_alive_ = false;
    if (network_.Finishing()) keep_alive_ = false;
    if (!keep_alive_) head_ += "Connection: close\r\n";
    else if (!http11_) head_ += "Connection: keep-alive\r\n";
    head_ += "\r\n";
}

void Connection::PumpStream() {
    // `GoOnSending` calls this again when the present output is out, and what has gathered by then
    // is taken in one go.
    if (sending_) return;
    const Pipe::Pieces pieces = channel_->pipe->Take();
    last_ = pieces.last;
    if (unsent_) {
        // Only the end of the connection tells the client that the rest of a file is missing.
        if (pieces.last) return Close();
        if (pieces.bytes.empty()) return;
        *unsent_ -= pieces.bytes.size();
        last_ = *unsent_ == 0;
    }
    const bool chunked = http11_ && !unsent_;
    if (!head_only_ && !chunked) head_ += pieces.bytes;
    // Chunk sizes are hexadecimal: 26 bytes are announced as "1a". An empty piece is left out,
    // since a chunk of size 0 would end the body.
    if (!head_only_ && chunked) {
        if (!pieces.bytes.empty())
            fmt::format_to(std::back_inserter(head_), "{:x}\r\n{}\r\n", pieces.bytes.size(), pieces.bytes);
        if (last_) head_ += "0\r\n\r\n";
    }
    if (Send()) OnSent();
}

void Connection::ReadFile() {
    // Of a file of 100000 bytes with 40000 unsent, the next piece starts at 60000. `OnSent` asks
    // for it once the previous one is out, so pieces don't pile up for a slow client.
    const std::uint64_t offset = channel_->response.file->size - *unsent_;
    network_.outbox->core->workers.Post([channel = channel_, offset] { channel->ReadFile(offset); });
}

// True means that all is out and the caller must go on with `OnSent`. False means that a callback
// will do so, or that the connection is closed.
bool Connection::Send() {
    sending_ = true;
    while (sent_ < head_.size() + body_.size()) {
        // With a head of 200 bytes, a body of 10000 and 500 sent, the head's part is empty and the
        // body's begins at 300.
        const std::size_t in_head = std::min(sent_, head_.size());
        const std::array<asio::const_buffer, 2> rest{asio::buffer(head_) + in_head,
                                                     asio::buffer(body_) + (sent_ - in_head)};
        if (tls_) {
            // Takes one buffer per write, so the head goes first and the body follows in later
            // rounds.
            tls_->async_write_some(rest[0].size() > 0 ? rest[0] : rest[1], Bound([this](Code error, std::size_t size) {
                                       if (error) return Close();
                                       Progress(size);
                                       GoOnSending();
                                   }));
            return false;
        }
        Code error;
        const std::size_t size = socket_.write_some(rest, error);
        if (error == asio::error::would_block) {
            socket_.async_wait(Network::Socket::wait_write, Bound([this](Code error, std::size_t) {
                                   if (error) return Close();
                                   GoOnSending();
                               }));
            return false;
        }
        if (error) {
            Close();
            return false;
        }
        Progress(size);
    }
    sending_ = false;
    head_.clear();
    body_ = {};
    sent_ = 0;
    return true;
}

void Connection::Progress(std::size_t sent) {
    sent_ += sent;
    // The write limit runs from the last bytes that were accepted, so a slow client may take long
    // as long as it keeps reading.
    progress_ = Clock::now();
}

void Connection::GoOnSending() {
    if (!Send()) return;
    OnSent();
    // `OnSent` may have changed the phase, so it is looked at afterwards.
    if (phase_ == Phase::Streaming) PumpStream();  // what came meanwhile
}

void Connection::OnSent() {
    if (phase_ == Phase::Reading) return Read();  // that was "100 Continue"
    if (phase_ == Phase::Replying || last_) NextRequest();
    else if (unsent_) ReadFile();
}

void Connection::NextRequest() {
    last_ = false;
    unsent_.reset();
    if (const auto answered = std::exchange(channel_, nullptr)) {
        answered->connection = nullptr;
        // Frees the response now, even if a worker still holds the channel.
        answered->response = {};
    }
    if (!keep_alive_ || network_.Finishing()) return Leave();
    // Keeps an idle connection from holding the memory of one large request or answer.
    if (input_.size() == 0 && input_.capacity() > kLargeRead) input_.shrink_to_fit();
    if (head_.capacity() > kLargeRead) head_.shrink_to_fit();
    Enter(Phase::Idle);
    // The next request may be in the buffer already; if not, `Parse` goes on to read.
    Parse();
}

// Closing at once would reset the connection while the client still sends, and it might lose the answer.
void Connection::Leave() {
    Enter(Phase::Leaving);
    // The result of the TLS goodbye is ignored, and the sending side of the socket is shut down in
    // any case.
    const auto say_goodbye = [this](Code, std::size_t) {
        Code error;
        socket_.shutdown(Network::Socket::shutdown_send, error);
        if (error) return Close();
        Discard();
    };
    if (tls_) tls_->async_shutdown(Bound(say_goodbye));
    else say_goodbye({}, 0);
}

void Connection::Discard() {
    // Reads from the bare socket even under TLS, as nobody needs the content. It goes on until the
    // client closes or `Check` runs out of patience.
    socket_.async_read_some(asio::buffer(network_.waste), Bound([this](Code error, std::size_t) {
                                if (error) return Close();
                                progress_ = Clock::now();
                                Discard();
                            }));
}

void Connection::Close() {
    if (phase_ == Phase::Closed) return;
    // Until the answer has arrived here it belongs to the thread that writes it, and is ended on arrival. The channel
    // is kept: a pending write may still read from it.
    const bool answered = phase_ != Phase::Handling;
    // Set before the socket closes, so that cancelled callbacks and a second `Close` find it and
    // return.
    phase_ = Phase::Closed;
    if (channel_) {
        channel_->connection = nullptr;
        channel_->hasLeft = true;
        if (answered) channel_->Break();
    }
    Code ignored;
    socket_.close(ignored);
    network_.Remove(*this);
}

void Connection::Finish() {
    // Connections with a request under way may finish it; `ComposeHead` and `NextRequest` then see
    // that the network is finishing.
    if (phase_ == Phase::Opening || phase_ == Phase::Idle) Close();
}

void Connection::Check(Clock::time_point now) {
    switch (phase_) {
        case Phase::Opening:
            if (now - since_ > settings_.readLimit) Close();
            break;
        case Phase::Idle:
            if (now - since_ > settings_.idleLimit) Close();
            break;
        case Phase::Asking: break;
        case Phase::Reading: {
            // A body of which 640 KiB have arrived earns 10 s on top of the read limit. A client
            // that sends nothing for the whole read limit is refused regardless.
            const std::chrono::seconds earned(parser_->BodySize() / kMinUploadRate);
            if (now - since_ > settings_.readLimit + earned || now - progress_ > settings_.readLimit) Refuse(408);
            break;
        }
        case Phase::Handling:
        case Phase::Streaming:
            if (sending_ && now - progress_ > settings_.writeLimit) return Close();
            // While a file goes out, the client's end isn't looked for here: it may have closed
            // its side and still be reading.
            if (unsent_) break;
            if (hung_up_ && now - *hung_up_ > kHalfOpen) return Close();
            // Once the client has sent data ahead, the socket stays readable and a wait would fire
            // at once, so the end is looked for at each check instead.
            if (hung_up_ || sent_ahead_) LookForEnd();
            else WatchClient();
            break;
        case Phase::Replying:
            if (now - progress_ > settings_.writeLimit) Close();
            break;
        case Phase::Leaving:
            if (now - progress_ > kLingerTimeout || now - since_ > kMaxLingerTime) Close();
            break;
        case Phase::Closed: break;
    }
}

void Connection::WatchClient() {
    // Both `Deliver` and `Check` come here; the flag keeps a single wait pending.
    if (watching_) return;
    watching_ = true;
    socket_.async_wait(Network::Socket::wait_read, Bound([this](Code error, std::size_t) {
                           watching_ = false;
                           if (!error && (phase_ == Phase::Handling || phase_ == Phase::Streaming)) LookForEnd();
                       }));
}

void Connection::LookForEnd() {
    // The timeout of 0 makes this a mere look. Unlike a read, it tells the end of the client's
    // side even when unread data lies before it.
    pollfd look{socket_.native_handle(), POLLRDHUP, 0};
    ::poll(&look, 1, 0);
    const bool reset = look.revents & (POLLERR | POLLHUP);
    const bool ended = look.revents & POLLRDHUP;
    // A client that only reads on may still get a whole file. One that has gone shows by the next write.
    if (reset || (ended && phase_ == Phase::Streaming && !unsent_)) return Close();
    // While the handler works, an ended side is only noted: the handler can see it in `hasLeft`,
    // and `Check` closes a second later unless the answer has begun a new phase.
    if (ended && !hung_up_) {
        hung_up_ = Clock::now();
        channel_->hasLeft = true;
    }
    if (!ended) sent_ahead_ = true;
}

}  // namespace http
