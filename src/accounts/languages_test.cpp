/*
 * Checks that a choice needs an account and outlives its cache entry.
 */
#include "accounts/languages.h"

#include "accounts/test_accounts.h"

namespace accounts {
namespace {

class LanguagesTest : public AccountsTest {};
ON_EACH_DATABASE(LanguagesTest);

TEST_P(LanguagesTest, KeepsWhatTheUserChose) {
    Languages& languages = accounts_->languages;
    // Changes no row, so nothing is cached either.
    languages.SetLanguage("ann", "de");  // no such account yet
    EXPECT_EQ(languages.GetLanguage("ann"), "en");
    Create("ann");
    EXPECT_EQ(languages.GetLanguage("ann"), "en");
    languages.SetLanguage("ann", "ru");
    EXPECT_EQ(languages.GetLanguage("ann"), "ru");
    // Forces the next read to the row, which puts the entry back.
    cache_->DeleteCacheValue("lang#ann");
    EXPECT_EQ(languages.GetLanguage("ann"), "ru");
    EXPECT_EQ(cache_->GetCacheValueString("lang#ann"), "ru");
}

}  // namespace
}  // namespace accounts
