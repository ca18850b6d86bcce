/*
 * Pins the exact bytes StringToSign yields when one query arrives in different spellings, since
 * any changed byte would invalidate callers' signatures.
 */
#include "api/frame/authentication/signature.h"

#include <gtest/gtest.h>

namespace api {
namespace {

TEST(Signature, CoversTheQueryInOneOrder) {
    http::Request request;
    request.method = "GET";
    request.path = "/v1/agent/list";
    const auto text = [&](const char* query) {
        request.query = http::Parameters::Parse(query);
        return StringToSign(request, "1700000000");
    };
    // Names are sorted and values decoded; after a=x%20y, the second a leaves no trace.
    EXPECT_EQ(text("b=2&a=x%20y&a=3"), "GET\n/v1/agent/list\na=x y&b=2\n1700000000");
    EXPECT_EQ(text("a=x+y&b=2"), "GET\n/v1/agent/list\na=x y&b=2\n1700000000");
    EXPECT_EQ(text("flag"), "GET\n/v1/agent/list\nflag=\n1700000000");
    EXPECT_EQ(text("a=%0A&b="), "GET\n/v1/agent/list\na=\n&b=\n1700000000");
    EXPECT_EQ(text(""), "GET\n/v1/agent/list\n\n1700000000");
}

}  // namespace
}  // namespace api
