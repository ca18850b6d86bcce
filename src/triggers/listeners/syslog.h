#pragma once

#include "triggers/listeners/port.h"
#include "triggers/listeners/transport.h"

namespace state {
class Membership;
}

namespace triggers {

// Syslog messages that come to a TCP or UDP port of the workflow's own, as far as they pass its filters.
class Syslog final : public Transport {
public:
    explicit Syslog(state::Membership& membership) : membership_(membership) {}

    std::optional<PortAddress> PortOf(const Target& target) const override;
    void Check(const Target& target, const std::optional<PortAddress>& current) override;
    void Listen(Listener& listener) override;

private:
    state::Membership& membership_;
};

// Why these settings name no port; "" when they do.
std::string_view ProblemOfSyslogPort(std::string_view protocol, std::int64_t port);

}  // namespace triggers
