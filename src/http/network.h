#pragma once

#include <boost/asio/executor_work_guard.hpp>
#include <boost/asio/io_context.hpp>
#include <boost/asio/ip/tcp.hpp>
#include <boost/asio/ssl/context.hpp>
#include <boost/asio/steady_timer.hpp>

#include <array>
#include <ctime>
#include <functional>
#include <list>
#include <memory>
#include <string>

#include "http/channel.h"

namespace http {

// One network thread: its event loop and the connections that never leave it.
class Network {
public:
    using Socket = boost::asio::ip::tcp::socket;

    Network(std::shared_ptr<Core> core, boost::asio::ssl::context* tls);
    ~Network();

    // The thread's work; returns when Finish was called and no connection is left.
    void Run();

    // These may be called from any thread.
    void Accept(Socket socket);
    void DeliverSoon();
    void Finish();  // closes idle connections in a moment, the others after their present answer
    void Abort();   // closes all connections

    // These belong to the thread.
    void Remove(const Connection& connection);
    bool Finishing() const { return finishing_; }
    std::string_view Date();

    boost::asio::io_context context{1};
    boost::asio::ssl::context* const tls;
    const std::shared_ptr<Outbox> outbox;
    std::array<char, 16 << 10> waste;  // receives input that is discarded

private:
    void ForEach(const std::function<void(Connection&)>& visit);
    void SweepLater();

    boost::asio::executor_work_guard<boost::asio::io_context::executor_type> work_;
    boost::asio::steady_timer sweep_;
    boost::asio::steady_timer last_requests_;
    std::list<std::shared_ptr<Connection>> connections_;
    bool finishing_ = false;
    std::time_t date_time_ = 0;
    std::string date_;
};

}  // namespace http
