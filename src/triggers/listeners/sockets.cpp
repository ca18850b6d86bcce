/*
 * Turns the traffic at a TCP or UDP port into workflow runs. The helpers at the top read the
 * settings for the check, the stored row and the listening alike. While a port is served, the
 * reader turns connects, received bytes and ends into JSON messages, gathers them, and hands them
 * to the listener when the round ends. Apart from that, the stored rows let a project's ports be
 * searched and listed page by page.
 */
#include "triggers/listeners/sockets.h"

#include <fmt/format.h>
#include <fmt/ranges.h>

#include <algorithm>
#include <charconv>
#include <utility>
#include <vector>

#include "base/error.h"
#include "base/log/log.h"
#include "base/network/addresses.h"
#include "base/reason.h"
#include "base/text/utf8.h"
#include "engine/node.h"
#include "state/membership.h"
#include "triggers/listeners/listener.h"

namespace triggers {
namespace {

constexpr std::int64_t kDefaultBuffer = 1024;
// 1,048,576, to which BufferOf cuts down a larger setting.
constexpr std::int64_t kMaxBuffer = 1 << 20;
// A program on this machine ends the listener with it, until the workflow is changed or switched on again.
constexpr std::string_view kTerminate = "quenrift#terminate";

struct SocketData {
    // "Connect", "Data" or "Close"; `data` is empty for the first and the last.
    std::string action;
    std::string data;
    std::string addr;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
};
BOOST_DESCRIBE_STRUCT(SocketData, (), (action, data, addr))

std::vector<std::string> EventsOf(const engine::Settings& settings) {
    // UDP has no connections, so the chosen events are not even looked at.
    if (settings.Text("type") == "udp") return {"Data"};
    const std::vector<std::string> chosen = settings.Texts("events");
    std::vector<std::string> events = {"Connect", "Data", "Close"};
    // Filtering the fixed list, rather than returning the chosen one, settles the order and drops
    // unknown names and duplicates: "Close", "Other", "Connect" becomes "Connect", "Close". With
    // nothing chosen the result is empty.
    std::erase_if(events, [&](const std::string& event) { return std::ranges::find(chosen, event) == chosen.end(); });
    return events;
}

// A size below 1 counts as not set: 0 gives 1024, 500 stays 500, and 5,000,000 becomes 1,048,576.
std::int64_t BufferOf(const engine::Settings& settings) {
    const std::int64_t size = settings.Integer("buffer_size");
    return size < 1 ? kDefaultBuffer : std::min(size, kMaxBuffer);
}

// Throws Error for what is no port.
PortAddress AddressOf(const Target& target) {
    const engine::Settings settings(target.settings);
    const std::string type = settings.Text("type");
    if (type != "tcp" && type != "udp")
        base::ThrowInvalid("type is required, only [tcp udp] allowed", base::OnPages("mend.incomplete"));
    const std::string port = settings.Trimmed("port");
    PortAddress address{.protocol = type == "tcp" ? Protocol::Tcp : Protocol::Udp, .host = settings.Trimmed("host")};
    const auto read = std::from_chars(port.data(), port.data() + port.size(), address.port);
    // All the text must be read, since from_chars stops at the first other letter without an
    // error: "80a" would pass as 80. An empty text or a leading "+" is an error to it already.
    if (read.ec != std::errc() || read.ptr != port.data() + port.size() || address.port < 1 || address.port > 65535)
        base::ThrowInvalid(fmt::format("port must be between 1 and 65535, not \"{}\"", port));
    return address;
}

// Gathers the events of a round, which then share a commit.
class Reader final : public PortReader {
public:
    Reader(Listener& listener, const std::vector<std::string>& events, Protocol protocol)
        : listener_(listener),
          is_stream_(protocol == Protocol::Tcp),
          takes_connect_(Has(events, "Connect")),
          takes_data_(Has(events, "Data")),
          takes_close_(Has(events, "Close")) {}

    void Connected(Peer& peer) override {
        if (takes_connect_) Add("Connect", {}, peer);
    }
    bool Received(Peer& peer, std::string_view bytes) override {
        // Looked for before the choice of events matters, so it works for a listener that takes no
        // "Data" too. A prefix is enough, so a line end may follow.
        if (bytes.starts_with(kTerminate) && base::IsOwnAddress(peer.address)) {
            base::log::Warning("[socket] workflow {} is told by {} to listen no more", listener_.For().workflowId,
                               peer.address);
            // RoundEnded reads this flag, after it has handed over what the round gathered before
            // the command.
            is_terminated_ = true;
            return false;
        }
        if (!takes_data_) return true;
        // A datagram is complete in itself, so its bytes go out as they came and nothing is kept
        // for the next one.
        if (!is_stream_) {
            Add("Data", bytes, peer);
            return true;
        }
        // A piece of a stream may end within a letter, whose rest comes with the next one.
        const std::string text = std::exchange(peer.unread, {}).append(bytes);
        const std::string_view whole = base::WholeCharacters(text);
        // "é" is the bytes C3 A9. If a piece ends after C3, that byte waits here, and the next
        // piece, beginning with A9, completes the letter.
        peer.unread = text.substr(whole.size());
        // A piece that holds no more than the beginning of a letter makes no message yet.
        if (!whole.empty()) Add("Data", whole, peer);
        return true;
    }
    void Closed(Peer& peer) override {
        // No more bytes will complete the letter, so its beginning goes out as it is, and before
        // "Close" to keep the order. Bytes are kept only when "Data" is taken, so that needs no
        // second look.
        if (!peer.unread.empty()) Add("Data", std::exchange(peer.unread, {}), peer);
        if (takes_close_) Add("Close", {}, peer);
    }
    bool RoundEnded() override {
        // The exchange leaves an empty list for the next round, so no message is handed over
        // twice.
        listener_.StartAllRuns(std::exchange(messages_, {}));
        return !is_terminated_;
    }

private:
    static bool Has(const std::vector<std::string>& events, std::string_view event) {
        return std::ranges::find(events, event) != events.end();
    }
    void Add(std::string_view action, std::string_view bytes, const Peer& peer) {
        // The bytes are copied because the view may point into a local text of Received, which is
        // gone before the round ends.
        const SocketData event{std::string(action), std::string(bytes), peer.address};
        messages_.push_back(json::Text(json::ToValue(event), json::Escape::Html));
    }

    Listener& listener_;
    const bool is_stream_;
    const bool takes_connect_;
    const bool takes_data_;
    const bool takes_close_;
    bool is_terminated_ = false;
    std::vector<std::string> messages_;
};

}  // namespace

// The count and the selection share one condition, so `total` covers the matches beyond the page
// as well. The first four arguments must keep the order of the placeholders: project, name, host,
// port.
accounts::Page<Socket> GetSocketList(storage::Databases& databases, const SocketFilter& filter) {
    const std::string where =
        "where workflow_id in (select id from workflow where project=?) and lower(name) like lower(?) escape '!' and "
        "lower(host) like lower(?) escape '!' and port like ? escape '!'";
    const std::string name = storage::Containing(filter.name);
    const std::string host = storage::Containing(filter.host);
    const std::string port = storage::Containing(filter.port);
    return databases.Main().Read([&](storage::Connection& connection) {
        return accounts::Page<Socket>{
            .total = connection.Count<Socket>(where, filter.project, name, host, port),
            .list = connection.Select<Socket>(where + " order by id desc limit ? offset ?", filter.project, name, host,
                                              port, accounts::PageLimit(filter.limit),
                                              accounts::PageOffset(filter.offset))};
    });
}

std::optional<PortAddress> Sockets::PortOf(const Target& target) const { return AddressOf(target); }

// Wrong settings are refused in any case, as AddressOf throws; whether the port is taken matters
// only to a process that is alone.
void Sockets::Check(const Target& target, const std::optional<PortAddress>& current) {
    const PortAddress address = AddressOf(target);
    // Each process of a cluster has a port of its own, and logs when it is taken.
    if (membership_.IsAlone()) RefuseTaken(address, current);
}

// The old row goes first, whatever has changed. So a workflow that is gone, has another trigger or
// comes without a document ends up with no row, and any other with a single new one.
void Sockets::Write(storage::Connection& connection, const workflows::Change& change) {
    connection.Delete<Socket>("where workflow_id=?", change.Id());
    if (!change.after || change.after->triggerApp != "socket" || !change.document) return;
    const Target target = TargetOf(*change.after, *change.document);
    const engine::Settings settings(target.settings);
    // The port is stored as text without the check of AddressOf, so a wrong one doesn't make the
    // write fail here.
    Socket row{.workflowId = change.Id(),
               .name = change.after->name,
               .events = fmt::format("{}", fmt::join(EventsOf(settings), "/")),
               .host = std::string(base::FirstCharacters(settings.Trimmed("host"), 60)),
               .port = std::string(base::FirstCharacters(settings.Trimmed("port"), 60)),
               .type = settings.Text("type") == "udp" ? "udp" : "tcp",
               .bufferSize = BufferOf(settings),
               .enabled = change.after->enabled};
    connection.Insert(row);
}

void Sockets::Listen(Listener& listener) {
    const PortAddress address = AddressOf(listener.For());
    const engine::Settings settings(listener.For().settings);
    // Made before Ready is called, so if this throws, the listener is never announced as ready.
    Port port(address);
    listener.Ready(address.Text());
    Reader reader(listener, EventsOf(settings), address.protocol);
    port.Serve(reader, static_cast<std::size_t>(BufferOf(settings)), listener.StopToken(),
               [&](std::uint32_t count) { listener.Lost(count); });
}

}  // namespace triggers
