/*
 * Checks the address functions with tables of texts and expected answers, mostly pairs on both
 * sides of a limit: the edges of ranges, valid and broken spellings, trusted and untrusted peers.
 * Each failure prints the text that caused it. Only the test of LeadsHere depends on the machine,
 * since it asks for the machine's own address.
 */
#include "base/network/addresses.h"

#include <gtest/gtest.h>

namespace {

TEST(Addresses, HaveOneSpelling) {
    const struct {
        const char* text;
        const char* normal;
    } cases[] = {
        {"10.0.0.1", "10.0.0.1"},
        {" 10.0.0.1:8080 ", "10.0.0.1"},
        {"::ffff:10.0.0.1", "10.0.0.1"},
        {"[::FFFF:a00:1]:80", "10.0.0.1"},
        {"2001:DB8:0:0:0:0:0:1", "2001:db8::1"},
        {"[2001:db8::1]:443", "2001:db8::1"},
        {"fe80::1%eth0", "fe80::1"},
        {"::1", "::1"},
    };
    for (const auto& one : cases) EXPECT_EQ(base::NormalAddress(one.text), one.normal) << one.text;
    // Nothing is guessed or looked up: three numbers are no address, text after an address spoils
    // it, and "localhost:80" stays a name.
    for (const char* bad :
         {"", "unknown", "10.0.0", "10.0.0.256", "1.2.3.4.5", "[", "[]:80", "10.0.0.1 x", "localhost:80"})
        EXPECT_EQ(base::NormalAddress(bad), std::nullopt) << bad;
}

TEST(Addresses, AsNumber) {
    // 192 * 2^24 + 168 * 2^16 + 1 * 2^8 + 23 = 3232235799.
    EXPECT_EQ(base::Ip2Long("192.168.1.23"), 3232235799U);
    EXPECT_EQ(base::Ip2Long("::ffff:0.0.1.2"), 258U);
    EXPECT_EQ(base::Ip2Long("2001:db8::1"), 0U);
    EXPECT_EQ(base::Ip2Long("x"), 0U);
}

TEST(Addresses, OnlyTrustedPeersNameTheClient) {
    const std::vector<std::string> proxies{"10.0.0.0/8", "192.168.1.7", "2001:db8::/33",
                                           "nonsense",   "1.2.3.4/x",   "9.9.9.9/33"};
    const struct {
        const char* peer;
        const char* forwarded;
        const char* real;
        const char* client;
    } cases[] = {
        {"5.5.5.5", "6.6.6.6", "7.7.7.7", "5.5.5.5"},
        {"::ffff:5.5.5.5", "", "", "5.5.5.5"},
        {"10.1.2.3", "6.6.6.6", "6.6.6.6", "6.6.6.6"},
        {"10.1.2.3", "6.6.6.6, 10.9.9.9", "10.9.9.9", "6.6.6.6"},
        // The proxy wrote one of the headers, and the caller the other.
        {"10.1.2.3", "6.6.6.6", "7.7.7.7", "unknown"},
        {"10.1.2.3", "10.1.1.1", "7.7.7.7", "unknown"},
        {"10.1.2.3", "6.6.6.6", "10.1.1.1", "6.6.6.6"},
        {"10.1.2.3", "6.6.6.6", "x", "6.6.6.6"},
        {"10.1.2.3", "", "7.7.7.7", "7.7.7.7"},
        {"10.1.2.3", "", "", "10.1.2.3"},
        // What a caller writes itself stands on the left.
        {"10.1.2.3", "1.1.1.1, 6.6.6.6", "", "6.6.6.6"},
        {"10.1.2.3", "1.1.1.1,6.6.6.6:99 ,192.168.1.7, 10.9.9.9", "", "6.6.6.6"},
        {"10.1.2.3", "10.0.0.9, 192.168.1.7", "", "10.0.0.9"},
        {"10.1.2.3", "6.6.6.6, unknown", "7.7.7.7", "unknown"},
        {"10.1.2.3", "6.6.6.6,", "", "10.1.2.3"},
        {"10.1.2.3", "", "x", "10.1.2.3"},
        {"192.168.1.8", "6.6.6.6", "", "192.168.1.8"},
        {"11.0.0.1", "6.6.6.6", "", "11.0.0.1"},
        {"2001:db8:7fff::1", "2001:DB9::5", "", "2001:db9::5"},
        {"2001:db8:8000::1", "6.6.6.6", "", "2001:db8:8000::1"},
        {"1.2.3.4", "6.6.6.6", "", "1.2.3.4"},
        {"9.9.9.9", "6.6.6.6", "", "9.9.9.9"},
    };
    for (const auto& one : cases)
        EXPECT_EQ(base::ClientAddress(one.peer, proxies, one.forwarded, one.real), one.client)
            << one.peer << " | " << one.forwarded << " | " << one.real;
}

TEST(Addresses, CountTogetherWhereOneCallerHasMany) {
    const struct {
        const char* address;
        const char* network;
    } cases[] = {
        {"10.0.0.1", "10.0.0.1"},         {"2001:db8:1:2:3:4:5:6", "2001:db8:1:2::/64"},
        {"2001:db8::1", "2001:db8::/64"}, {"2001:db8:0:1::1", "2001:db8:0:1::/64"},
        {"unknown", "unknown"},
    };
    // The fourth group still belongs to the /64, so 2001:db8::1 and 2001:db8:0:1::1 count as two
    // callers.
    for (const auto& one : cases) EXPECT_EQ(base::NetworkOf(one.address), one.network) << one.address;
}

TEST(Addresses, AreOnThePublicInternetOrNot) {
    // Some of these are in no list of special ranges: 100::1, 5f00::1 and fec0::1, for example,
    // fail because they lie outside 2000::/3. An empty text and a name are no addresses, and so
    // not public either.
    for (const char* inner :
         {"0.0.0.0", "9.1.1.1", "10.255.0.1", "11.0.0.1", "21.0.0.1", "30.0.0.1", "100.64.0.0", "100.100.100.200",
          "100.127.255.255", "127.0.0.1", "169.254.169.254", "172.16.0.1", "172.31.255.255", "192.0.0.192", "192.0.2.1",
          "192.88.99.1", "192.168.1.1", "198.18.0.1", "198.19.255.255", "198.51.100.1", "203.0.113.1", "224.0.0.1",
          "239.1.1.1", "240.0.0.1", "255.255.255.255",
          // IPv4 in IPv6: mapped, compatible, by a gateway, and by the tunnels 6to4 and Teredo.
          "::ffff:10.0.0.1", "::ffff:6440:1", "::127.0.0.1", "::2", "::ffff:0:127.0.0.1", "64:ff9b::10.0.0.1",
          "64:ff9b::a9fe:a9fe", "64:ff9b:1::10.0.0.1", "64:ff9b:1::8.8.8.8", "2002:7f00:1::1",
          "2001:0:7f00:1::f5ff:fffe", "::", "::1", "[::1]:80", "100::1", "2001:2::1", "2001:db8::1", "3fff::1",
          "3fff:fff::1", "5f00::1", "fd12::1", "fe80::1%eth0", "fec0::1", "ff02::1", "", "localhost"})
        EXPECT_FALSE(base::IsPublicAddress(inner)) << inner;
    for (const char* outer :
         {"1.1.1.1", "8.8.8.8", "100.63.255.255", "100.128.0.0", "172.15.255.255", "172.32.0.1", "192.0.1.1",
          "192.169.0.1", "198.17.255.255", "198.20.0.0", "223.255.255.255", "::ffff:8.8.8.8", "64:ff9b::8.8.8.8",
          "2001:200::1", "2001:4860:4860::8888", "2606:4700::1111", "2a00:1450::1", "3fff:1000::1"})
        EXPECT_TRUE(base::IsPublicAddress(outer)) << outer;
}

// Only names that need no name server.
TEST(Addresses, LeadHereInAnySpelling) {
    // The machine needs some IPv4 address, if only 127.0.0.1. Otherwise this is "", which the
    // second loop expects to lead elsewhere.
    const std::string own = base::GetLocalIpV4();
    for (const std::string& here :
         {std::string("localhost"), std::string("LOCALHOST."), std::string("x.localhost"), std::string("127.0.0.1"),
          std::string("127.0.0.2"), std::string("127.1"), std::string("2130706433"), std::string("0x7f.1"),
          std::string("0177.0.0.01"), std::string("0.0.0.0"), std::string("0"), std::string("::"), std::string("[::1]"),
          std::string("[::ffff:127.0.0.1]"), std::string("[::ffff:0:0]"), own, "[::ffff:" + own + "]",
          std::to_string(base::Ip2Long(own))})
        EXPECT_TRUE(base::LeadsHere(here)) << here;
    for (const char* elsewhere : {"192.0.2.1", "[2001:db8::1]", "0xc0000201", "", "["})
        EXPECT_FALSE(base::LeadsHere(elsewhere)) << elsewhere;
}

TEST(Addresses, AreLoopbackForEveryProgram) {
    for (const char* host : {"localhost", "LocalHost", "127.0.0.1", "127.9.9.9", "::1", "[::1]"})
        EXPECT_TRUE(base::IsLoopback(host)) << host;
    // Names that merely begin like a loopback address or like "localhost" don't count. Neither
    // does "mail.localhost", although LeadsHere accepts names under "localhost".
    for (const char* host :
         {"127.example.org", "127.0.0.1.example.org", "localhost.example.org", "mail.localhost", "10.0.0.1", "::2", ""})
        EXPECT_FALSE(base::IsLoopback(host)) << host;
}

}  // namespace
