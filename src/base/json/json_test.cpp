/*
 * Tests the parser, the writer and the conversion of records, the last with small structs that use
 * snake case, capitals, a single exception and an optional member. Many tests compare whole texts,
 * so a change of order or number format fails them. One builds keys that collide under an unkeyed
 * digest and compares the processor time of parsing them with that of ordinary keys.
 */
#include "base/json/json.h"

#include <gtest/gtest.h>

#include <cstdint>
#include <ctime>
#include <limits>

#include "base/text/utf8.h"

namespace {

struct Inner {
    std::string secretId;
    int size = 0;
    static constexpr json::Keys kJsonKeys = json::Keys::Snake;
    static constexpr std::string_view kJsonOptional[] = {"size"};
};
// Only members listed here are visited: one left out would be neither written nor read.
BOOST_DESCRIBE_STRUCT(Inner, (), (secretId, size))

struct Outer {
    std::int64_t id = 0;
    std::string telegramId;
    bool enabled = false;
    std::vector<Inner> keys;
    std::optional<std::string> note;
    static constexpr json::KeyName kJsonNames[] = {{"telegramId", "telegramID"}};
};
BOOST_DESCRIBE_STRUCT(Outer, (), (id, telegramId, enabled, keys, note))

TEST(Json, NumbersReadAndPrintExactly) {
    // Each pair holds the input and its printed form. As in JavaScript, exponents begin at 1e21
    // and below 0.000001, so 1e5 becomes 100000 while 1e-7 stays.
    const std::pair<const char*, const char*> cases[] = {
        {"9223372036854775807", "9223372036854775807"},
        {"18446744073709551615", "18446744073709551615"},
        {"0.1", "0.1"},
        {"100000.5", "100000.5"},
        {"1e5", "100000"},
        {"1e21", "1e+21"},
        {"1.5e300", "1.5e+300"},
        {"0.000001", "0.000001"},
        {"1e-7", "1e-7"},
        {"-2.50", "-2.5"},
        {"0.30000000000000004", "0.30000000000000004"},
        {"123456789.123456789", "123456789.12345679"},
        {"5e-324", "5e-324"},
    };
    for (const auto& [text, printed] : cases) {
        EXPECT_EQ(json::Text(json::Parse(text)), printed);
        EXPECT_EQ(json::Text(json::Parse("[" + std::string(text) + "]")), "[" + std::string(printed) + "]");
    }
}

TEST(Json, TextIsAlwaysValidUtf8) {
    // The lone \xff gives one replacement character, the encoded surrogate \xed\xa0\x80 one for
    // each of its three bytes. The literal is split because "b" would otherwise count as a digit
    // of the hex escape.
    EXPECT_EQ(json::Text(json::Value("a\xff"
                                     "b\xc3\xa4\xed\xa0\x80")),
              "\"a\xEF\xBF\xBD"
              "b\xc3\xa4"
              "\xEF\xBF\xBD\xEF\xBF\xBD\xEF\xBF\xBD\"");
    EXPECT_EQ(json::Text(json::Value("<a>&\n\x01"), json::Escape::Html), R"("\u003ca\u003e\u0026\n\u0001")");
}

TEST(Json, HalfACharacterIsReplaced) {
    // The second part is an escaped backslash followed by plain letters, which must not be taken
    // for half a pair.
    const std::string whole = R"("\ud83d\ude00 \\ud83d")";
    EXPECT_EQ(json::Parse(whole), "\xF0\x9F\x98\x80 \\ud83d");
    EXPECT_EQ(json::Parse("\xEF\xBB\xBF" + whole), json::Parse(whole)) << "behind a byte order mark";
    // A first half alone, a second half alone, a first half before another escape, and one before
    // a whole pair.
    for (const char* const half : {R"(\ud83d)", R"(\uDE00)", R"(\ud83d\n)", R"(\ud83d\ud83d\ude00)"}) {
        const json::Value list = json::Parse("[" + whole + ",\"" + half + "\"]");
        EXPECT_EQ(list.at(0), json::Parse(whole));
        EXPECT_TRUE(std::string_view(list.at(1).get_string()).starts_with(base::kReplacement)) << half;
    }
}

// An object whose keys share a bucket under the library's own digest, wherever its table lies in memory.
std::string KeysOfOneBucket() {
    constexpr std::size_t kKeys = 1 << 13;
    std::string text;
    std::string key = "       ";
    // Counts through texts of the characters from ' ' to '?', but for the quote.
    for (std::size_t found = 0; found < kKeys;) {
        std::uint64_t digest = 0xcbf29ce484222325;
        // FNV-1a: the exclusive or comes before the multiplication.
        for (const char c : key) digest = (static_cast<unsigned char>(c) ^ digest) * 0x100000001b3;
        // About one text in 8192 qualifies, so the search goes through some 67 million; seven
        // places of 31 characters offer far more.
        if (digest % kKeys == 0) {
            text.append(text.empty() ? "{\"" : ",\"").append(key).append("\":0");
            ++found;
        }
        // Adds one with carry, the last character being the lowest digit: '?' wraps to a space and
        // moves on to the left, and '!' skips the quote, which would end the key in the JSON text.
        auto last = key.rbegin();
        for (; *last == '?'; ++last) *last = ' ';
        *last += *last == '!' ? 2 : 1;
    }
    return text + "}";
}

TEST(Json, PointersFindTheKeysOfLargeObjects) {
    json::Object large;
    // A hundred keys are enough for the library to search by digest. The pointer's "a~177" must
    // then get the same digest as the stored key "a/77".
    for (int key = 0; key < 100; ++key) large["a/" + std::to_string(key)] = key;
    const json::Value value(std::move(large));
    EXPECT_EQ(value.at_pointer("/a~177"), json::Value(77));
}

TEST(Json, KeysOfOneBucketTakeNoLonger) {
    const auto time = [](const std::string& text) {
        const std::clock_t begin = std::clock();  // of the processor, which others use, too
        EXPECT_EQ(json::Parse(text).get_object().size(), 1u << 13);
        return std::clock() - begin;
    };
    // As many keys as the colliding text has, "0" to "8191", so that only their spread over the
    // buckets differs.
    std::string usual = "{\"0\":0";
    for (int key = 1; key < 1 << 13; ++key) usual += ",\"" + std::to_string(key) + "\":0";
    const std::clock_t expected = time(usual + "}");
    // With all keys in one bucket, comparing each with those before it would take about 33 million
    // steps; the factor of 50 leaves room for noise.
    EXPECT_LT(time(KeysOfOneBucket()), 50 * expected);
}

TEST(Json, MalformedTextThrowsInsteadOfCrashing) {
    for (const std::string& text : {std::string(), std::string("{"), std::string("[1,]"), std::string("{} x"),
                                    std::string("\"\xff\""), std::string(100000, '['), std::string("01")})
        EXPECT_THROW(json::Parse(text), base::Error) << text.substr(0, 20);
    EXPECT_NO_THROW(json::Parse(std::string(400, '[') + std::string(400, ']')));
}

TEST(Json, RecordsKeepTheirOrderAndNames) {
    // Inner's size stays 0 and is therefore left out, while the empty note, not listed as
    // optional, is written as null.
    Outer outer{.id = 7, .telegramId = "t", .enabled = true, .keys = {{"x"}}, .note = {}};
    const std::string text = json::Text(json::ToValue(outer));
    EXPECT_EQ(text, R"({"id":7,"telegramID":"t","enabled":true,"keys":[{"secret_id":"x"}],"note":null})");
    const auto back = json::To<Outer>(json::Parse(R"({"ID":7,"unknown":1,"Keys":[{"SECRET_id":"x"}],"enabled":null})"));
    EXPECT_EQ(back.id, 7);
    EXPECT_EQ(back.keys.at(0).secretId, "x");
}

struct Row {
    std::int64_t pUid = 0;
    std::string template_;
    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
};
BOOST_DESCRIBE_STRUCT(Row, (), (pUid, template_))

TEST(Json, KeysFollowTheStyleOfTheRecord) {
    EXPECT_EQ(json::Text(json::ToValue(Row{1, "x"})), R"({"PUid":1,"Template":"x"})");
    EXPECT_EQ(json::SnakeCase("eventGateway_"), "event_gateway");
}

TEST(Json, WrongTypesNameTheMember) {
    try {
        // Each record on the way out puts its key in front, so the innermost name stands last; the
        // list adds no index.
        json::To<Outer>(json::Parse(R"({"keys":[{"secret_id":5}]})"));
        FAIL();
    } catch (const base::Error& error) {
        EXPECT_STREQ(error.what(), "keys: secret_id: expected a text, found a number");
    }
    EXPECT_THROW(json::To<Outer>(json::Parse(R"({"id":1.5})")), base::Error);
    EXPECT_THROW(json::To<Outer>(json::Parse("[]")), base::Error);
}

}  // namespace
