/*
 * Talks to a server on the loopback address over a blocking socket, with or without TLS, and
 * leaves the protocol to the test. Receive appends whatever arrives to received_, and the reading
 * methods cut their part off its front, so bytes beyond one answer wait for the next call.
 */
#pragma once

#include <arpa/inet.h>
#include <openssl/ssl.h>
#include <sys/socket.h>
#include <unistd.h>

#include <chrono>
#include <memory>
#include <string>
#include <string_view>
#include <utility>

namespace http {

// A raw client for tests: sends any bytes and shows what comes back.
class TestClient {
public:
    explicit TestClient(std::uint16_t port, bool tls = false) : socket_(::socket(AF_INET, SOCK_STREAM, 0)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        address.sin_port = htons(port);
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        connected_ = ::connect(socket_, reinterpret_cast<sockaddr*>(&address), sizeof address) == 0;
        // A silent server makes a read or write fail after 10 seconds instead of hanging the test.
        const timeval limit{10, 0};
        ::setsockopt(socket_, SOL_SOCKET, SO_RCVTIMEO, &limit, sizeof limit);
        ::setsockopt(socket_, SOL_SOCKET, SO_SNDTIMEO, &limit, sizeof limit);
        if (!tls) return;
        // The default client context doesn't verify the peer, so a self-signed certificate passes.
        context_.reset(SSL_CTX_new(TLS_client_method()));
        tls_.reset(SSL_new(context_.get()));
        SSL_set_fd(tls_.get(), socket_);
        connected_ = SSL_connect(tls_.get()) == 1;
    }
    // The -1 keeps the moved-from client's destructor from closing the socket that this one now
    // owns.
    TestClient(TestClient&& other) noexcept
        : socket_(std::exchange(other.socket_, -1)),
          connected_(other.connected_),
          context_(std::move(other.context_)),
          tls_(std::move(other.tls_)),
          received_(std::move(other.received_)) {}
    ~TestClient() { Close(); }

    bool Connected() const { return connected_; }
    void Close() {
        // Sends the TLS close notice without waiting for the server's; a second Close finds
        // nothing left to do.
        if (tls_) SSL_shutdown(tls_.get());
        tls_.reset();
        if (socket_ >= 0) ::close(std::exchange(socket_, -1));
    }
    // Resets the connection, like a program that crashed.
    void Reset() {
        // With a linger time of zero, close drops unsent data and sends RST instead of FIN.
        const linger at_once{1, 0};
        ::setsockopt(socket_, SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
        Close();
    }
    void EndSending() { ::shutdown(socket_, SHUT_WR); }

    bool Send(std::string_view bytes) {
        while (!bytes.empty()) {
            // MSG_NOSIGNAL turns a write to a closed connection into an error instead of a SIGPIPE
            // that would end the test.
            const auto sent = tls_ ? SSL_write(tls_.get(), bytes.data(), static_cast<int>(bytes.size()))
                                   : ::send(socket_, bytes.data(), bytes.size(), MSG_NOSIGNAL);
            if (sent <= 0) return false;
            bytes.remove_prefix(static_cast<std::size_t>(sent));
        }
        return true;
    }

    // Reads until the text has come and returns everything up to its end; less when the connection ends before.
    std::string ReadUntil(std::string_view end) {
        // The whole buffer is searched each time, so an end that is split between two reads is
        // found.
        std::size_t found;
        while ((found = received_.find(end)) == std::string::npos)
            if (!Receive()) return std::exchange(received_, {});
        return Cut(found + end.size());
    }
    // One answer with a Content-Length.
    std::string ReadAnswer() {
        std::string answer = ReadUntil("\r\n\r\n");
        const auto length = answer.find("Content-Length: ");
        if (length == std::string::npos) return answer;
        // The header's name, colon and space take 16 characters; for "Content-Length: 42" stoul
        // reads 42 and stops at the line break.
        const std::size_t size = std::stoul(answer.substr(length + 16));
        // ReadUntil has cut off the head, so received_ now starts with the body.
        while (received_.size() < size)
            if (!Receive()) break;
        return answer + Cut(std::min(size, received_.size()));
    }
    std::string ReadAll() {
        // Ends when the server closes the connection or the receive timeout strikes.
        while (Receive()) {
        }
        return std::exchange(received_, {});
    }

private:
    bool Receive() {
        char bytes[16 << 10];
        const auto size = tls_ ? SSL_read(tls_.get(), bytes, sizeof bytes) : ::recv(socket_, bytes, sizeof bytes, 0);
        if (size <= 0) return false;
        received_.append(bytes, static_cast<std::size_t>(size));
        return true;
    }
    std::string Cut(std::size_t size) {
        std::string front = received_.substr(0, size);
        received_.erase(0, size);
        return front;
    }

    struct Free {
        void operator()(SSL_CTX* context) const { SSL_CTX_free(context); }
        void operator()(SSL* tls) const { SSL_free(tls); }
    };
    int socket_;
    bool connected_ = false;
    std::unique_ptr<SSL_CTX, Free> context_;
    std::unique_ptr<SSL, Free> tls_;
    std::string received_;
};

}  // namespace http
