#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace base {

// This machine's IPv4 address: the first that isn't 127.0.0.1, else that one; "" when it has none.
std::string GetLocalIpV4();

// Whether it is an address of this machine, with or without a port.
bool IsOwnAddress(std::string_view address);

// Whether it is "localhost" or a loopback address: what leads to this machine for every program and name server.
bool IsLoopback(std::string_view host);

// Whether connections to a host reach this machine: by a name, or by an address in any spelling. It may ask a name
// server, and wait.
bool LeadsHere(std::string_view host);

// Whether it is an address on the public internet, rather than of this machine or an inner network, or without any
// machine. False for what is no address.
bool IsPublicAddress(std::string_view address);

// The four bytes of an IPv4 address as one number; 0 for anything else.
std::uint32_t Ip2Long(std::string_view address);

// Whether it is an address, or a range of them such as "10.0.0.0/8".
bool IsAddressRange(std::string_view text);

// One spelling for each address, without port, brackets and zone: "[::FFFF:10.0.0.1]:80" is "10.0.0.1". Nothing when
// the text is no address.
std::optional<std::string> NormalAddress(std::string_view text);

// By what limits and lockouts count a caller. One customer gets a whole /64 of IPv6, and may call from each address in
// it: "2001:db8::1" is "2001:db8::/64". IPv4 addresses count one by one, and a text that is no address stays as it is.
std::string NetworkOf(std::string_view address);

// The client's IP address. Whitelists and statistics take it as it is, limits and lockouts its NetworkOf. Callers write
// headers as they like, so only a peer on the trusted list (addresses or ranges) may name another address: the last one
// in X-Forwarded-For that isn't trusted itself or, without that header, X-Real-Ip. A name that is no address leaves the
// peer's own. `x_forwarded_for` is all such headers, joined by commas: some proxies add one of
// their own below the caller's. When the two headers name different clients, the proxy wrote one and the caller the
// other, and nothing tells which: the answer is then "unknown", which is on no whitelist.
std::string ClientAddress(std::string_view peer, const std::vector<std::string>& trusted_proxies,
                          std::string_view x_forwarded_for, std::string_view x_real_ip);

}  // namespace base
