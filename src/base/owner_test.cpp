/*
 * Checks the order in which Owner destroys its objects, by services that each add a letter to a
 * shared log when they end.
 */
#include "base/owner.h"

#include <gtest/gtest.h>

#include <string>

namespace base {
namespace {

struct Service {
    Service(std::string& log, char letter) : log(log), letter(letter) {}
    ~Service() { log += letter; }

    std::string& log;
    char letter;
};

TEST(Owner, DestroysTheNewestFirst) {
    std::string log;
    {
        Owner owner;
        for (const char letter : {'a', 'b', 'c'}) EXPECT_EQ(owner.Make<Service>(log, letter).letter, letter);
        // All three must outlive the loop.
        EXPECT_EQ(log, "");
    }
    EXPECT_EQ(log, "cba");
}

}  // namespace
}  // namespace base
