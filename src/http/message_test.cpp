/*
 * Pins down the edge cases of percent coding, parameter parsing, and header and cookie lookup,
 * using literal inputs and no shared fixture.
 */
#include "http/message.h"

#include <gtest/gtest.h>

namespace http {
namespace {

TEST(Message, PercentCoding) {
    EXPECT_EQ(DecodePercent("/a%20b%2Fc+d"), "/a b/c+d");
    EXPECT_EQ(DecodePercent("a+b%2b", true), "a b+");
    EXPECT_EQ(DecodePercent("%2541"), "%41");  // once, not twice
    // In turn: no digits, one digit, digits that aren't hexadecimal, an escape cut off after other
    // text, and a zero byte.
    for (const char* broken : {"%", "%4", "%zz", "a%4", "%00"})
        EXPECT_EQ(DecodePercent(broken), std::nullopt) << broken;
    EXPECT_EQ(EncodePercent("a b/ä~"), "a%20b%2F%C3%A4~");
}

TEST(Message, ParametersKeepOrderAndDropWhatIsBroken) {
    // The empty piece, the broken escape and the pair with ";" vanish, while both values of "a"
    // stay in order.
    const auto parameters = Parameters::Parse("a=1&b=x%20y+z&&a=2&flag&bad=%zz&semi=1;2&e==");
    const std::vector<std::pair<std::string, std::string>> expected{
        {"a", "1"}, {"b", "x y z"}, {"a", "2"}, {"flag", ""}, {"e", "="}};
    EXPECT_EQ(parameters.All(), expected);
    EXPECT_EQ(parameters.Get("a"), "1");
    EXPECT_EQ(parameters.Get("none"), "");
}

TEST(Message, HeadersAndCookies) {
    Request request;
    request.headers.Add("cookie", "first=1; quoted=\"two words\"; empty=");
    request.headers.Add("Cookie", "second=a=b;first=9");
    EXPECT_EQ(request.Cookie("first"), "1");
    EXPECT_EQ(request.Cookie("quoted"), "two words");
    EXPECT_EQ(request.Cookie("second"), "a=b");
    EXPECT_EQ(request.Cookie("empty"), "");
    // The tail of a cookie's name must not match.
    EXPECT_EQ(request.Cookie("irst"), "");
    // One Set replaces both fields added above, though all three spellings differ.
    request.headers.Set("COOKIE", "x=1");
    EXPECT_EQ(request.headers.All("Cookie").size(), 1u);
}

}  // namespace
}  // namespace http
