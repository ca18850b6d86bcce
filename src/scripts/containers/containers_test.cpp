/*
 * Checks NetworkRange and LogReader on fixed input, without calling an engine.
 */
#include "scripts/containers/containers.h"

#include <gtest/gtest.h>

#include "scripts/containers/log_reader.h"

namespace scripts {
namespace {

TEST(Containers, GiveNetworksARangeThatEnginesTake) {
    // With 20 bits the third number keeps its upper four: 255 & 240 is 240. The last two, not IPv4
    // and without a bit count, must come back as written.
    const std::pair<const char*, const char*> ranges[] = {{"9.128.11.10/16", "9.128.0.0/16"},
                                                          {"10.1.2.3/32", "10.1.2.3/32"},
                                                          {"172.28.255.1/20", "172.28.240.0/20"},
                                                          {"fd00::1/64", "fd00::1/64"},
                                                          {"10.0.0.0/", "10.0.0.0/"}};
    for (const auto& [written, taken] : ranges) EXPECT_EQ(NetworkRange(written), taken);
}

TEST(Containers, LogsAreReadHoweverTheyAreCut) {
    using namespace std::string_literals;
    // Eight bytes precede each piece, the last four being its length, highest first: 1 and 4 make
    // 256 + 4 = 260.
    const std::string log = "\1\0\0\0\0\0\0\3out\2\0\0\0\0\0\0\0\2\0\0\0\0\0\1\4"s + std::string(260, 'x');
    for (const std::size_t size : {std::size_t(1), std::size_t(7), log.size()}) {
        // The pieces hold 3 + 260 bytes and fill this limit exactly, so one byte more is refused
        // below.
        LogReader reader(263);
        for (std::size_t at = 0; at < log.size(); at += size) EXPECT_TRUE(reader.Read(log.substr(at, size)));
        EXPECT_EQ(reader.text, "out" + std::string(260, 'x'));
        EXPECT_EQ(reader.output, "out");
        EXPECT_FALSE(reader.Read("\1\0\0\0\0\0\0\1!"s));
    }
}

}  // namespace
}  // namespace scripts
