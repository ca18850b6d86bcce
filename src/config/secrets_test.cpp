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
        std::string form = testing::TempDir() + "secretsXXXXXX";
        folder_ = mkdtemp(form.data());
    }
    void TearDown() override { std::filesystem::remove_all(folder_); }

    std::string folder_;
};

TEST_F(Secrets, AreGeneratedOnceAndKept) {
    std::filesystem::create_directory(folder_ + "/conf");
    std::ofstream(folder_ + "/conf/app.conf") << "Domain = x\n[prod]\nhttpport = 1";
    config::CmdFlag first;
    config::CompleteSecrets(first, folder_, false);
    EXPECT_EQ(first.initPassword.size(), 12u);
    EXPECT_EQ(first.salt.size(), 11u);
    EXPECT_EQ(first.credentialKey.size(), 16u);

    config::CmdFlag second;
    config::CompleteSecrets(second, folder_, true);
    EXPECT_EQ(second.salt, first.salt);
    EXPECT_EQ(second.credentialKey, first.credentialKey);

    struct stat status {};
    ASSERT_EQ(stat((folder_ + "/conf/app.conf").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600u);
    std::ifstream file(folder_ + "/conf/app.conf");
    const std::string text((std::istreambuf_iterator<char>(file)), {});
    EXPECT_NE(text.find("Domain = x\n[prod]\nhttpport = 1"), std::string::npos);
}

TEST_F(Secrets, AreNeverRegeneratedWhenAccountsExist) {
    config::CmdFlag flag;
    EXPECT_THROW(config::CompleteSecrets(flag, folder_, true), base::Error);
    EXPECT_FALSE(std::filesystem::exists(folder_ + "/conf/app.conf"));
}

TEST_F(Secrets, RefuseKeysThatTheCipherCannotUse) {
    config::CmdFlag flag;
    flag.credentialKey = "too short";
    EXPECT_THROW(config::CompleteSecrets(flag, folder_, false), base::Error);
}

}  // namespace
