#include "api/frame/reply.h"

#include <gtest/gtest.h>

#include "api/frame/masking.h"

namespace api {
namespace {

TEST(Envelope, HasTheseBytes) {
    EXPECT_EQ(SuccessBody(*Ok().value), "{\"response\":{}}\n");
    EXPECT_EQ(SuccessBody(nullptr), "{\"response\":{}}\n");
    EXPECT_EQ(SuccessBody("a<b&c"), "{\"response\":\"a<b&c\"}\n");
    EXPECT_EQ(SuccessBody(*List(3, std::vector<std::string>()).value), "{\"response\":{\"total\":3,\"list\":[]}}\n");
    EXPECT_EQ(ErrorBody("permissionDenied", "a<b&c"),
              R"({"response":{"error":{"code":"permissionDenied","message":"a\u003cb\u0026c"}}})");
}

TEST(Masking, HidesSecretsAtAnyDepth) {
    const auto masked = [](const char* text) { return MaskedText(json::Parse(text)); };
    EXPECT_EQ(masked(R"({"name":"a","newPassword":"p","list":[{"secret_id":"s"}],"keyword":"k"})"),
              R"({"name":"a","newPassword":"****","list":[{"secret_id":"****"}],"keyword":"k"})");
    EXPECT_EQ(masked(R"({"text":"{\"token\":{\"value\":1},\"a\":2}"})"), R"({"text":"{\"token\":\"****\",\"a\":2}"})");
    EXPECT_EQ(masked(R"({"value":"v","Set-Cookie":["c"],"Authorization":"a"})"),
              R"({"value":"****","Set-Cookie":"****","Authorization":"****"})");
    EXPECT_EQ(masked(R"({"text":"[x"})"), R"({"text":"[x"})");
}

TEST(Masking, CutsLongAnswers) {
    json::Array list;
    for (int at = 0; at < 100'000; ++at) list.push_back(json::Object{{"name", std::string(100, 'x')}});
    EXPECT_LE(MaskedText(list, 1000).size(), 1000u);
    EXPECT_LE(MaskedText(json::Value(std::string(100'000, 'x')), 1000).size(), 1000u);
}

}  // namespace
}  // namespace api
