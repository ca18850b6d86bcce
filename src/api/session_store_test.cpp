#include "api/session_store.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>

namespace api {
namespace {

class SessionStoreTest : public testing::Test {
protected:
    SessionStoreTest() {
        char name[] = "/tmp/sessions-XXXXXX";
        folder_ = mkdtemp(name);
    }
    ~SessionStoreTest() override { std::filesystem::remove_all(folder_); }

    std::filesystem::path Files() const { return folder_ / "session"; }

    std::filesystem::path folder_;
};

TEST_F(SessionStoreTest, KeepsSessionsOverARestart) {
    const std::string id = FileSessions(Files())->Create({{"user", "ann"}});
    EXPECT_TRUE(IsSessionId(id));
    struct stat folder, file;
    ASSERT_EQ(stat(Files().c_str(), &folder), 0);
    ASSERT_EQ(stat((Files() / id).c_str(), &file), 0);
    EXPECT_EQ(folder.st_mode & 0777, 0700u);
    EXPECT_EQ(file.st_mode & 0777, 0600u);

    const auto store = FileSessions(Files());
    EXPECT_EQ(store->Find(id), (SessionValues{{"user", "ann"}}));
    store->Change(id, {{"logo", "x"}});
    EXPECT_EQ(FileSessions(Files())->Find(id), (SessionValues{{"logo", "x"}, {"user", "ann"}}));
}

TEST_F(SessionStoreTest, NothingBringsARemovedSessionBack) {
    const auto store = FileSessions(Files());
    const std::string id = store->Create({{"user", "ann"}});
    store->Remove(id);
    store->Change(id, {{"user", "ann"}});
    EXPECT_EQ(store->Find(id), std::nullopt);
    EXPECT_EQ(FileSessions(Files())->Find(id), std::nullopt);
}

TEST_F(SessionStoreTest, ForgetsSessionsADayAfterTheirLastUse) {
    const std::string old = FileSessions(Files())->Create({{"user", "ann"}});
    const std::string young = FileSessions(Files())->Create({{"user", "ben"}});
    const auto age = [&](const std::string& id, std::chrono::seconds by) {
        std::filesystem::last_write_time(Files() / id, std::filesystem::file_time_type::clock::now() - by);
    };
    age(old, std::chrono::hours(24) + std::chrono::minutes(1));
    age(young, std::chrono::hours(23));
    const auto store = FileSessions(Files());
    EXPECT_EQ(store->Find(old), std::nullopt);
    EXPECT_FALSE(std::filesystem::exists(Files() / old));
    EXPECT_NE(store->Find(young), std::nullopt);
    const auto used = std::filesystem::last_write_time(Files() / young);
    EXPECT_LT(std::filesystem::file_time_type::clock::now() - used, std::chrono::minutes(1));
}

TEST(SessionId, AcceptsOnlyItsOwnForm) {
    const std::string id(64, 'a');
    EXPECT_TRUE(IsSessionId(id));
    for (const std::string& text : {std::string(), id.substr(1), id + "a", "../" + id.substr(3), std::string(64, 'A')})
        EXPECT_FALSE(IsSessionId(text)) << text;
}

}  // namespace
}  // namespace api
