/*
 * Tries the plain file functions on a real temporary folder: what they write is read back, modes
 * are compared, and failing calls must throw without leaving files behind.
 */
#include "base/files/files.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>

#include "base/error.h"

namespace {

namespace fs = std::filesystem;

mode_t ModeOf(const fs::path& path) {
    struct stat status {};
    return ::stat(path.c_str(), &status) == 0 ? status.st_mode & 0777 : 0;
}

TEST(Files, AreReplacedAsAWhole) {
    // mkdtemp puts the real name in place of the X's, so it needs a string that it may change.
    std::string name = (fs::temp_directory_path() / "files.XXXXXX").string();
    const fs::path folder = ::mkdtemp(name.data());
    base::MakeFolder(folder / "a/b/", 0700);
    // The folder is there by now, so 0755 has no effect.
    base::MakeFolder(folder / "a/b", 0755);
    EXPECT_EQ(ModeOf(folder / "a/b"), 0700U);

    const fs::path file = folder / "a/b/file";
    EXPECT_EQ(base::ReadFile(file), std::nullopt);
    const std::string long_text(100'000, 'x');
    // Short, long, then empty: a shorter text must leave nothing of the longer one before it.
    for (const std::string& content : {std::string("first"), long_text, std::string()}) {
        base::WriteFileSafely(file, content, 0640);
        EXPECT_EQ(base::ReadFile(file), content);
    }
    EXPECT_EQ(ModeOf(file), 0640U);

    // A failed write leaves nothing behind.
    EXPECT_THROW(base::WriteFileSafely(folder / "a", "text", 0600), base::Error);
    EXPECT_THROW(base::WriteFileSafely(folder / "none/file", "text", 0600), base::Error);
    EXPECT_THROW(base::ReadFile(folder), base::Error);
    EXPECT_THROW(base::MakeFolder(file / "c", 0700), base::Error);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 1);
    // Files in /proc give their size as 0, so reading must not rely on it.
    EXPECT_EQ(base::ReadFile("/proc/self/stat")->empty(), false);
    fs::remove_all(folder);
}

TEST(Files, ProgramFolderHoldsTheProgram) {
    EXPECT_TRUE(
        fs::equivalent(base::ProgramFolder() / fs::read_symlink("/proc/self/exe").filename(), "/proc/self/exe"));
}

}  // namespace
