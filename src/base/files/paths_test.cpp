#include "base/files/paths.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <cstdlib>

#include "base/error.h"
#include "base/files/files.h"

namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

TEST(Paths, TakeOnlyPlainNamesAsSegments) {
    for (const char* name : {"a", "a b.txt", ".hidden", "a..b", "größe"}) EXPECT_EQ(base::Segment(name), name);
    for (const std::string& name : {""s, "."s, ".."s, "a/b"s, "/a"s, "a\\b"s, "a\n"s, "a\0.txt"s, "a\x7F"s})
        EXPECT_THROW(base::Segment(name), base::Error) << name;
}

TEST(Paths, NeverLeadOutOfTheirFolder) {
    std::string name = (fs::temp_directory_path() / "paths.XXXXXX").string();
    const fs::path outside = ::mkdtemp(name.data());
    base::WriteFileSafely(outside / "secret", "secret", 0600);
    const fs::path top = outside / "top";
    const base::Folder folder(top);
    EXPECT_FALSE(folder.Read("a/b/file"));
    folder.Write("a/b/file", "text", 0600);
    fs::create_symlink("a/b", top / "inner");
    EXPECT_EQ(folder.Read("inner/file")->bytes, "text");

    fs::create_symlink("../..", top / "a/up");
    fs::create_symlink(outside, top / "whole");
    for (const std::string& path :
         {"../secret"s, "a/up/secret"s, "whole/secret"s, (outside / "secret").string(), "a\0/x"s}) {
        EXPECT_THROW(folder.Read(path), base::Error) << path;
        EXPECT_THROW(folder.Write(path, "changed", 0600), base::Error) << path;
        EXPECT_THROW(folder.Remove(path), base::Error) << path;
    }
    // A link in the file's own place is replaced, not followed.
    fs::create_symlink("../secret", top / "link");
    EXPECT_THROW(folder.Read("link"), base::Error);
    folder.Write("link", "changed", 0600);
    EXPECT_EQ(base::ReadFile(outside / "secret"), "secret");

    ::mkfifo((top / "pipe").c_str(), 0600);
    EXPECT_THROW(folder.Read("pipe"), base::Error);
    folder.Write("huge", "", 0600);
    fs::resize_file(top / "huge", 33 << 20);
    EXPECT_THROW(folder.Read("huge"), base::Error);
    folder.Remove("a/b/file");
    folder.Remove("a/b/file");
    EXPECT_FALSE(folder.Read("a/b/file"));
    fs::remove_all(outside);
}

}  // namespace
