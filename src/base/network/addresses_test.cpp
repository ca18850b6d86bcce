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
    for (const char* bad :
         {"", "unknown", "10.0.0", "10.0.0.256", "1.2.3.4.5", "[", "[]:80", "10.0.0.1 x", "localhost:80"})
        EXPECT_EQ(base::NormalAddress(bad), std::nullopt) << bad;
}

TEST(Addresses, AsNumber) {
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

TEST(Addresses, KnowInnerNetworks) {
    for (const char* inner :
         {"127.0.0.1", "0.0.0.0", "10.255.0.1", "172.16.0.1", "172.31.255.255", "192.168.1.1", "169.254.1.1", "9.1.1.1",
          "30.0.0.1", "::", "::1", "::ffff:10.0.0.1", "fd12::1", "fe80::1%eth0"})
        EXPECT_TRUE(base::IsInnerAddress(inner)) << inner;
    for (const char* outer :
         {"1.1.1.1", "172.15.255.255", "172.32.0.1", "192.169.0.1", "8.8.8.8", "2001:db8::1", "::2", ""})
        EXPECT_FALSE(base::IsInnerAddress(outer)) << outer;
}

}  // namespace
