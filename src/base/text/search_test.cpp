/*
 * Holds Find, Contains and FindAll to the places std::string_view::find would give, overlapping
 * ones included, and to a time limit on input that repeats itself.
 */
#include "base/text/search.h"

#include <gtest/gtest.h>

#include <ctime>
#include <string>

namespace base {
namespace {

TEST(Search, FindsEveryPlace) {
    const struct {
        std::string_view text;
        std::string_view wanted;
        std::vector<std::size_t> places;
    } cases[] = {
        {"one two one", "one", {0, 8}},  {"aaaa", "aa", {0, 1, 2}}, {"abacababacab", "abacab", {0, 6}},
        {"aabaaabaaac", "aabaaac", {4}}, {"one", "one more", {}},   {"", "a", {}},
    };
    for (const auto& [text, wanted, places] : cases) {
        EXPECT_EQ(FindAll(text, wanted), places) << wanted;
        EXPECT_EQ(Contains(text, wanted), !places.empty()) << wanted;
        // The last round starts one past the end, where Find must answer npos and not read beyond
        // the text, even for an empty rest.
        for (std::size_t from = 0; from <= text.size() + 1; ++from)
            EXPECT_EQ(Find(text, wanted, from), text.find(wanted, from)) << wanted << from;
    }
    EXPECT_TRUE(Contains(std::string_view(), ""));
}

TEST(Search, TakesNoLongerWhereALongTextIsNearlyEverywhere) {
    const std::string text(1'000'000, 'a');
    const std::string wanted = std::string(500'000, 'a') + 'b';
    const std::clock_t begin = std::clock();
    EXPECT_FALSE(Contains(text, wanted));
    EXPECT_TRUE(FindAll(text, wanted).empty());
    // A run of 500,000 letters fits at each start from 0 to 500,000, since places may overlap:
    // 500,001 in all.
    EXPECT_EQ(FindAll(text, std::string(500'000, 'a')).size(), 500'001);
    EXPECT_LT(std::clock() - begin, 2 * CLOCKS_PER_SEC);
}

}  // namespace
}  // namespace base
