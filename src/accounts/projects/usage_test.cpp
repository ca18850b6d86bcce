/*
 * Measures real folders below a temporary directory and compares the figures with the project's
 * row and the cache. The second test changes the tree from another thread during the walk.
 */
#include "accounts/projects/usage.h"

#include <fstream>
#include <thread>

#include "accounts/projects/projects.h"
#include "accounts/test_accounts.h"

namespace accounts {
namespace {

namespace fs = std::filesystem;

class UsageTest : public AccountsTest {
protected:
    void SetUp() override {
        AccountsTest::SetUp();
        // A skip in the base's SetUp returns only from there, so this one has to stop by itself.
        if (IsSkipped()) return;
        // The process id keeps test processes that run side by side out of each other's files.
        spaces_ = testing::TempDir() + "quenrift-usage-" + std::to_string(getpid());
        project_ = accounts_->projects.CreateProject("ann", "Garden");
        usage_ = std::make_unique<Usage>(*databases_, *cache_, spaces_);
    }
    void TearDown() override { fs::remove_all(spaces_); }

    void File(const fs::path& path, std::size_t bytes) {
        fs::create_directories((spaces_ / project_ / path).parent_path());
        std::ofstream(spaces_ / project_ / path) << std::string(bytes, 'x');
    }
    Project Row() { return accounts_->projects.GetProjectByUuid(project_).value(); }

    fs::path spaces_;
    std::string project_;
    std::unique_ptr<Usage> usage_;
};
ON_EACH_DATABASE(UsageTest);

TEST_P(UsageTest, CountsFilesButFollowsNoLinks) {
    File("notes/a.txt", 1024);
    File("snippet/b.lua", 512);
    // Leads back to the top: a walk that followed it would meet the same files again and again.
    fs::create_directory_symlink(spaces_, spaces_ / project_ / "round");
    fs::create_symlink("nowhere", spaces_ / project_ / "broken");
    usage_->UpdateFileAndSnippetInfoMng({});

    const Project row = Row();
    EXPECT_EQ(row.fileCount, 2);
    // 1024 and 512 bytes make 1536, which is 1.5 KiB; the snippet alone makes 0.5.
    EXPECT_EQ(row.fileSize, 1.5);
    EXPECT_EQ(row.snippetCount, 1);
    EXPECT_EQ(row.snippetSize, 0.5);
    EXPECT_EQ(cache_->GetCacheValueString("space/" + project_ + "/fileSize"), "1.5");

    // Lets the clock move on, so that a needless write would show as a different time.
    std::this_thread::sleep_for(std::chrono::milliseconds(2));
    usage_->UpdateFileAndSnippetInfoMng({});
    EXPECT_EQ(Row().updateAt, row.updateAt);  // nothing changed, nothing written

    // A missing folder counts as empty and is no error.
    fs::remove_all(spaces_ / project_);
    usage_->UpdateFileAndSnippetInfoMng({});
    EXPECT_EQ(Row().fileCount, 0);
}

TEST_P(UsageTest, FilesThatVanishMeanwhileHideNoOthers) {
    for (int file = 0; file < 50; ++file) File("stays/" + std::to_string(file), 1);
    // Destroying the jthread requests the stop and joins it, also when an assertion leaves the
    // test early, so nothing writes any more when TearDown removes the folder.
    const std::jthread churn([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            for (const char* folder : {"a", "b", "c", "snippet"}) File(fs::path(folder) / "deep/file", 1);
            for (const char* folder : {"a", "b", "c", "snippet"}) fs::remove_all(spaces_ / project_ / folder);
        }
    });
    for (int round = 0; round < 300; ++round) ASSERT_GE(usage_->UpdateProjectFileInfo(project_).count, 50);
}

}  // namespace
}  // namespace accounts
