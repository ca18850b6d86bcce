/*
 * Tests that look-ups of variables through the cache agree with the table after changes. Most
 * steps go through EnvVars itself. Where a test needs an expired entry, an overtaken reader or a
 * row that no change announced, it reaches past EnvVars into the cache or the table. The cache
 * keys written out here have to match those that EnvVars builds from project and key.
 */
#include "accounts/projects/env_vars.h"

#include "accounts/test_accounts.h"

namespace accounts {
namespace {

class EnvVarsTest : public AccountsTest {
protected:
    EnvVars& Variables() { return accounts_->envVars; }
    void Add(const std::string& key, const std::string& value, const std::string& project = "p") {
        Variables().AddEnvVariable({.project = project, .key = key, .type = "string", .value = value});
    }
    std::string Look(const std::string& key) { return Variables().GetEnvVarFromCache("p", key); }
};
ON_EACH_DATABASE(EnvVarsTest);

TEST_P(EnvVarsTest, LookUpsFollowEveryChange) {
    EXPECT_EQ(Look("HOST"), "");
    Add("HOST", "a");
    Add("HOST", "elsewhere", "q");
    EXPECT_EQ(Look("HOST"), "a");

    auto variable = Variables().GetEnvVariableByUser("HOST", "p").value();
    variable.value = "b";
    EXPECT_TRUE(Variables().UpdateEnvVariable(variable));
    EXPECT_EQ(Look("HOST"), "b");
    EXPECT_EQ(Variables().GetEnvVariableByUser("HOST", "p")->value, "b");
    EXPECT_EQ(Variables().GetAllEnvVariableList("p", "", 10, 0).list.at(0).value, "b");

    EXPECT_EQ(Variables().DeleteEnvVariables("p", {}), 0);
    // The key without a row adds 0 to the count, so the sum is 1.
    EXPECT_EQ(Variables().DeleteEnvVariables("p", {"HOST", "absent"}), 1);
    EXPECT_EQ(Look("HOST"), "");
    EXPECT_EQ(Variables().GetEnvVarFromCache("q", "HOST"), "elsewhere");
}

TEST_P(EnvVarsTest, LookUpsReadTheTableOnce) {
    Add("HOST", "a");
    // Add leaves an empty entry, which keeps look-ups from caching. Deleting it stands in for its
    // expiry, so that the next look-up stores the value.
    cache_->DeleteCacheValue("env_var_p_HOST");
    EXPECT_EQ(Look("HOST"), "a");
    // Removes the row without invalidating, so the second "a" can only come from the cache.
    Write([&](storage::Connection& connection) { connection.Delete<EnvVariable>("where project=?", "p"); });
    EXPECT_EQ(Look("HOST"), "a");
}

TEST_P(EnvVarsTest, AReaderThatIsOvertakenByAChangeCachesNothing) {
    Add("HOST", "old");
    cache_->DeleteCacheValue("env_var_p_HOST");
    EXPECT_EQ(Look("HOST"), "old");
    const std::string entry = cache_->GetCacheValueString("env_var_p_HOST").value();
    Variables().DeleteEnvVariables("p", {"HOST"});
    // Plays a reader that read the row before the deletion and stores it after. The empty entry
    // left by the deletion has to withstand this add.
    cache_->AddCacheValue("env_var_p_HOST", entry, 60);
    EXPECT_EQ(Look("HOST"), "");
}

TEST_P(EnvVarsTest, KeyHasOneValueOfOneType) {
    Add("PORT", "http");
    auto old = Variables().GetEnvVariableByUser("PORT", "p").value();
    Variables().AddEnvVariable({.project = "p", .key = "PORT", .type = "number", .value = "80"});
    old.value = "https";
    // The row is a "number" by now, so the condition on the old type "string" matches nothing.
    EXPECT_FALSE(Variables().UpdateEnvVariable(old));
    const auto page = Variables().GetAllEnvVariableList("p", "", 10, 0);
    ASSERT_EQ(page.total, 1);
    EXPECT_EQ(page.list[0].type + " " + page.list[0].value, "number 80");
}

TEST_P(EnvVarsTest, FailedReadIsNotCached) {
    Write([](storage::Connection& connection) { connection.Execute("drop table env_variable"); });
    // The read throws before anything is added to the cache. A cached "" would hide the row
    // inserted below.
    EXPECT_THROW(Look("HOST"), base::Error);
    databases_->Main().Prepare(Tables());
    Write([](storage::Connection& connection) {
        EnvVariable variable{.project = "p", .key = "HOST", .value = "a"};
        connection.Insert(variable);
    });
    EXPECT_EQ(Look("HOST"), "a");
}

TEST_P(EnvVarsTest, ListIsSearchedByKey) {
    for (const char* key : {"HOST", "phone", "port", "ho_me"}) Add(key, "x");
    Add("HOST", "x", "q");
    const auto page = Variables().GetAllEnvVariableList("p", "ho", 2, 0);
    // The total ignores the limit of 2: HOST, phone and ho_me contain "ho" in either case, port
    // doesn't.
    EXPECT_EQ(page.total, 3);
    EXPECT_EQ(Each(page.list, &EnvVariable::key), (std::vector<std::string>{"ho_me", "phone"}));
    EXPECT_EQ(Variables().GetAllEnvVariableList("p", "o_m", 10, 0).total, 1);
}

}  // namespace
}  // namespace accounts
