/*
 * Receives syslog messages at a TCP or UDP port and starts runs for those that pass the workflow's
 * filters. The reader cuts a TCP stream into lines and takes each UDP datagram as one message;
 * each text is then parsed, filtered and gathered as JSON until the round ends. A check before
 * listening is strict about the settings, while listening itself puts up with a pattern that can't
 * be used. The filters must outlive the reader, which holds them by reference.
 */
#include "triggers/listeners/syslog.h"

#include <fmt/format.h>
#include <re2/re2.h>

#include <algorithm>
#include <utility>
#include <vector>

#include "base/error.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "base/text/values.h"
#include "engine/node.h"
#include "state/membership.h"
#include "triggers/listeners/listener.h"
#include "triggers/listeners/syslog_message.h"

namespace triggers {
namespace {

constexpr std::size_t kMaxMessage = 65'535;  // of a TCP line with its carriage return
constexpr std::size_t kMaxPiece = 16 << 10;  // of a stream: some hundred lines, which share a commit

// Nothing is refused here: what isn't "tcp" counts as UDP, and the port is passed on as it stands.
// Check therefore calls ProblemOfSyslogPort first. Without a host the port is open to this machine
// only.
PortAddress AddressOf(const Target& target) {
    const engine::Settings settings(target.settings);
    const std::string host = settings.Trimmed("listen_host");
    return {.protocol = base::SameIgnoringCase(settings.Trimmed("protocol"), "tcp") ? Protocol::Tcp : Protocol::Udp,
            .host = host.empty() ? "127.0.0.1" : host,
            .port = settings.Integer("listen_port")};
}

// Names between commas, of which a message has to bear one; an empty list takes all.
class NameList {
public:
    using Reader = std::string (*)(std::string_view name);

    // "Kernel, mail" is read as "Kernel", then " mail", which is trimmed. `read` turns each into
    // the spelling that parsed messages bear, here "kern" and "mail".
    NameList(std::string_view text, Reader read) {
        for (; !text.empty(); text.remove_prefix(std::min(text.find(',') + 1, text.size()))) {
            const std::string_view name = base::Trim(text.substr(0, text.find(',')));
            // An unknown name is kept as "", so a list of nothing but unknown names doesn't become
            // an empty one, which would take all.
            names_.push_back(read(name));
            if (names_.back().empty()) unknown_ = name;
            // Without this the loop would never end: npos + 1 is 0, so nothing would be removed
            // from the text.
            if (text.find(',') == text.npos) break;
        }
    }

    // The last name that means nothing, so that no message would bear it.
    const std::string& Unknown() const { return unknown_; }
    bool Takes(std::string_view name) const {
        return names_.empty() || std::ranges::find(names_, name) != names_.end();
    }

private:
    std::vector<std::string> names_;
    std::string unknown_;
};

class Filter {
public:
    // A pattern that doesn't compile throws nothing here. Quiet keeps RE2 from logging it, and the
    // error stays to be asked for with Problem.
    explicit Filter(const engine::Settings& settings)
        : facilities_(settings.Trimmed("facility_filter"), FacilityNamed),
          severities_(settings.Trimmed("severity_filter"), SeverityNamed),
          pattern_(settings.Trimmed("pattern_filter"), RE2::Quiet) {}

    // "" when the pattern can be used.
    const std::string& Problem() const { return pattern_.error(); }
    // Throws Error for what keeps it from ever taking a message. One that was stored earlier goes on as it is.
    void Check() const {
        if (!Problem().empty())
            base::ThrowInvalid("pattern_filter: " + Problem(), base::OnPages("error.pattern").With("cause", Problem()));
        for (const auto& [key, names] : {std::pair("facility_filter", &facilities_), {"severity_filter", &severities_}})
            if (!names->Unknown().empty())
                base::ThrowInvalid(fmt::format("{}: \"{}\" is no name that messages bear", key, names->Unknown()),
                                   base::OnPages("error.syslog_name").With("name", names->Unknown()));
    }
    // Both name lists must agree, and the pattern must be found anywhere in either the parsed text
    // or the raw one, so it can also aim at the header. A pattern that can't be used filters
    // nothing.
    bool Passes(const SyslogMessage& message) const {
        return facilities_.Takes(message.facility) && severities_.Takes(message.severity) &&
               (!pattern_.ok() || RE2::PartialMatch(message.message, pattern_) ||
                RE2::PartialMatch(message.rawMessage, pattern_));
    }

private:
    const NameList facilities_;
    const NameList severities_;
    const RE2 pattern_;
};

// Gathers the messages of a round, which then share a commit.
class Reader final : public PortReader {
public:
    Reader(Listener& listener, Protocol protocol, const Filter& filter)
        : listener_(listener), is_stream_(protocol == Protocol::Tcp), filter_(filter) {}

    bool Received(Peer& peer, std::string_view bytes) override {
        if (!is_stream_) {
            if (!bytes.empty()) Take(bytes, peer);
            return true;
        }
        // Each turn takes one line. With "ab" kept from before, "c\nde" gives the line "abc" and
        // leaves "de" for the next call.
        for (;;) {
            const auto end = bytes.find('\n');
            const std::string_view piece = bytes.substr(0, end);
            // Checked before anything is appended, so what is kept for a peer never exceeds the
            // limit: 65,000 kept bytes and a piece of 600 are refused. Lines completed earlier in
            // the same call stay gathered.
            if (peer.unread.size() + piece.size() > kMaxMessage) return false;
            if (end == std::string_view::npos) {
                peer.unread += piece;
                return true;
            }
            // A line that arrives in one piece is taken straight from the buffer, without a copy.
            if (peer.unread.empty()) {
                TakeLine(piece, peer);
            } else {
                // The memory is given back: most connections are silent for most of the time.
                TakeLine(std::exchange(peer.unread, {}).append(piece), peer);
            }
            bytes.remove_prefix(end + 1);
        }
    }
    // The last line may lack its line end; when nothing is left, TakeLine drops the empty text.
    void Closed(Peer& peer) override { TakeLine(peer.unread, peer); }
    bool RoundEnded() override {
        listener_.StartAllRuns(std::exchange(messages_, {}));
        return true;
    }

private:
    void TakeLine(std::string_view line, const Peer& peer) {
        // Lines may end with "\r\n", and the "\n" is already cut off. Blank lines start nothing.
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (!base::Trim(line).empty()) Take(line, peer);
    }
    void Take(std::string_view text, const Peer& peer) {
        const SyslogMessage message = ParseSyslogMessage(text, peer.address);
        // The filter comes first, so a message that is turned away is never made into JSON.
        if (filter_.Passes(message)) messages_.push_back(json::Text(json::ToValue(message), json::Escape::Html));
    }

    Listener& listener_;
    const bool is_stream_;
    const Filter& filter_;
    std::vector<std::string> messages_;
};

}  // namespace

std::string_view ProblemOfSyslogPort(std::string_view protocol, std::int64_t port) {
    if (!base::SameIgnoringCase(protocol, "tcp") && !base::SameIgnoringCase(protocol, "udp"))
        return "protocol is required, only [tcp udp] allowed";
    return port < 1 || port > 65535 ? "listen_port must be between 1 and 65535" : "";
}

std::optional<PortAddress> Syslog::PortOf(const Target& target) const { return AddressOf(target); }

// From the settings alone to the state of the machine: whether the port is taken is asked only
// once protocol, port and filters are in order.
void Syslog::Check(const Target& target, const std::optional<PortAddress>& current) {
    const engine::Settings settings(target.settings);
    const std::string protocol = settings.Trimmed("protocol");
    if (const auto problem = ProblemOfSyslogPort(protocol, settings.Integer("listen_port")); !problem.empty())
        base::ThrowInvalid(std::string(problem), protocol.empty() ? base::OnPages("mend.incomplete") : base::Reason());
    Filter(settings).Check();
    // Each process of a cluster has a port of its own, and logs when it is taken.
    if (membership_.IsAlone()) RefuseTaken(AddressOf(target), current);
}

void Syslog::Listen(Listener& listener) {
    const PortAddress address = AddressOf(listener.For());
    const Filter filter{engine::Settings(listener.For().settings)};
    // Only a warning, unlike in Check, so that a workflow stored with such a pattern still
    // listens.
    if (!filter.Problem().empty())
        base::log::Warning("[{}] workflow {} can't use its pattern, and starts without it: {}", listener.For().kind,
                           listener.For().workflowId, filter.Problem());
    Port port(address);
    listener.Ready(address.Text());
    Reader reader(listener, address.protocol, filter);
    // TCP may be read in smaller pieces, since lines are put together again, but a datagram has to
    // fit in whole: 65,536 bytes are more than its 16-bit length can state.
    port.Serve(reader, address.protocol == Protocol::Tcp ? kMaxPiece : kMaxMessage + 1, listener.StopToken(),
               [&](std::uint32_t count) { listener.Lost(count); });
}

}  // namespace triggers
