#pragma once

#include <cstdint>
#include <string>

#include "accounts/page.h"
#include "triggers/listeners/port.h"
#include "triggers/listeners/transport.h"

namespace state {
class Membership;
}

namespace triggers {

// The port of a workflow that a TCP or UDP client starts, for the list of them. The row follows the workflow.
struct Socket {
    std::int64_t id = 0;
    std::int64_t workflowId = 0;
    std::string name;    // of the workflow
    std::string events;  // of "Connect", "Data" and "Close" those that start a run, joined by "/"
    std::string host;    // "" is every address
    std::string port;
    std::string type;  // "tcp" or "udp"
    std::int64_t bufferSize = 0;
    std::string executeIp;
    bool enabled = false;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table();
};
BOOST_DESCRIBE_STRUCT(Socket, (),
                      (id, workflowId, name, events, host, port, type, bufferSize, executeIp, enabled, createAt,
                       updateAt))

// Which ports a list shows; an empty text doesn't narrow it.
struct SocketFilter {
    std::string project;  // required
    std::string name;     // all three as a part, in any case
    std::string host;
    std::string port;
    std::int64_t limit = 0;
    std::int64_t offset = 0;
};
// Newest first.
accounts::Page<Socket> GetSocketList(storage::Databases& databases, const SocketFilter& filter);

// Raw traffic at a TCP or UDP port of the workflow's own: each connection, each piece of bytes and each end may start a
// run. There is no framing, and no answer.
class Sockets final : public Transport {
public:
    explicit Sockets(state::Membership& membership) : membership_(membership) {}

    std::optional<PortAddress> PortOf(const Target& target) const override;
    void Check(const Target& target, const std::optional<PortAddress>& current) override;
    void Write(storage::Connection& connection, const workflows::Change& change) override;
    void Listen(Listener& listener) override;

private:
    state::Membership& membership_;
};

}  // namespace triggers
