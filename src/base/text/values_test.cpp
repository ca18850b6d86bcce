/*
 * Checks the helpers of base/text/values.h at their limits: the shortest and longest password, the
 * shortest secret shown in part, and bytes beyond ASCII.
 */
#include "base/text/values.h"

#include <gtest/gtest.h>

namespace {

TEST(Values, StrongPasswords) {
    // The second has 6 bytes and the third 20, the two lengths that are just allowed.
    for (const char* strong : {"Abcde1!", "aB3_ef", "Abcdefghijklmnopq12!"})
        EXPECT_TRUE(base::CheckPasswordLever(strong)) << strong;
    // Apart from the empty one, each breaks a single rule: 5 bytes, 21 bytes, then no capital, no
    // small letter, no digit and no sign. The last has a sign, but '-' isn't in the set.
    for (const char* weak :
         {"", "aB3_e", "Abcdefghijklmnopqr12!", "abcde1!", "ABCDE1!", "Abcdef!", "Abcdef1", "Abcde1-"})
        EXPECT_FALSE(base::CheckPasswordLever(weak)) << weak;
}

TEST(Values, NamesThatMustNotBecomePaths) {
    for (const char* good : {"notes.txt", "x%2E%2Ey", "größe-1"}) EXPECT_FALSE(base::HasDangerousChars(good)) << good;
    for (const char* bad :
         {"a b", "../x", "x%2e%2ey", "a/b", "a\\b", "a\nb", "a?b", "a:b", "a*b", "a|b", "a\"b", "a<b", "a>b"})
        EXPECT_TRUE(base::HasDangerousChars(bad)) << bad;
    // The length is given because a plain C string would end at the NUL and leave only "a".
    EXPECT_TRUE(base::HasDangerousChars({"a\0b", 3}));
}

TEST(Values, SecretsAreShownMasked) {
    // In the last case "ä" is C3 A4. The first three bytes end with C3 alone, which becomes
    // U+FFFD.
    const std::pair<const char*, const char*> cases[] = {{"", ""},
                                                         {"  ", ""},
                                                         {"12345678", "****"},
                                                         {"123456789", "123****6789"},
                                                         {" 123456789\n", "123****6789"},
                                                         {"12\u00e4456789", "12\ufffd****6789"}};
    for (const auto& [secret, shown] : cases) EXPECT_EQ(base::MaskApiKey(secret), shown) << secret;
}

TEST(Values, Trimming) {
    EXPECT_EQ(base::Trim("\t a b\r\n"), "a b");
    EXPECT_EQ(base::Trim(" \n"), "");
    EXPECT_EQ(base::Lower("AZaz09Ä"), "azaz09Ä");
}

}  // namespace
