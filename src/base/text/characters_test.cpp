/*
 * Checks how characters are composed and classified, with texts that have invalid bytes among
 * them, and that a huge run of accents takes no excessive time.
 */
#include "base/text/characters.h"

#include <gtest/gtest.h>

#include <ctime>

namespace base {
namespace {

TEST(Characters, AccentsBecomePartOfTheirLetters) {
    const std::pair<const char*, const char*> cases[] = {
        {"Cafe\u0301 und U\u0308bersicht", "Caf\u00e9 und \u00dcbersicht"},
        {"Caf\u00e9", "Caf\u00e9"},
        {"\u1112\u1161\u11ab", "\ud55c"},  // Korean
        {"\u0438\u0306", "\u0439"},
        {"姓名", "姓名"},
        {"x\u0301", "x\u0301"},  // no such letter
        {"e\u0301 \xE4", "e\u0301 \xE4"},
    };
    for (const auto& [text, expected] : cases) EXPECT_EQ(Composed(text), expected) << text;
}

TEST(Characters, OnlyThePlainFormReplacesWhatLooksDifferent) {
    // Has a ligature, a wide digit and a separate accent: both forms join the accent, and only the
    // plain one changes the other two.
    constexpr char text[] = "\ufb01x １ e\u0301";
    EXPECT_EQ(Composed(text), "\ufb01x １ \u00e9");
    EXPECT_EQ(ComposedPlainly(text), "fix 1 \u00e9");
    // With an invalid byte, even the ligature stays.
    EXPECT_EQ(ComposedPlainly("\ufb01 \xE4"), "\ufb01 \xE4");
}

TEST(Characters, ThousandsOfAccentsAreSoonInOrder) {
    std::string mixed = "a";
    std::string above;
    std::string below;
    for (int pair = 0; pair < 40'000; ++pair) {
        mixed += "\u0301\u0323";
        above += "\u0301";
        below += "\u0323";
    }
    const std::clock_t begin = std::clock();
    // The first dot below joins the "a", so its two bytes are missing from `below`. The other dots
    // come before all the accents above, which have the higher class.
    EXPECT_EQ(Composed(mixed), "\u1ea1" + below.substr(2) + above);
    // This is processor time, which other programs on a busy machine don't use up.
    EXPECT_LT(std::clock() - begin, 2 * CLOCKS_PER_SEC);
}

TEST(Characters, LettersOfEveryScriptAreKnown) {
    for (const char* letter : {"a", "7", "é", "姓", "م", "٣", "\u064e", "\u200c"}) EXPECT_TRUE(IsLetterOrDigit(letter));
    for (const char* other : {" ", "_", "€", "\u00a0", "。", "\xE4"}) EXPECT_FALSE(IsLetterOrDigit(other)) << other;
}

}  // namespace
}  // namespace base
