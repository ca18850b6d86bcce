/*
 * Tests the order of versions, and how a changelog is put together from an operator's files and
 * the built-in ones. The second test writes its files to a temporary folder, reads them through
 * GetChangelog in two languages and removes the folder at the end.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>

#include "versions/changelog.h"
#include "versions/version.h"

namespace versions {
namespace {

TEST(Version, ComparesPartsAsNumbers) {
    struct Case {
        const char* left;
        const char* right;
        int order;
    };
    // Each pair is also compared the other way round, with the sign reversed. "vx.1" equals "v0.1"
    // because a part without a number counts as 0.
    for (const auto& [left, right, order] : {Case{"v2.10.0", "v2.9.0", 1},
                                             {"v2.4.2", "v2.4.2", 0},
                                             {"v2.4", "2.4.0", 0},
                                             {"v2.4.2", "v2.4.10", -1},
                                             {"v3", "v2.99", 1},
                                             {"vx.1", "v0.1", 0}}) {
        EXPECT_EQ(CompareVersions(left, right), order) << left << " and " << right;
        EXPECT_EQ(CompareVersions(right, left), -order) << left << " and " << right;
    }
}

TEST(Changelog, FilesOfTheOperatorComeBeforeTheBuiltInOnes) {
    namespace fs = std::filesystem;
    // mkdtemp replaces the X's within `name`, so it must be a writable string.
    std::string name = (fs::temp_directory_path() / "changelog-XXXXXX").string();
    const fs::path folder = ::mkdtemp(name.data());
    const auto write = [&](const std::string& file, const std::string& text) {
        fs::create_directories((folder / "changelogs" / file).parent_path());
        std::ofstream(folder / "changelogs" / file) << text;
    };
    // A date counts when it is the first line with text; in the next file it comes second, so the
    // whole text stays content.
    write("en/v99.9.md", "\n2031-02-03\n\n- Older\n");
    write("en/v99.10.md", "No date\n2031-02-03");
    write("en/" + CurrentVersion() + ".md", "Mine");
    write("en/notes.txt", "x");

    // Nothing was written for "de", and the English files answer.
    const auto entries = GetChangelog(folder, "de");
    ASSERT_GE(entries.size(), 3U);
    EXPECT_EQ(entries[0].version + entries[0].date + entries[0].content, "v99.10No date\n2031-02-03");
    EXPECT_EQ(entries[1].version + " " + entries[1].date + " " + entries[1].content, "v99.9 2031-02-03 - Older");
    EXPECT_EQ(entries[2].content, "Mine");
    // The English files don't count here, so the newest entry is the built-in one of the current
    // version.
    const auto chinese = GetChangelog(folder, " zh-TW");
    EXPECT_EQ(chinese.at(0).version, CurrentVersion());
    EXPECT_NE(chinese.at(0).content, "Mine");
    fs::remove_all(folder);
}

}  // namespace
}  // namespace versions
