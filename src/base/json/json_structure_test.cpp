/*
 * Tests which texts ParseStructure takes, with depths on both sides of its limit.
 */
#include "base/json/json_structure.h"

#include <gtest/gtest.h>

#include <string>

namespace json {
namespace {

TEST(ParseStructure, TakesObjectsAndListsThatADocumentCanHold) {
    const auto nested = [](std::size_t depth) { return std::string(depth, '[') + std::string(depth, ']'); };
    for (const std::string& text : {std::string(" {\"a\": [1]}\n"), nested(400)}) EXPECT_TRUE(ParseStructure(text));
    for (const char* text : {"", "7", "\"text\"", "[1", "{} {}"}) EXPECT_FALSE(ParseStructure(text)) << text;
    // Still within the parser's 500 levels, so the limit of 450 is what refuses it.
    EXPECT_FALSE(ParseStructure(nested(499)));
}

}  // namespace
}  // namespace json
