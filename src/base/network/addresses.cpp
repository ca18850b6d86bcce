/*
 * Turns the text of an IP address into 16 bytes and answers questions about it by comparing bytes:
 * whether it belongs to this machine, to a range, or to the public internet, and which address a
 * request came from. Parse accepts ports and brackets and hands the rest to ParseBare; ranges go
 * through ParseRange to IsIn. Addresses from the system's interfaces and from name lookups get the
 * same form by FromSystem, so they compare directly with parsed ones. Text that can't be parsed
 * becomes an empty optional, and each public function decides what that means.
 */
#include "base/network/addresses.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <netdb.h>
#include <netinet/in.h>

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <memory>

#include "base/text/values.h"

namespace base {
namespace {

// IPv6, with IPv4 as ::ffff:a.b.c.d: ranges of both compare alike.
using Address = std::array<std::uint8_t, 16>;
constexpr std::array<std::uint8_t, 12> kMapped{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xff, 0xff};
constexpr int kMappedBits = 96;

bool IsIpV4(const Address& address) { return std::equal(kMapped.begin(), kMapped.end(), address.begin()); }

std::optional<Address> ParseBare(std::string_view text) {
    // Cuts off a zone such as "%eth0". The copy is needed because inet_pton wants a string that
    // ends in a zero byte.
    const std::string ended(text.substr(0, text.find('%')));
    Address address{};
    if (inet_pton(AF_INET6, ended.c_str(), address.data()) == 1) return address;
    std::copy(kMapped.begin(), kMapped.end(), address.begin());
    if (inet_pton(AF_INET, ended.c_str(), address.data() + kMapped.size()) == 1) return address;
    return std::nullopt;
}

// A single colon separates a port, while several without brackets belong to IPv6, so "::1" stays
// whole. What follows a "]" is ignored. "[" alone leaves an empty text, which is no address.
std::optional<Address> Parse(std::string_view text) {
    text = Trim(text);
    if (text.starts_with('[')) return ParseBare(text.substr(1, text.find(']') - 1));
    const std::size_t colon = text.find(':');
    const bool has_port = colon != std::string_view::npos && text.find(':', colon + 1) == std::string_view::npos;
    return ParseBare(has_port ? text.substr(0, colon) : text);
}

std::string Text(const Address& address) {
    char text[INET6_ADDRSTRLEN];
    if (IsIpV4(address)) return inet_ntop(AF_INET, address.data() + kMapped.size(), text, sizeof text);
    return inet_ntop(AF_INET6, address.data(), text, sizeof text);
}

struct Range {
    Address start;
    int bits;  // that all its addresses have in common
};

// The text is an address or "address/bits".
std::optional<Range> ParseRange(std::string_view text) {
    text = Trim(text);
    const std::size_t slash = text.find('/');
    const auto start = ParseBare(text.substr(0, slash));
    if (!start) return std::nullopt;
    // Without a slash, the range is that one address.
    int bits = 128;
    if (slash != std::string_view::npos) {
        const std::string_view count = text.substr(slash + 1);
        const auto read = std::from_chars(count.data(), count.data() + count.size(), bits);
        if (read.ec != std::errc() || read.ptr != count.data() + count.size() || bits < 0) return std::nullopt;
        if (text.find(':') == std::string_view::npos) bits += kMappedBits;
        if (bits > 128) return std::nullopt;
    }
    return Range{*start, bits};
}

bool IsIn(const Address& address, std::string_view text) {
    const auto range = ParseRange(text);
    if (!range) return false;
    const auto whole = static_cast<std::size_t>(range->bits / 8);
    const int rest = 8 - range->bits % 8;
    return std::equal(address.begin(), address.begin() + whole, range->start.begin()) &&
           (rest == 8 || address[whole] >> rest == range->start[whole] >> rest);
}

bool IsIn(const Address& address, const std::vector<std::string>& ranges) {
    return std::any_of(ranges.begin(), ranges.end(), [&](const std::string& range) { return IsIn(address, range); });
}

// An interface may have no address, hence the check for null. The system keeps these bytes in
// network order, as Address does, so they are copied unchanged.
std::optional<Address> FromSystem(const sockaddr* found) {
    Address address{};
    if (found && found->sa_family == AF_INET) {
        std::copy(kMapped.begin(), kMapped.end(), address.begin());
        std::memcpy(address.data() + kMapped.size(), &reinterpret_cast<const sockaddr_in*>(found)->sin_addr, 4);
        return address;
    }
    if (!found || found->sa_family != AF_INET6) return std::nullopt;
    std::memcpy(address.data(), &reinterpret_cast<const sockaddr_in6*>(found)->sin6_addr, address.size());
    return address;
}

std::vector<Address> OwnAddresses() {
    ifaddrs* found = nullptr;
    if (getifaddrs(&found) != 0) return {};
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> all(found, freeifaddrs);
    std::vector<Address> addresses;
    for (const ifaddrs* one = found; one; one = one->ifa_next)
        if (const auto address = FromSystem(one->ifa_addr)) addresses.push_back(*address);
    return addresses;
}

std::vector<Address> Resolve(const std::string& host) {
    // Naming one socket type keeps getaddrinfo from listing each address once for each type.
    const addrinfo wanted{.ai_flags = 0, .ai_family = AF_UNSPEC, .ai_socktype = SOCK_STREAM};
    addrinfo* found = nullptr;
    if (getaddrinfo(host.c_str(), nullptr, &wanted, &found) != 0) return {};
    const std::unique_ptr<addrinfo, decltype(&freeaddrinfo)> all(found, freeaddrinfo);
    std::vector<Address> addresses;
    for (const addrinfo* one = found; one; one = one->ai_next)
        if (const auto address = FromSystem(one->ai_addr)) addresses.push_back(*address);
    return addresses;
}

bool IsOwn(const Address& address) {
    // Connections to "any address" reach this machine, too.
    static const std::vector<std::string> always{"127.0.0.0/8", "0.0.0.0", "::1", "::"};
    if (IsIn(address, always)) return true;
    const auto own = OwnAddresses();
    return std::find(own.begin(), own.end(), address) != own.end();
}

// Gateways between the two protocols lead on to the IPv4 address in the last four bytes.
Address BehindGateway(Address address) {
    if (IsIn(address, "64:ff9b::/96")) std::copy(kMapped.begin(), kMapped.end(), address.begin());
    return address;
}

// The last address of a list that is no proxy's, else the first. Nothing when an entry on the way is no address.
std::optional<Address> LastUntrusted(std::string_view list, const std::vector<std::string>& proxies) {
    for (;;) {
        const std::size_t comma = list.rfind(',');
        const bool is_first = comma == std::string_view::npos;
        const auto named = Parse(is_first ? list : list.substr(comma + 1));
        if (!named || is_first || !IsIn(*named, proxies)) return named;
        list = list.substr(0, comma);
    }
}

}  // namespace

std::string GetLocalIpV4() {
    std::string first;
    for (const Address& address : OwnAddresses()) {
        if (!IsIpV4(address)) continue;
        const std::string text = Text(address);
        if (text != "127.0.0.1") return text;
        first = text;
    }
    return first;
}

bool IsOwnAddress(std::string_view text) {
    const auto address = Parse(text);
    return address && IsOwn(*address);
}

bool IsLoopback(std::string_view host) {
    if (Lower(host) == "localhost") return true;
    const auto address = Parse(host);
    return address && (IsIn(*address, "127.0.0.0/8") || IsIn(*address, "::1"));
}

bool LeadsHere(std::string_view host) {
    // A full domain name may end in a dot: "localhost." is "localhost".
    if (host.ends_with('.')) host.remove_suffix(1);
    // Our HTTP client takes all names under "localhost" for this machine.
    if (IsLoopback(host) || IsOwnAddress(host) || Lower(host).ends_with(".localhost")) return true;
    // This also catches spellings that inet_pton refuses but getaddrinfo understands, such as
    // "127.1" or "0x7f.1". It comes last because it may wait for a name server.
    const auto addresses = Resolve(std::string(host));
    return std::any_of(addresses.begin(), addresses.end(), IsOwn);
}

bool IsPublicAddress(std::string_view text) {
    // By IANA's registries of special addresses. Nobody offers services to the public at the few exceptions in them.
    static const std::vector<std::string> special{
        "0.0.0.0/8", "10.0.0.0/8", "100.64.0.0/10", "127.0.0.0/8", "169.254.0.0/16", "172.16.0.0/12", "192.0.0.0/24",
        "192.0.2.0/24", "192.88.99.0/24", "192.168.0.0/16", "198.18.0.0/15", "198.51.100.0/24", "203.0.113.0/24",
        "224.0.0.0/3",
        // Clouds use these for their own networks.
        "9.0.0.0/8", "11.0.0.0/8", "21.0.0.0/8", "30.0.0.0/8",
        // The first and the third of these hold an IPv4 address to which a tunnel leads.
        "2001::/23", "2001:db8::/32", "2002::/16", "3fff::/20"};
    const auto parsed = Parse(text);
    if (!parsed) return false;
    const Address address = BehindGateway(*parsed);
    // IPv6 must lie in 2000::/3, which rules out fd12::1, fe80::1 and ff02::1 without entries in
    // the list. The IPv4 ranges in the list include the mapped prefix, so they can't match other
    // IPv6 addresses.
    return (IsIpV4(address) || IsIn(address, "2000::/3")) && !IsIn(address, special);
}

std::uint32_t Ip2Long(std::string_view address) {
    const auto parsed = ParseBare(address);
    if (!parsed || !IsIpV4(*parsed)) return 0;
    std::uint32_t number = 0;
    for (std::size_t i = kMapped.size(); i < parsed->size(); ++i) number = number << 8 | (*parsed)[i];
    return number;
}

bool IsAddressRange(std::string_view text) { return ParseRange(text).has_value(); }

std::optional<std::string> NormalAddress(std::string_view text) {
    const auto address = Parse(text);
    return address ? std::optional(Text(*address)) : std::nullopt;
}

std::string NetworkOf(std::string_view address) {
    auto network = ParseBare(address);
    // IPv4 goes back in the spelling it came in, so callers should pass a normal one. ParseBare
    // knows no ports or brackets; a text with them comes back unchanged, too.
    if (!network || IsIpV4(*network)) return std::string(address);
    // The first 8 bytes are the /64. With zeros behind them, its addresses all give the same text.
    std::fill(network->begin() + 8, network->end(), 0);
    return Text(*network) + "/64";
}

std::string ClientAddress(std::string_view peer, const std::vector<std::string>& trusted_proxies,
                          std::string_view x_forwarded_for, std::string_view x_real_ip) {
    const auto own = Parse(peer);
    if (!own) return std::string(peer);
    if (!IsIn(*own, trusted_proxies)) return Text(*own);

    const auto real = Parse(x_real_ip);
    if (Trim(x_forwarded_for).empty()) return Text(real.value_or(*own));
    // Empty when an entry on the way is no address. An X-Real-Ip that is one then differs from it,
    // and the answer is "unknown" unless it names a trusted proxy; without it, the peer's own
    // address stands.
    const auto forwarded = LastUntrusted(x_forwarded_for, trusted_proxies);
    // In a chain of proxies, X-Real-Ip may name the proxy before the last.
    if (real && real != forwarded && !IsIn(*real, trusted_proxies)) return "unknown";
    return Text(forwarded.value_or(*own));
}

}  // namespace base
