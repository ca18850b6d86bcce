#pragma once

#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl/stream.hpp>
#include <boost/beast/core/flat_buffer.hpp>

#include <chrono>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "http/network.h"
#include "http/parser.h"

namespace http {

// One client: reads a request, hands it to a worker, sends the answer, and so on. Everything here happens on its
// network thread. The next request is read when the present one has been answered.
class Connection : public std::enable_shared_from_this<Connection> {
public:
    using Clock = std::chrono::steady_clock;

    Connection(Network& network, Network::Socket socket);

    void Start();
    void Deliver();                     // the channel has an answer, or pieces of one
    void Check(Clock::time_point now);  // time limits and clients that have gone; called a few times a second
    void Finish();                      // closes when no request is being answered
    void Close();

    std::list<std::shared_ptr<Connection>>::iterator place;  // in its network's list

private:
    using Code = boost::system::error_code;
    enum class Phase {
        Opening,    // TLS or not?
        Idle,       // between two requests
        Reading,    // a request has begun
        Asking,     // a worker looks whether somebody takes its body
        Handling,   // a worker has it
        Streaming,  // pieces of the answer come and go
        Replying,   // the rest of the answer is on its way
        Leaving,    // all is sent; lingers so that the client can read it
        Closed,
    };

    // A completion handler that keeps the connection alive and does nothing after Close.
    template <class Call>
    auto Bound(Call call);
    // Closes the connection when the call throws.
    template <class Call>
    void Guard(Call call);

    void Enter(Phase phase);
    void ChooseProtocol();
    void Read();
    void Parse();
    void AskWhoTakes();
    void OnAsked();
    void Dispatch();
    void Refuse(int status, std::string_view text = {});

    void ComposeHead(const Response& response, std::optional<std::uint64_t> length);
    void PumpStream();
    void ReadFile();
    // Sends head_ and body_. True when all went out at once; otherwise OnSent follows later.
    bool Send();
    void GoOnSending();
    void Progress(std::size_t sent);
    void OnSent();
    void NextRequest();
    void Leave();
    void Discard();

    void WatchClient();
    void LookForEnd();

    Network& network_;
    const Settings& settings_;
    Network::Socket socket_;
    std::optional<boost::asio::ssl::stream<Network::Socket&>> tls_;
    std::string peer_;
    int peer_port_ = 0;
    bool loopback_ = false;

    Phase phase_ = Phase::Opening;
    Clock::time_point since_;     // when the current phase began
    Clock::time_point progress_;  // when bytes last went in or out

    boost::beast::flat_buffer input_;
    std::optional<Parser> parser_;
    bool continued_ = false;
    bool asked_ = false;

    std::shared_ptr<Answer::Channel> channel_;
    bool keep_alive_ = false;
    bool http11_ = true;
    bool head_only_ = false;

    std::string head_;       // and small bodies
    std::string_view body_;  // in channel_->response, or constant
    std::size_t sent_ = 0;
    bool sending_ = false;
    bool last_ = false;                    // the end of the stream is in head_
    std::optional<std::uint64_t> unsent_;  // of a response whose body is a file

    bool watching_ = false;
    bool sent_ahead_ = false;  // the client has sent more, which hides the end of its stream from `watching_`
    std::optional<Clock::time_point> hung_up_;
};

}  // namespace http
