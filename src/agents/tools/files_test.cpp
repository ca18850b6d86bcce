#include "agents/tools/files.h"

#include <gtest/gtest.h>

#include "base/error.h"
#include "storage/test_database.h"

namespace agents {
namespace {

// As when somebody puts a link in place after the guard has judged the path.
TEST(ToolFiles, FollowNoLinks) {
    const storage::TestDatabase home;  // a folder of its own
    const std::filesystem::path top = std::filesystem::canonical(home.Folder());
    WriteToolFile(top / "secret/file", "secret", FileMode::Usual);
    std::filesystem::create_directory_symlink(top / "secret", top / "folder");
    std::filesystem::create_symlink(top / "secret/file", top / "link");
    EXPECT_EQ(ReadToolFile(top / "secret/file"), "secret");
    EXPECT_THROW(ReadToolFile(top / "folder/file"), base::Error);
    EXPECT_THROW(ReadToolFile(top / "link"), base::Error);
    EXPECT_THROW(WriteToolFile(top / "folder/file", "new", FileMode::Usual), base::Error);
    WriteToolFile(top / "link", "new", FileMode::Usual);
    EXPECT_EQ(ReadToolFile(top / "secret/file"), "secret");
    EXPECT_EQ(ReadToolFile(top / "link"), "new");
}

// As when a script exchanges the file while it is sent.
TEST(ToolFiles, StayWhatWasOpened) {
    const storage::TestDatabase home;
    const std::filesystem::path top = std::filesystem::canonical(home.Folder());
    WriteToolFile(top / "secret", "secret", FileMode::Usual);
    WriteToolFile(top / "note.txt", "hello", FileMode::Usual);
    const auto file = OpenToolFile(top / "note.txt");
    std::filesystem::remove(top / "note.txt");
    std::filesystem::create_symlink(top / "secret", top / "note.txt");
    EXPECT_EQ(file.value().Read(), "hello");
    EXPECT_THROW(OpenToolFile(top / "note.txt"), base::Error);
}

}  // namespace
}  // namespace agents
