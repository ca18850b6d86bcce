/*
 * Checks the splitting of syslog messages in two ways. A table compares all parts of the result
 * for chosen texts, among them broken ones, and a loop feeds in random bytes, where only the raw
 * text must come back unchanged.
 */
#include "triggers/listeners/syslog_message.h"

#include <gtest/gtest.h>

#include <random>

namespace triggers {
namespace {

// The number in "<...>" is facility times 8 plus severity: 34 is 4 * 8 + 2, "auth" and "crit". 999
// gives facility 124, which has no name of its own, and 1234 has too many digits to count as a
// priority.
TEST(SyslogMessage, ItsPartsAreFound) {
    const struct {
        const char* text;
        SyslogMessage parts;
    } cases[] = {
        {"<34>Oct 11 22:14:15 mymachine su: su root failed on tty1",
         {"auth", "crit", "Oct 11 22:14:15", "mymachine", "su", "su root failed on tty1"}},
        {"<13>Oct  5 01:02:03 host app[123]: hello", {"user", "notice", "Oct  5 01:02:03", "host", "app", "hello"}},
        {"<13>2024-01-15T10:30:00.123Z host app: hello",
         {"user", "notice", "2024-01-15T10:30:00.123Z", "host", "app", "hello"}},
        {"<191>x", {"local7", "debug", "", "", "", "x"}},
        {"<999>x", {"facility124", "debug", "", "", "", "x"}},
        {"<1234>x", {"", "", "", "", "", "<1234>x"}},
        {"<11>ERROR disk sda full: 98%", {"user", "err", "", "", "", "ERROR disk sda full: 98%"}},
        {"<11>disk-full on sda since yesterday", {"user", "err", "", "", "", "disk-full on sda since yesterday"}},
        {"<13>app[123]: one: two", {"user", "notice", "", "", "app", "one: two"}},
        {"<13>Oct 11 22:14:15 su: text", {"user", "notice", "Oct 11 22:14:15", "", "su", "text"}},
        {"<165>1 2003-10-11T22:14:15.003Z host app - - - a: text",
         {"local4", "notice", "2003-10-11T22:14:15.003Z", "host", "app", "a: text"}},
        {"<165>1 - - app 7 ID47 [a@1 b=\"\\\"] \"][c] \xEF\xBB\xBFtext", {"local4", "notice", "", "", "app", "text"}},
        {"<165>1 - - - - - -", {"local4", "notice"}},
        {"<13>1 error: text", {"user", "notice", "", "", "", "1 error: text"}},
        {"<>x", {"kern", "emerg", "", "", "", "x"}},
        {"<13>Oct 32 22:14:15 a b: c", {"user", "notice", "", "", "", "Oct 32 22:14:15 a b: c"}},
        {" \r\n", {}},
    };
    for (const auto& [text, parts] : cases) {
        // The table leaves out the raw text and the source, since they follow the same rule in
        // each case.
        SyslogMessage expected = parts;
        expected.rawMessage = text;
        expected.sourceIp = "10.0.0.1:7";
        EXPECT_EQ(json::Text(json::ToValue(ParseSyslogMessage(text, "10.0.0.1:7"))),
                  json::Text(json::ToValue(expected)));
    }
}

TEST(SyslogMessage, AnyBytesAreRead) {
    // Pieces of real messages, so that many texts get past the first character of the format.
    constexpr std::string_view kLikely = "<>13 :[]Oct 11 22:14:15T-\xff\n";
    std::mt19937 random(1);
    // The fixed seed gives the same texts on each run. Lengths go from 0 to 39, so the empty text
    // is included.
    for (int round = 0; round < 200'000; ++round) {
        std::string text(random() % 40, ' ');
        for (char& letter : text)
            letter = random() % 4 ? kLikely[random() % kLikely.size()] : static_cast<char>(random());
        EXPECT_EQ(ParseSyslogMessage(text, "").rawMessage, text);
    }
}

}  // namespace
}  // namespace triggers
