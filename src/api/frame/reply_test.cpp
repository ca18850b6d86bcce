/*
 * Pins the exact bytes of the bodies: a success ends in a newline and an error does not.
 */
#include "api/frame/reply.h"

#include <gtest/gtest.h>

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

}  // namespace
}  // namespace api
