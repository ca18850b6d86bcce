/*
 * Runs both functions against a real conf/app.conf in a temporary folder that each test gets for
 * itself. Most of the cases are about a second start, which has to find what the first one left in
 * the file.
 */
#include "config/secrets.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "base/error.h"

namespace {

class Secrets : public testing::Test {
protected:
    void SetUp() override {
        // mkdtemp replaces the six X in place, so it needs a string that it may write to.
        std::string form = testing::TempDir() + "secretsXXXXXX";
        folder_ = mkdtemp(form.data());
    }
    void TearDown() override { std::filesystem::remove_all(folder_); }

    std::string folder_;
};

TEST_F(Secrets, AreGeneratedOnceAndKept) {
    std::filesystem::create_directory(folder_ + "/conf");
    // Has an empty Salt, a section and a last line without a line break, which AddSettings must
    // all carry over.
    std::ofstream(folder_ + "/conf/app.conf") << "Domain = x\nSalt =\n[prod]\nhttpport = 1";
    config::CmdFlag first;
    config::CompleteSecrets(first, folder_, false);
    EXPECT_EQ(first.initPassword.size(), 12u);
    EXPECT_EQ(first.salt.size(), 11u);
    EXPECT_EQ(first.credentialKey.size(), 16u);

    config::CmdFlag second;
    // With users, a missing Salt or CredentialKey would throw, so this passes only when both are
    // read back from the file.
    config::CompleteSecrets(second, folder_, true);
    EXPECT_EQ(second.salt, first.salt);
    EXPECT_EQ(second.credentialKey, first.credentialKey);

    struct stat status {};
    ASSERT_EQ(stat((folder_ + "/conf/app.conf").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    std::ifstream file(folder_ + "/conf/app.conf");
    const std::string text((std::istreambuf_iterator<char>(file)), {});
    // Only the empty Salt has become a comment. Left as it was, it would count more than the drawn
    // one above it.
    EXPECT_NE(text.find("Domain = x\n# Salt =\n[prod]\nhttpport = 1"), std::string::npos);
}

TEST_F(Secrets, AreNeverRegeneratedWhenAccountsExist) {
    config::CmdFlag flag;
    EXPECT_THROW(config::CompleteSecrets(flag, folder_, true), base::Error);
    EXPECT_FALSE(std::filesystem::exists(folder_ + "/conf/app.conf"));
}

// In a file, `written` says so for a server that is launched elsewhere, with settings of its own that don't.
TEST_F(Secrets, ScriptsHaveUsersOfTheirOwnAsTheFileSaysElseAsTheFirstStartDecides) {
    const struct {
        // `has_users` is the expected enableScriptUser, and `is_decided` tells whether
        // `is_possible` is asked.
        std::string written;
        bool is_first_start, has_users, is_decided;
    } cases[] = {{"EnableScriptUser = true", false, true, false}, {"EnableScriptUser = yes", false, true, false},
                 {"EnableScriptUser = 1", false, true, false},    {"[prod]\nEnableScriptUser = On", false, true, false},
                 {"EnableScriptUser = off", true, false, false},  {"EnableScriptUser = sure", true, true, true},
                 {"EnableScriptUser =", true, true, true},        {"Domain = x", true, true, true},
                 {"EnableScriptUser = sure", false, false, false}};
    std::filesystem::create_directory(folder_ + "/conf");
    for (const auto& one : cases) {
        std::ofstream(folder_ + "/conf/app.conf") << one.written;
        bool is_decided = false;
        // The second round is a later start on the file that the first has left. It must come to
        // the same result, though it may not decide anything itself.
        for (const bool is_first_start : {one.is_first_start, false}) {
            config::CmdFlag flag{.runMode = "prod"};
            // Answers yes and notes that it was asked; the note stays set over both rounds.
            config::SettleScriptUser(flag, folder_, is_first_start, [&] { return is_decided = true; });
            EXPECT_EQ(flag.enableScriptUser, one.has_users) << one.written << is_first_start;
        }
        EXPECT_EQ(is_decided, one.is_decided) << one.written;
    }
}

TEST_F(Secrets, RefuseKeysThatTheCipherCannotUse) {
    config::CmdFlag flag;
    // Nine characters instead of 16. The other secrets are missing and get drawn, so it is the
    // length check that throws.
    flag.credentialKey = "too short";
    EXPECT_THROW(config::CompleteSecrets(flag, folder_, false), base::Error);
}

}  // namespace
