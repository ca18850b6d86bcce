/*
 * Runs the listening port and the network threads. The acceptor lives on the first thread's event
 * loop and deals new sockets out to all networks in turn; from then on a connection stays with its
 * network. The calls go Listen, then Start, and the destructor ends everything in a strict order:
 * port, idle connections, pending answers, threads, handlers. Work on the acceptor after Start is
 * posted to the first thread, so it needs no lock.
 */
#include "http/server.h"

#include <fmt/format.h>

#include <boost/asio/ip/v6_only.hpp>
#include <boost/asio/post.hpp>

#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

#include "base/error.h"
#include "base/log/log.h"
#include "http/network.h"

namespace http {

namespace asio = boost::asio;
using asio::ip::tcp;
using Code = boost::system::error_code;
using namespace std::chrono_literals;

namespace {

constexpr auto kShutdownGrace = 2s;
constexpr auto kAcceptPause = 100ms;

// Returns null, which means plain HTTP, unless both files are set. A file that can't be used
// throws and so stops the construction of the server, while an expired certificate only gives a
// warning.
std::unique_ptr<asio::ssl::context> LoadCertificate(const Settings& settings) {
    if (settings.certificateFile.empty() || settings.keyFile.empty()) return nullptr;
    auto tls = std::make_unique<asio::ssl::context>(asio::ssl::context::tls_server);
    tls->set_options(asio::ssl::context::default_workarounds | asio::ssl::context::no_sslv2 |
                     asio::ssl::context::no_sslv3 | asio::ssl::context::no_tlsv1 | asio::ssl::context::no_tlsv1_1);
    // OpenSSL then gives back the buffers of connections that are idle, which saves memory when
    // many are open.
    SSL_CTX_set_mode(tls->native_handle(), SSL_MODE_RELEASE_BUFFERS);
    Code error;
    // Holds the name of the file being loaded, so the error below names the right one of the two.
    std::string file = settings.certificateFile;
    tls->use_certificate_chain_file(file, error);
    if (!error) {
        file = settings.keyFile;
        tls->use_private_key_file(file, asio::ssl::context::pem, error);
    }
    if (error) throw base::Error(base::codes::kInternal, "can't use the HTTPS file " + file + ": " + error.message());
    if (X509_cmp_current_time(X509_get0_notAfter(SSL_CTX_get0_certificate(tls->native_handle()))) < 0)
        base::log::Warning("The HTTPS certificate in {} has expired, so browsers refuse it", settings.certificateFile);
    return tls;
}

// Opens the port for both kinds of addresses, or for IPv4 alone where the machine has no IPv6.
Code OpenPort(tcp::acceptor& acceptor, std::uint16_t port) {
    Code error;
    for (const auto& protocol : {tcp::v6(), tcp::v4()}) {
        Code ignored;
        // The acceptor may still be open from the previous protocol or from a port that Listen
        // tried before.
        acceptor.close(ignored);
        acceptor.open(protocol, error);
        // Lets the one IPv6 socket take IPv4 clients too.
        if (!error && protocol == tcp::v6()) acceptor.set_option(asio::ip::v6_only(false), error);
        if (!error) acceptor.set_option(tcp::acceptor::reuse_address(true), error);
        if (!error) acceptor.bind({protocol, port}, error);
        if (!error) acceptor.listen(asio::socket_base::max_listen_connections, error);
        // These two errors concern the port and not the protocol. Going on to IPv4 could hide the
        // cause that Listen reports.
        if (!error || error == asio::error::address_in_use || error == asio::error::access_denied) break;
    }
    return error;
}

std::string WhyClosed(const Code& error) {
    if (error == asio::error::address_in_use) return "is in use";
    if (error == asio::error::access_denied)
        return "is closed to this system user (a service needs AmbientCapabilities=CAP_NET_BIND_SERVICE for it)";
    return "can't be opened (" + error.message() + ")";
}

}  // namespace

// The order of the members matters: tls is loaded from the settings that core already owns, and
// acceptor and pause are destroyed before the networks whose event loops they use.
struct Server::State {
    State(Settings settings, base::Workers& workers, Handler handler)
        : core(std::make_shared<Core>(std::move(settings), workers, std::move(handler))),
          tls(LoadCertificate(core->settings)) {
        for (int i = 0; i < std::max(core->settings.networkThreads, 1); i++)
            networks.push_back(std::make_unique<Network>(core, tls.get()));
        acceptor.emplace(networks[0]->context);
        pause.emplace(networks[0]->context);
    }

    // Runs on the first network thread and distributes the connections round-robin.
    void AcceptNext() {
        // With three networks the turns go 0, 1, 2, 0. The socket is created on the chosen
        // network's loop, but the callback runs on the acceptor's.
        Network& network = *networks[turn++ % networks.size()];
        acceptor->async_accept(network.context, [this, &network](Code error, tcp::socket socket) {
            if (!acceptor->is_open()) return;
            if (!error) network.Accept(std::move(socket));
            // An aborted connection is one client's matter, so the next accept follows at once.
            // Other errors would repeat immediately, hence the pause.
            if (!error || error == asio::error::connection_aborted) return AcceptNext();
            // Most likely there are too many open files; the clients wait in the listen backlog.
            if (!std::exchange(failing, true)) base::log::Error("can't accept connections: {}", error.message());
            pause->expires_after(kAcceptPause);
            pause->async_wait([this](Code stopped) {
                if (!stopped && acceptor->is_open()) AcceptNext();
            });
        });
    }

    // May be called twice, as by StopAccepting and then the destructor: the second time accept
    // fails on the closed port and the loop ends.
    void StopAccepting() {
        asio::post(networks[0]->context, [this] {
            Code ignored;
            // Closing the port resets the connections that still wait to be accepted.
            acceptor->non_blocking(true, ignored);
            // The bound keeps a steady stream of new clients from holding up the closing.
            for (int left = asio::socket_base::max_listen_connections; left > 0; --left) {
                Network& network = *networks[turn++ % networks.size()];
                Code none_waits;
                tcp::socket socket = acceptor->accept(network.context, none_waits);
                if (none_waits) break;
                network.Accept(std::move(socket));
            }
            // Also ends the pending async_accept, whose callback then finds the port closed and
            // starts no other.
            acceptor->close(ignored);
            pause->cancel();
        });
    }

    void Run(Network& network) {
        network.Run();
        std::lock_guard lock(mutex);
        at_work--;
        ended.notify_all();
    }

    std::shared_ptr<Core> core;
    std::unique_ptr<asio::ssl::context> tls;
    std::vector<std::unique_ptr<Network>> networks;
    std::optional<tcp::acceptor> acceptor;
    std::optional<asio::steady_timer> pause;
    std::size_t turn = 0;
    bool failing = false;

    std::mutex mutex;
    std::condition_variable ended;
    // Threads still inside Network::Run, guarded by mutex; the destructor waits for 0.
    std::size_t at_work = 0;
    std::vector<std::thread> threads;
};

Server::Server(Settings settings, base::Workers& workers, Handler handler)
    : state_(std::make_unique<State>(std::move(settings), workers, std::move(handler))) {}

std::uint16_t Server::Listen(std::uint16_t port, std::uint16_t from, std::uint16_t to) {
    tcp::acceptor& acceptor = *state_->acceptor;
    const Code error = OpenPort(acceptor, port);
    if (!error) return acceptor.local_endpoint().port();
    // An int, because a 16-bit counter would wrap from 65535 to 0 and never pass a `to` of 65535.
    // The error of the first port is kept for the message.
    for (int other = from; from != 0 && other <= to; other++) {
        if (OpenPort(acceptor, static_cast<std::uint16_t>(other))) continue;
        base::log::Warning("Port {} {}, switching to port {}", port, WhyClosed(error), other);
        return static_cast<std::uint16_t>(other);
    }
    throw base::Error(base::codes::kInternal, fmt::format("port {} {}", port, WhyClosed(error)));
}

void Server::Start() {
    state_->AcceptNext();
    // Set before the first thread exists, since each thread subtracts itself when it ends.
    state_->at_work = state_->networks.size();
    for (auto& network : state_->networks)
        state_->threads.emplace_back([this, &network] {
            pthread_setname_np(pthread_self(), "network");
            state_->Run(*network);
        });
}

void Server::StopAccepting() { state_->StopAccepting(); }

// Each step relies on the one before. Connections get the grace period to finish, Abort closes the
// rest so that the threads can be joined, and only when no network thread runs are the outboxes
// closed and the handlers ended. If Start was never called, at_work is 0 and nothing waits.
Server::~Server() {
    state_->StopAccepting();
    // After the last connection has been accepted.
    asio::post(state_->networks[0]->context, [this] {
        for (auto& network : state_->networks) network->Finish();
    });
    {
        std::unique_lock lock(state_->mutex);
        state_->ended.wait_for(lock, kShutdownGrace, [this] { return state_->at_work == 0; });
    }
    for (auto& network : state_->networks) network->Abort();
    for (auto& thread : state_->threads) thread.join();
    for (auto& network : state_->networks) network->outbox->Close();
    state_->core->EndHandlers();
}

}  // namespace http
