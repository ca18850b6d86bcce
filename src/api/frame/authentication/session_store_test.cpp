/*
 * Tests both session stores through their public interface, and the check of an id's form. A
 * restart is played by making a second file store on the same folder, since its memory starts
 * empty and it must read the files. Age is played by setting the files' modification times back.
 */
#include "api/frame/authentication/session_store.h"

#include <gtest/gtest.h>
#include <stdlib.h>
#include <sys/stat.h>

#include "base/files/files.h"
#include "state/cache.h"

namespace api {
namespace {

// Gives each test its own temporary folder and deletes it afterwards.
class SessionStoreTest : public testing::Test {
protected:
    SessionStoreTest() {
        // mkdtemp writes the final name over the X's, so this must be a writable array.
        char name[] = "/tmp/sessions-XXXXXX";
        folder_ = mkdtemp(name);
    }
    ~SessionStoreTest() override { std::filesystem::remove_all(folder_); }

    // Doesn't exist at first, so the store has to create it and its mode can be tested.
    std::filesystem::path Files() const { return folder_ / "session"; }
    // Returns the first entry listed. Call it only while the folder holds exactly one file.
    std::filesystem::path OnlyFile() const { return *std::filesystem::directory_iterator(Files()); }

    std::filesystem::path folder_;
};

TEST_F(SessionStoreTest, KeepsSessionsOverARestart) {
    // The store is gone at the end of this statement; only the file is left.
    const std::string id = FileSessions(Files())->Create({{"user", "ann"}});
    EXPECT_TRUE(IsSessionId(id));
    struct stat folder, file;
    ASSERT_EQ(stat(Files().c_str(), &folder), 0);
    ASSERT_EQ(stat(OnlyFile().c_str(), &file), 0);
    EXPECT_EQ(folder.st_mode & 0777, 0700u);
    EXPECT_EQ(file.st_mode & 0777, 0600u);

    const auto store = FileSessions(Files());
    EXPECT_EQ(store->Find(id), (SessionValues{{"user", "ann"}}));
    store->Change(id, {{"logo", "x"}});
    // A third store shows that the change reached the file and kept the other value.
    EXPECT_EQ(FileSessions(Files())->Find(id), (SessionValues{{"logo", "x"}, {"user", "ann"}}));
}

TEST_F(SessionStoreTest, NoFileGivesACookieAway) {
    const std::string id(64, 'a');
    base::MakeFolder(Files(), 0700);
    // Named by the cookie itself, as the store's constructor expects of old files, which it
    // renames.
    base::WriteFileSafely(Files() / id, R"({"user":"ann"})", 0600);
    const auto store = FileSessions(Files());
    EXPECT_EQ(store->Find(id), (SessionValues{{"user", "ann"}}));
    // The file's name is a digest of the same form as an id. Used as a cookie it is hashed again,
    // and so leads to no file.
    EXPECT_EQ(store->Find(OnlyFile().stem()), std::nullopt);

    const std::string fresh = store->Create({{"user", "ben"}});
    // Looks for both cookies in the path as well as in the content of each file.
    for (const std::filesystem::path& file : std::filesystem::directory_iterator(Files()))
        for (const std::string& cookie : {id, fresh})
            EXPECT_EQ((file.string() + *base::ReadFile(file)).find(cookie), std::string::npos);
}

// Two stores on one cache stand for two processes: what one creates, the other can change and
// remove.
TEST(CachedSessions, AreSharedAndStayRemoved) {
    const auto cache = state::MemoryCache();
    const auto one = CachedSessions(*cache), other = CachedSessions(*cache);
    const std::string id = one->Create({{"user", "ann"}});
    EXPECT_FALSE(cache->IsCacheValueExist("session#" + id));
    other->Change(id, {{"logo", "x"}});
    EXPECT_EQ(one->Find(id), (SessionValues{{"logo", "x"}, {"user", "ann"}}));
    other->Remove(id);
    one->Change(id, {{"user", "ann"}});
    EXPECT_EQ(one->Find(id), std::nullopt);
}

TEST_F(SessionStoreTest, NothingBringsARemovedSessionBack) {
    const auto store = FileSessions(Files());
    const std::string id = store->Create({{"user", "ann"}});
    store->Remove(id);
    // Like a request that finishes after the sign-out. Neither this store's memory nor a new store
    // may know the session then.
    store->Change(id, {{"user", "ann"}});
    EXPECT_EQ(store->Find(id), std::nullopt);
    EXPECT_EQ(FileSessions(Files())->Find(id), std::nullopt);
}

TEST_F(SessionStoreTest, ForgetsSessionsADayAfterTheirLastUse) {
    const std::string old = FileSessions(Files())->Create({{"user", "ann"}});
    // Taken before the second session exists, while there is still just one file.
    const auto old_file = OnlyFile();
    const std::string young = FileSessions(Files())->Create({{"user", "ben"}});
    for (const std::filesystem::path& file : std::filesystem::directory_iterator(Files())) {
        // The old file is 1441 minutes old, one past the limit of 1440; the young one, at 1380, is
        // within it.
        const std::chrono::minutes age{file == old_file ? 24 * 60 + 1 : 23 * 60};
        std::filesystem::last_write_time(file, std::filesystem::file_time_type::clock::now() - age);
    }
    // A new store is needed, as the earlier ones took their memory with them. Its constructor
    // sweeps the old file away.
    const auto store = FileSessions(Files());
    EXPECT_EQ(store->Find(old), std::nullopt);
    EXPECT_FALSE(std::filesystem::exists(old_file));
    EXPECT_NE(store->Find(young), std::nullopt);
    // Finding the young session must have set its file's time from 23 hours ago to now.
    const auto used = std::filesystem::last_write_time(OnlyFile());
    EXPECT_LT(std::filesystem::file_time_type::clock::now() - used, std::chrono::minutes(1));
}

TEST(SessionId, AcceptsOnlyItsOwnForm) {
    const std::string id(64, 'a');
    EXPECT_TRUE(IsSessionId(id));
    // In turn: empty, 63 characters, 65 characters, the right length with a path in it, and upper
    // case.
    for (const std::string& text : {std::string(), id.substr(1), id + "a", "../" + id.substr(3), std::string(64, 'A')})
        EXPECT_FALSE(IsSessionId(text)) << text;
}

}  // namespace
}  // namespace api
