/*
 * Runs the password check against real accounts and a cache, and reads the counters by their keys
 * to see what was counted. Most steps go through Try, which turns a refusal into its text, so that
 * the tests compare plain strings. Steps within a test build on each other: the counts left by
 * earlier lines decide what later ones get. The last test puts a recording cache in place of the
 * fixture's to see which lifetimes the counters are given.
 */
#include "accounts/sign_in.h"

#include "accounts/test_accounts.h"

namespace accounts {
namespace {

// Gives each test an enabled account "ann" with the password "Secret-1", which has not yet signed
// in from anywhere.
class SignInTest : public AccountsTest {
protected:
    static constexpr const char* kWrong = "requestError.invalidParams: invalid user or password not right";
    static constexpr const char* kHour =
        "requestError.invalidParams: too many failures, please try again after an hour";

    void SetUp() override {
        AccountsTest::SetUp();
        // A skip in the base class only ends its own SetUp. Without this check, Create would use
        // accounts_ before it is made.
        if (!IsSkipped()) Create("ann");
    }
    // Gives "" for a sign-in that succeeds. It also expects the returned name to equal the given
    // one, so it doesn't suit names that are stored in another form.
    std::string Try(const std::string& name, const std::string& password, const std::string& client = "10.0.0.1") {
        return FailureOf([&] { EXPECT_EQ(accounts_->signIn.CheckPassword(name, password, client).name, name); });
    }
    std::string Failures(const std::string& key) { return cache_->GetCacheValueString(key).value_or("none"); }
};
ON_EACH_DATABASE(SignInTest);

TEST_P(SignInTest, AnswersTheSameForEveryWrongSignIn) {
    // Create makes an enabled account, and EnableUser without a wanted state turns that around.
    accounts_->users.EnableUser(Create("off"));
    Create("ben");
    EXPECT_EQ(Try("ben", "Secret-1"), "");
    EXPECT_EQ(Failures("login_check_lv1#10.0.0.1"), "none");
    EXPECT_EQ(Try("ann", "secret-1"), kWrong);
    EXPECT_EQ(Try("nobody", "Secret-1"), kWrong);
    EXPECT_EQ(Try("off", "Secret-1"), kWrong);
    // Three names failed, one of them unknown and one disabled, but they share the address's
    // counter. The success before them added nothing.
    EXPECT_EQ(Failures("login_check_lv1#10.0.0.1"), "3");
    EXPECT_EQ(Failures("login_check_lv2#10.0.0.1"), "3");
}

TEST_P(SignInTest, FindsANameWhicheverWayItsAccentsAreTyped) {
    Create("Zo\u00EB");
    Create("Ha\u0300");  // as earlier versions have stored it
    // The first name is found once its accent is composed, the second just as it is typed.
    for (const auto& [typed, name] : {std::pair("Zoe\u0308", "Zo\u00EB"), std::pair("Ha\u0300", "Ha\u0300")}) {
        EXPECT_EQ(accounts_->signIn.CheckPassword(typed, "Secret-1", "10.0.0.1").name, name);
        // After the sign-in above, both spellings must lead to the account's own caller, not to
        // that of strangers.
        EXPECT_EQ(accounts_->signIn.CallerOf(typed, "10.0.0.1"), accounts_->signIn.CallerOf(name, "10.0.0.1"));
    }
}

TEST_P(SignInTest, TenFailuresLockOutTheirAddressOnly) {
    Create("ben");
    for (int failures = 0; failures < 9; ++failures) EXPECT_EQ(Try("ann", "guess"), kWrong);
    // Nine failures are not more than the limit of 9, so the address may still sign in. This
    // success doesn't reset the count either.
    EXPECT_EQ(Try("ben", "Secret-1"), "");
    EXPECT_EQ(Try("ann", "guess"), kWrong);
    // Ten failures are stored by now, so even the right password is refused before it is looked
    // at.
    EXPECT_EQ(Try("ann", "Secret-1"), kHour);
    EXPECT_EQ(Try("ann", "guess"), kHour);
    // The two refused tries were not counted.
    EXPECT_EQ(Failures("login_check_lv1#10.0.0.1"), "10");
    EXPECT_EQ(Try("ann", "Secret-1", "10.0.0.2"), "");

    cache_->DeleteCacheValue("login_check_lv1#10.0.0.1");  // as when its time is over
    EXPECT_EQ(Try("ann", "guess"), kWrong);
    EXPECT_EQ(Failures("login_check_lv1#10.0.0.1"), "1");
    // The long counter stood at 10 and has begun again together with the short one.
    EXPECT_EQ(Failures("login_check_lv2#10.0.0.1"), "1");
}

TEST_P(SignInTest, WhoHasSignedInFromAnAddressIsJudgedByHisOwnFailures) {
    Create("ben");
    Create("new");
    // These two sign-ins make the address known to both accounts, which gives each of them a
    // counter of its own.
    EXPECT_EQ(Try("ann", "Secret-1"), "");
    EXPECT_EQ(Try("ben", "Secret-1"), "");
    for (int failures = 0; failures < 10; ++failures) EXPECT_EQ(Try("ann", "guess"), kWrong);
    EXPECT_EQ(Try("ann", "Secret-1"), kHour);
    EXPECT_EQ(Try("ben", "Secret-1"), "");
    // The first failure of the strangers at this address. The loop further down adds nine more to
    // make ten.
    EXPECT_EQ(Try("nobody", "guess"), kWrong);
    accounts_->users.UpdatePassword("ann", "Secret-2");
    // The new password changes the mark in the caller's key, so ann's count starts from nothing
    // and her lockout is left behind.
    EXPECT_EQ(Try("ann", "guess"), kWrong);
    EXPECT_EQ(Try("ann", "Secret-2"), "");

    // Strangers there share their failures, whomever they pretend to be, until an administrator hands out a password.
    for (int failures = 1; failures < 10; ++failures) EXPECT_EQ(Try("nobody", "guess"), kWrong);
    // This account has never signed in from here and counts as a stranger, so the ten failures of
    // "nobody" refuse it.
    EXPECT_EQ(Try("new", "Secret-1"), kHour);
    EXPECT_EQ(Try("ben", "Secret-1"), "");
    accounts_->users.UpdatePassword("ben", "Secret-2");
    // A changed password alone moves only ben's own key. The strangers' key stays the same.
    EXPECT_EQ(Try("new", "Secret-1"), kHour);
    accounts_->signIn.ForgetStrangers();
    EXPECT_EQ(Try("new", "Secret-1"), "");
}

TEST_P(SignInTest, HundredFailuresInADayLockOutForLonger) {
    // Both counters are over their limits, 10 above 9 and 100 above 99. The long one is checked
    // first, so its text is the answer.
    cache_->SetCacheValue("login_check_lv1#10.0.0.1", "10", 600);
    cache_->SetCacheValue("login_check_lv2#10.0.0.1", "100", 600);
    EXPECT_EQ(Try("ann", "Secret-1"), "requestError.invalidParams: too many failures, please try again after 30 days");
}

// A cache whose counters' TTLs can be inspected.
class WatchedCache final : public state::Cache {
public:
    void SetCacheValue(const std::string& key, std::string value, std::int64_t seconds) override {
        inner_->SetCacheValue(key, std::move(value), seconds);
    }
    void AddCacheValue(const std::string& key, std::string value, std::int64_t seconds) override {
        inner_->AddCacheValue(key, std::move(value), seconds);
    }
    void ReplaceCacheValue(const std::string& key, std::string value, std::int64_t seconds) override {
        inner_->ReplaceCacheValue(key, std::move(value), seconds);
    }
    void DeleteCacheValue(const std::string& key) override { inner_->DeleteCacheValue(key); }
    std::optional<std::string> GetCacheValueString(const std::string& key) override {
        return inner_->GetCacheValueString(key);
    }
    bool IsCacheValueExist(const std::string& key) override { return inner_->IsCacheValueExist(key); }
    bool SetExpiry(const std::string& key, std::int64_t seconds) override {
        // Written down as key=seconds, in the order of the calls. Besides this, only CountTogether
        // records anything; the other methods just pass their call on.
        lives.push_back(key + "=" + std::to_string(seconds));
        return inner_->SetExpiry(key, seconds);
    }
    std::vector<std::int64_t> CountTogether(std::span<const Counter> counters) override {
        for (const Counter& counter : counters) lives.push_back(counter.key + "=" + std::to_string(counter.seconds));
        return inner_->CountTogether(counters);
    }
    void AddToSortedSets(std::span<const Addition> additions) override { inner_->AddToSortedSets(additions); }
    std::vector<std::string> ReadSortedSets(std::span<const std::string> keys) override {
        return inner_->ReadSortedSets(keys);
    }
    void DeleteSortedSet(const std::string& key) override { inner_->DeleteSortedSet(key); }

    std::vector<std::string> lives;

private:
    std::unique_ptr<state::Cache> inner_ = state::MemoryCache();
};

TEST_P(SignInTest, EveryTryDuringALockoutRestartsTheHour) {
    WatchedCache cache;
    // Uses the fixture's accounts, but counts in the watched cache, so the fixture's own cache_
    // sees nothing of these tries.
    SignIn sign_in(accounts_->users, cache);
    const auto guess = [&] { return FailureOf([&] { sign_in.CheckPassword("ann", "guess", "::1"); }); };
    guess();
    // A first failure only starts the two windows. The address ::1 is counted as its network,
    // ::/64.
    EXPECT_EQ(cache.lives, (std::vector<std::string>{"login_check_lv1#::/64=600", "login_check_lv2#::/64=86400"}));
    // Nine more failures bring the count to ten, which the next try finds.
    for (int failures = 1; failures < 10; ++failures) guess();
    cache.lives.clear();
    EXPECT_EQ(guess(), kHour);
    EXPECT_EQ(guess(), kHour);
    // Each refused try sets the hour once and counts nothing, or the windows of 600 and 86400
    // seconds would show up here again.
    EXPECT_EQ(cache.lives, (std::vector<std::string>{"login_check_lv1#::/64=3600", "login_check_lv1#::/64=3600"}));
}

}  // namespace
}  // namespace accounts
