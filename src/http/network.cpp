/*
 * Runs one event loop and owns the list of connections served on it. Accept, DeliverSoon, Finish
 * and Abort post their work to the loop, so connections_ and finishing_ are touched only by its
 * handlers and need no lock. A periodic sweep runs while there are connections. Finish releases
 * the work guard, and Run returns once no handlers or timers are left.
 */
#include "http/network.h"

#include <boost/asio/post.hpp>

#include <ctime>

#include "base/log/log.h"
#include "http/connection.h"

namespace http {

namespace {

// Timeouts need no precision, so one periodic sweep of all connections replaces a timer for each operation.
constexpr std::chrono::milliseconds kSweepInterval{200};
// At the end, a request may be on its way on a connection that seems idle.
constexpr std::chrono::milliseconds kLastRequests{100};

}  // namespace

Network::Network(std::shared_ptr<Core> core, boost::asio::ssl::context* tls)
    : tls(tls),
      outbox(std::make_shared<Outbox>(std::move(core), *this)),
      work_(context.get_executor()),
      sweep_(context),
      last_requests_(context) {}

Network::~Network() { outbox->Close(); }

void Network::Run() {
    // An exception from a handler leaves run() but doesn't stop the context, so it is logged and
    // the loop entered again.
    for (;;) {
        try {
            context.run();
            return;
        } catch (const std::exception& error) {
            base::log::Error("network thread: {}", error.what());
        }
    }
}

void Network::Accept(Socket socket) {
    boost::asio::post(context, [this, socket = std::move(socket)]() mutable {
        if (finishing_) return;
        const auto connection = std::make_shared<Connection>(*this, std::move(socket));
        // The place must be set before Start, because Remove erases by it.
        connection->place = connections_.insert(connections_.end(), connection);
        // Only the first connection starts the sweep. If a wait is still pending from earlier
        // connections, setting the new expiry cancels it, so two sweeps don't run side by side.
        if (connections_.size() == 1) SweepLater();
        connection->Start();
    });
}

void Network::Remove(const Connection& connection) {
    connections_.erase(connection.place);
    if (!finishing_ || !connections_.empty()) return;
    // A pending timer would keep Run from returning until it expired.
    sweep_.cancel();
    last_requests_.cancel();
}

void Network::ForEach(const std::function<void(Connection&)>& visit) {
    // The iterator moves on before the visit, and a list keeps it valid when the visited
    // connection is erased. A visit must not remove the following one.
    for (auto next = connections_.begin(); next != connections_.end();) {
        const std::shared_ptr<Connection> connection = *next++;  // it may remove itself
        visit(*connection);
    }
}

void Network::SweepLater() {
    sweep_.expires_after(kSweepInterval);
    sweep_.async_wait([this](boost::system::error_code error) {
        if (error || connections_.empty()) return;
        const auto now = Connection::Clock::now();
        ForEach([&](Connection& connection) { connection.Check(now); });
        if (!connections_.empty()) SweepLater();
    });
}

void Network::DeliverSoon() {
    boost::asio::post(context, [this] {
        // The connection is looked up only here, on the network thread; a channel that no longer
        // has one is broken instead.
        for (const auto& channel : outbox->TakeAll()) {
            if (channel->connection) channel->connection->Deliver();
            else channel->Break();
        }
    });
}

void Network::Finish() {
    boost::asio::post(context, [this] {
        finishing_ = true;
        work_.reset();
        last_requests_.expires_after(connections_.empty() ? std::chrono::milliseconds(0) : kLastRequests);
        last_requests_.async_wait([this](boost::system::error_code) {
            ForEach([](Connection& connection) { connection.Finish(); });
            // Connections that went before finishing_ was set left the sweep's timer running, so
            // it is cancelled here too.
            if (connections_.empty()) sweep_.cancel();
        });
    });
}

// Leaves finishing_ and the work guard alone, so this by itself doesn't end Run.
void Network::Abort() {
    boost::asio::post(context, [this] { ForEach([](Connection& connection) { connection.Close(); }); });
}

std::string_view Network::Date() {
    const std::time_t now = std::time(nullptr);
    // The text is formatted at most once per second of clock time. The view points into date_,
    // which a later call may overwrite.
    if (now != date_time_) {
        date_time_ = now;
        std::tm parts{};
        gmtime_r(&now, &parts);
        char text[40];
        date_.assign(text, std::strftime(text, sizeof text, "%a, %d %b %Y %H:%M:%S GMT", &parts));
    }
    return date_;
}

}  // namespace http
