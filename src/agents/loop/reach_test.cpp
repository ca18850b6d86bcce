/*
 * Builds a small tree of real folders and links, then asks Reach which paths may be used.
 * CheckPath and CheckReadPath get relative, absolute and linked paths, and either return the
 * resolved path or throw a base::Error. The steps share one tree and one Reach and change both as
 * they go, so their order matters.
 */
#include "agents/loop/reach.h"

#include <gtest/gtest.h>

#include "base/error.h"
#include "storage/test_database.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

TEST(Reach, KeepsPathsWithinTheWorkingFolder) {
    const storage::TestDatabase home;  // a folder of its own
    // Results are compared as text and come back with links resolved, so the expected paths must
    // start from a resolved folder too.
    const fs::path top = fs::canonical(home.Folder());
    for (const char* folder : {"shop", "elsewhere", "skills"}) fs::create_directory(top / folder);
    fs::create_directory_symlink(top / "elsewhere", top / "shop" / "link");
    fs::create_directory_symlink(top / "shop", top / "other-name");

    Reach reach;
    reach.workDir = top / "shop";
    reach.readDirs = {top / "skills"};
    const auto judged = [&](const std::string& path) -> std::string {
        try {
            return reach.CheckPath(path);
        } catch (const base::Error&) {
            return "refused";
        }
    };
    const std::string work = top / "shop";
    EXPECT_EQ(judged("a/../b.txt"), work + "/b.txt");
    EXPECT_EQ(judged("..data"), work + "/..data");
    EXPECT_EQ(judged(top / "other-name" / "x"), work + "/x");
    EXPECT_EQ(judged(work), work);
    // The link leads outside even for a file that doesn't exist yet, the skills are open to
    // CheckReadPath alone, and "shoper" merely begins like "shop".
    for (const std::string& path : {std::string("../x"), std::string("/etc/passwd"), std::string("link/new.txt"),
                                    std::string("link/../x/../../y"), (top / "skills" / "s").string(), work + "er"})
        EXPECT_EQ(judged(path), "refused") << path;
    EXPECT_EQ(reach.CheckReadPath(top / "skills" / "s"), top / "skills" / "s");
    // Names from a Mac have their accents as characters of their own.
    fs::create_directory(top / "shop" / "mu\u0308ll");
    fs::create_directory_symlink(top / "elsewhere", top / "shop" / "übrig");
    EXPECT_EQ(judged("müll/ä.txt"), work + "/mu\u0308ll/ä.txt");
    // The link must be found under the other spelling too, or its name would pass for a new one
    // inside the folder.
    EXPECT_EQ(judged("u\u0308brig/x"), "refused");
    // What nodes call their files.
    reach.projectDir = top / "shop";
    EXPECT_EQ(judged("space/shop//b.txt"), work + "/b.txt");
    EXPECT_EQ(judged("space/elsewhere/b.txt"), work + "/space/elsewhere/b.txt");
    // The dots are folded first: this becomes elsewhere/b.txt below the working folder, so
    // space/shop doesn't stand for the project here.
    EXPECT_EQ(judged("space/shop/../../elsewhere/b.txt"), work + "/elsewhere/b.txt");
    reach.closedFiles = {top / "skills" / "secret"};
    for (const char* name : {"secret", "secret.x7aB2c"})
        EXPECT_THROW(reach.CheckReadPath(top / "skills" / name), base::Error) << name;

    // A script has put a link in the folder's place, or in that of the skills.
    fs::remove_all(top / "shop");
    fs::remove_all(top / "skills");
    // The target still exists: remove_all deletes a link itself and doesn't follow it.
    fs::create_directory_symlink(top / "elsewhere", top / "shop");
    fs::create_directory_symlink(top / "elsewhere", top / "skills");
    for (const fs::path& path : {top / "shop/x", top / "elsewhere/x", top / "skills/x"})
        EXPECT_THROW(reach.CheckReadPath(path), base::Error) << path;

    // Without a working folder nothing is confined, and a path that was refused above comes back
    // as it is.
    reach.workDir.clear();
    EXPECT_EQ(judged("/etc/passwd"), "/etc/passwd");
}

}  // namespace
}  // namespace agents
