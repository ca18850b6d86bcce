#include "base/network/addresses.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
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
    const std::string ended(text.substr(0, text.find('%')));
    Address address{};
    if (inet_pton(AF_INET6, ended.c_str(), address.data()) == 1) return address;
    std::copy(kMapped.begin(), kMapped.end(), address.begin());
    if (inet_pton(AF_INET, ended.c_str(), address.data() + kMapped.size()) == 1) return address;
    return std::nullopt;
}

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

// `range` is an address or "address/bits".
bool IsIn(const Address& address, std::string_view range) {
    range = Trim(range);
    const std::size_t slash = range.find('/');
    const auto start = ParseBare(range.substr(0, slash));
    if (!start) return false;
    int bits = 128;
    if (slash != std::string_view::npos) {
        const std::string_view count = range.substr(slash + 1);
        const auto read = std::from_chars(count.data(), count.data() + count.size(), bits);
        if (read.ec != std::errc() || read.ptr != count.data() + count.size() || bits < 0) return false;
        if (range.find(':') == std::string_view::npos) bits += kMappedBits;
        if (bits > 128) return false;
    }
    const auto whole = static_cast<std::size_t>(bits / 8);
    const int rest = 8 - bits % 8;
    return std::equal(address.begin(), address.begin() + whole, start->begin()) &&
           (rest == 8 || address[whole] >> rest == (*start)[whole] >> rest);
}

bool IsIn(const Address& address, const std::vector<std::string>& ranges) {
    return std::any_of(ranges.begin(), ranges.end(), [&](const std::string& range) { return IsIn(address, range); });
}

std::vector<Address> OwnAddresses() {
    ifaddrs* found = nullptr;
    if (getifaddrs(&found) != 0) return {};
    const std::unique_ptr<ifaddrs, decltype(&freeifaddrs)> all(found, freeifaddrs);
    std::vector<Address> addresses;
    for (const ifaddrs* one = found; one; one = one->ifa_next) {
        Address address{};
        if (one->ifa_addr && one->ifa_addr->sa_family == AF_INET) {
            std::copy(kMapped.begin(), kMapped.end(), address.begin());
            std::memcpy(address.data() + kMapped.size(), &reinterpret_cast<sockaddr_in*>(one->ifa_addr)->sin_addr, 4);
        } else if (one->ifa_addr && one->ifa_addr->sa_family == AF_INET6) {
            std::memcpy(address.data(), &reinterpret_cast<sockaddr_in6*>(one->ifa_addr)->sin6_addr, address.size());
        } else {
            continue;
        }
        addresses.push_back(address);
    }
    return addresses;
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
    if (!address) return false;
    const auto own = OwnAddresses();
    return IsIn(*address, "127.0.0.0/8") || std::find(own.begin(), own.end(), *address) != own.end();
}

bool IsInnerAddress(std::string_view text) {
    static const std::vector<std::string> ranges{"0.0.0.0/8",     "10.0.0.0/8",     "127.0.0.0/8", "169.254.0.0/16",
                                                 "172.16.0.0/12", "192.168.0.0/16", "9.0.0.0/8",   "11.0.0.0/8",
                                                 "21.0.0.0/8",    "30.0.0.0/8",     "::",          "::1",
                                                 "fc00::/7",      "fe80::/10"};
    const auto address = Parse(text);
    return address && IsIn(*address, ranges);
}

std::uint32_t Ip2Long(std::string_view address) {
    const auto parsed = ParseBare(address);
    if (!parsed || !IsIpV4(*parsed)) return 0;
    std::uint32_t number = 0;
    for (std::size_t i = kMapped.size(); i < parsed->size(); ++i) number = number << 8 | (*parsed)[i];
    return number;
}

std::optional<std::string> NormalAddress(std::string_view text) {
    const auto address = Parse(text);
    return address ? std::optional(Text(*address)) : std::nullopt;
}

std::string ClientAddress(std::string_view peer, const std::vector<std::string>& trusted_proxies,
                          std::string_view x_forwarded_for, std::string_view x_real_ip) {
    const auto own = Parse(peer);
    if (!own) return std::string(peer);
    if (!IsIn(*own, trusted_proxies)) return Text(*own);

    const auto real = Parse(x_real_ip);
    if (Trim(x_forwarded_for).empty()) return Text(real.value_or(*own));
    const auto forwarded = LastUntrusted(x_forwarded_for, trusted_proxies);
    // In a chain of proxies, X-Real-Ip may name the proxy before the last.
    if (real && real != forwarded && !IsIn(*real, trusted_proxies)) return "unknown";
    return Text(forwarded.value_or(*own));
}

}  // namespace base
