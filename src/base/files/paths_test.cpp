/*
 * Tries Segment, RestWithin and Folder on real files, links and pipes. Most tests use the fixture
 * Paths, which gives each its own temporary folder; the Folder under test is often "top" within
 * it, so that files beside "top" show whether anything got out. Links are made directly with the
 * standard library, as a user or script might make them. Results are read back through Folder, or
 * past it where the mode or a file outside matters.
 */
#include "base/files/paths.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include <csignal>
#include <cstdlib>

#include "base/error.h"
#include "base/files/files.h"

namespace {

namespace fs = std::filesystem;
using namespace std::string_literals;

TEST(PathSegments, TakeOnlyPlainNamesAsSegments) {
    for (const char* name : {"a", "a b.txt", ".hidden", "a..b", "größe"}) EXPECT_EQ(base::Segment(name), name);
    // The s suffix keeps the zero byte in "a\0.txt"; as a plain literal it would be the good name
    // "a".
    for (const std::string& name : {""s, "."s, ".."s, "a/b"s, "/a"s, "a\\b"s, "a\n"s, "a\0.txt"s, "a\x7F"s})
        EXPECT_THROW(base::Segment(name), base::Error) << name;
}

TEST(PathSegments, TellWhatLiesWithinAFolder) {
    // Folder, path and expected rest, where {} stands for a path elsewhere. "/a/bc" shares its
    // first letters with "/a/b" but not its parts, and "/a/b/c/../../d" comes down to "/a/d".
    const std::tuple<const char*, const char*, std::optional<const char*>> cases[] = {
        {"/a/b", "/a/b/c/d", "c/d"},
        {"/a/b", "/a/b", ""},
        {"/a/b/", "/a//b/c", "c"},
        {"/", "/a", "a"},
        {"a", "a/b", "b"},
        {"/a/b", "/a/b/..c", "..c"},
        {"/a/b", "/a/bc", {}},
        {"/a/b", "/a", {}},
        {"/a/b", "/a/b/c/../../d", {}},
        {"/a/b", "a/b", {}},
        {"/a/b", "/a/b/../b/c", "c"},
        {"/a/b", "", {}},
    };
    for (const auto& [folder, path, rest] : cases) {
        EXPECT_EQ(base::RestWithin(folder, path), rest ? std::optional<fs::path>(*rest) : std::nullopt) << path;
        EXPECT_EQ(base::IsWithin(folder, path), rest.has_value()) << path;
    }
}

// A folder that vanishes with the test.
class Paths : public testing::Test {
protected:
    ~Paths() override { fs::remove_all(outside); }

    // Must be declared before `outside`: members are set up in this order, and mkdtemp writes into
    // this one.
    std::string name = (fs::temp_directory_path() / "paths.XXXXXX").string();
    const fs::path outside = ::mkdtemp(name.data());
};

mode_t ModeOf(const fs::path& path) {
    struct stat status {};
    return ::stat(path.c_str(), &status) == 0 ? status.st_mode & 07777 : 0;
}

TEST_F(Paths, NeverLeadOutOfTheirFolder) {
    base::WriteFileSafely(outside / "secret", "secret", 0600);
    const fs::path top = outside / "top";
    const base::Folder folder(top);
    // Not even the top is there yet, which counts as a missing file, not as a failure.
    EXPECT_FALSE(folder.Read("a/b/file"));
    folder.Write("a/b/file", "text", 0600);
    fs::create_symlink("a/b", top / "inner");
    EXPECT_EQ(folder.Read("inner/file")->bytes, "text");

    // Seen from "top/a", this leads to `outside`, so "a/up/secret" would be the secret.
    fs::create_symlink("../..", top / "a/up");
    fs::create_symlink(outside, top / "whole");
    // The ways out: dots, a relative link, an absolute link, an absolute path, and a zero byte at
    // which system calls would cut the path off.
    for (const std::string& path :
         {"../secret"s, "a/up/secret"s, "whole/secret"s, (outside / "secret").string(), "a\0/x"s}) {
        EXPECT_THROW(folder.Read(path), base::Error) << path;
        EXPECT_THROW(folder.Write(path, "changed", 0600), base::Error) << path;
        EXPECT_THROW(folder.Remove(path), base::Error) << path;
        EXPECT_THROW(folder.Open(path), base::Error) << path;
        EXPECT_THROW(folder.Update(path, "changed", 0600), base::Error) << path;
        EXPECT_THROW(folder.Create(path + "2", "new", 0600), base::Error) << path;
        EXPECT_THROW(folder.Append(path, "more", 0600), base::Error) << path;
        EXPECT_THROW(folder.Make(path + "/inner", 0700), base::Error) << path;
        EXPECT_THROW(folder.RemoveAll(path), base::Error) << path;
    }
    for (const char* path : {"..", "a/up", "whole"}) EXPECT_THROW(folder.List(path), base::Error) << path;
    // A link in the file's own place is replaced, or followed within the folder.
    fs::create_symlink("../secret", top / "link");
    EXPECT_THROW(folder.Read("link"), base::Error);
    // These two links in "a" lead to each other, so following them would not end. Update must give
    // up and not replace one of them.
    fs::create_symlink("link", top / "a/loop");
    fs::create_symlink("loop", top / "a/link");
    for (const char* path : {"link", "a/loop"}) EXPECT_THROW(folder.Update(path, "changed", 0600), base::Error) << path;
    EXPECT_TRUE(fs::is_symlink(top / "link"));
    // Two links in the last part, and "inner" as a third on the way: the text ends up in
    // "a/b/file".
    fs::create_symlink("../inner/file", top / "a/to_file");
    fs::create_symlink("a/to_file", top / "to_file");
    folder.Update("to_file", "new text", 0600);
    EXPECT_EQ(folder.Read("a/b/file")->bytes, "new text");
    // Write puts a file in the link's place, so the secret that it led to stays as it was.
    folder.Write("link", "changed", 0600);
    EXPECT_EQ(base::ReadFile(outside / "secret"), "secret");

    ::mkfifo((top / "pipe").c_str(), 0600);
    // Nobody writes to the pipe, so an opening that waits would hang the test here.
    EXPECT_THROW(folder.Read("pipe"), base::Error);
    folder.Write("huge", "", 0600);
    // One MB above the 32 that Read takes by default. The file is sparse and fills no disk.
    fs::resize_file(top / "huge", 33 << 20);
    EXPECT_THROW(folder.Read("huge"), base::Error);
    EXPECT_THROW(folder.Append("pipe", "x", 0600), base::Error);
    folder.Remove("a/b/file");
    // The second time there is nothing to remove, which must not throw.
    folder.Remove("a/b/file");
    EXPECT_FALSE(folder.Read("a/b/file"));

    // The same goes for a folder within another.
    EXPECT_THROW(folder.Inner("whole").Read("secret"), base::Error);
    // This stays within the outer folder, where "link" is a plain file by now, but it leaves the
    // inner one, and that alone is refused.
    EXPECT_THROW(folder.Inner("a").Read("../link"), base::Error);
    folder.Inner("new").Write("file", "text", 0600);
    EXPECT_EQ(folder.Read("new/file")->bytes, "text");
}

TEST_F(Paths, ListWhatAFolderHolds) {
    const base::Folder folder(outside / "top");
    // The top has not been made yet.
    EXPECT_FALSE(folder.List(""));
    folder.Write("b", "12345", 0644);
    folder.Make("a/inner", 0755);
    fs::create_symlink("a", outside / "top/to_a");
    fs::create_symlink("/etc", outside / "top/to_etc");
    std::string seen;
    const auto entries = folder.List("");
    for (const auto& entry : *entries)
        seen += entry.name + (entry.isFolder ? "/ " : " " + std::to_string(entry.size) + " ");
    // "to_a" looks like the folder it leads to. "to_etc" leads out and is shown as the link it is,
    // with the 4 letters of "/etc" as its size.
    EXPECT_EQ(seen, "a/ b 5 to_a/ to_etc 4 ");
    // A plain file is no folder, which gives nothing rather than an error.
    EXPECT_FALSE(folder.List("b"));
    EXPECT_EQ(ModeOf(outside / "top/a/inner"), 0755);
}

TEST_F(Paths, KeepWhatIsThereWhenAWriteFails) {
    const base::Folder folder(outside);
    EXPECT_TRUE(folder.Create("file", "one", 0644));
    EXPECT_FALSE(folder.Create("file", "two", 0644));
    EXPECT_EQ(folder.Read("file")->bytes, "one");
    // Unlike the 0644 given to Update, so it shows which of the two modes wins.
    fs::permissions(outside / "file", fs::perms(0751));
    folder.Update("file", "three", 0644);
    EXPECT_EQ(ModeOf(outside / "file"), 0751);
    folder.Append("file", "\nfour", 0644);
    folder.Append("new/file", "five", 0644);
    EXPECT_EQ(folder.Read("file")->bytes, "three\nfour");
    // Made along with a file of 0644: whoever may read the file may enter the folder.
    EXPECT_EQ(ModeOf(outside / "new"), 0755);
    // Linux file systems take no longer names, so a helper file named by adding to this one could
    // not be made.
    const std::string longest(255, 'x');
    folder.Write(longest, "text", 0600);
    EXPECT_EQ(folder.Read(longest)->bytes, "text");

    // As on a full disk.
    rlimit limit{};
    ::getrlimit(RLIMIT_FSIZE, &limit);
    // The file holds 10 bytes, so an addition has room for 2 before it fails, and these must be
    // taken back. Only the soft limit is lowered, as that can be raised again.
    const rlimit small{.rlim_cur = 12, .rlim_max = limit.rlim_max};
    // The signal for crossing the limit would end the program; ignored, it lets the write fail
    // with an error instead.
    const auto handler = std::signal(SIGXFSZ, SIG_IGN);
    ::setrlimit(RLIMIT_FSIZE, &small);
    EXPECT_THROW(folder.Update("file", std::string(100, 'x'), 0644), base::Error);
    EXPECT_THROW(folder.Append("file", std::string(100, 'x'), 0644), base::Error);
    EXPECT_THROW(folder.Create("other", std::string(100, 'x'), 0644), base::Error);
    ::setrlimit(RLIMIT_FSIZE, &limit);
    std::signal(SIGXFSZ, handler);
    EXPECT_EQ(folder.Read("file")->bytes, "three\nfour");
    // The three are "file", "new" and the long name.
    EXPECT_EQ(folder.List("")->size(), 3);  // nothing half-written stays
}

TEST_F(Paths, RemoveFoldersOfAnyDepth) {
    base::WriteFileSafely(outside / "secret", "secret", 0600);
    const base::Folder folder(outside / "top");
    folder.Write("a/b/c", "text", 0600);
    folder.Write("a/d/e/f", "text", 0600);
    // Both links lead out of the folder "a" that is removed; following either would delete too
    // much.
    fs::create_symlink("..", outside / "top/a/d/up");
    fs::create_symlink(outside, outside / "top/a/out");
    // Deeper than the longest path, and than there may be open files.
    base::File deep(::open((outside / "top/a").c_str(), O_RDONLY | O_DIRECTORY));
    // Each step starts from the folder opened last, as the whole path would grow to some 25'000
    // bytes, far more than a system call takes.
    for (int level = 0; level < 5000; ++level) {
        ASSERT_EQ(::mkdirat(deep.Number(), "deep", 0700), 0);
        deep = base::File(::openat(deep.Number(), "deep", O_RDONLY | O_DIRECTORY));
    }
    folder.RemoveAll("a");
    folder.RemoveAll("a");
    EXPECT_TRUE(folder.List("")->empty());
    EXPECT_EQ(base::ReadFile(outside / "secret"), "secret");
}

TEST_F(Paths, AreFoundWithoutLinks) {
    // The temporary folder may itself be reached through links, which the expected paths must not
    // contain.
    const fs::path top = fs::canonical(outside) / "top";
    // The link is there before the folder it leads to, and so is the Folder below: its constructor
    // only stores the path.
    fs::create_directory_symlink("top", outside / "other-name");
    const base::Folder folder(outside / "other-name");
    fs::create_directory(top);
    EXPECT_EQ(folder.Make("a/b", 0700), top / "a/b");
    fs::create_symlink("a", top / "inner");
    EXPECT_EQ(folder.Make("inner/b", 0700), top / "a/b");
    EXPECT_EQ(folder.Find("inner"), top / "a");
    EXPECT_EQ(folder.Find(""), top);
    EXPECT_FALSE(folder.Find("a/c"));
    // "a/c" is missing, so the answer is "a", the nearest folder that is there.
    EXPECT_EQ(folder.Locate("a/c/d"), top / "a");
    fs::create_symlink("..", top / "out");
    EXPECT_THROW(folder.Find("out"), base::Error);
    EXPECT_THROW(folder.Make("out", 0700), base::Error);
}

TEST_F(Paths, ListTheFirstOfManyEntries) {
    const base::Folder folder(outside);
    for (const char* name : {"c", "a", "d", "b"}) folder.Write(name, name, 0600);
    const auto listing = folder.ListFirst("", 2);
    ASSERT_TRUE(listing);
    // The total counts the names that were dropped as well.
    EXPECT_EQ(listing->total, 4u);
    ASSERT_EQ(listing->first.size(), 2u);
    EXPECT_EQ(listing->first[0].name + listing->first[1].name, "ab");
}

TEST_F(Paths, TakeNewFilesPieceByPiece) {
    const base::Folder folder(outside / "top");
    // Two of these exceed the 1 MB that Add collects, so it writes once amid the filling and once
    // at the end, and both parts must join in order.
    const std::string piece(700'000, 'x');
    const auto add = [&](const std::string& end) {
        return folder.Add("in/report.pdf", 0644, [&](const base::Folder::Sink& sink) {
            for (const std::string& part : {piece, piece, end}) sink(part);
        });
    };
    EXPECT_EQ(add("1"), "in/report.pdf");
    EXPECT_EQ(add("2"), "in/report (2).pdf");
    EXPECT_EQ(folder.Read("in/report.pdf")->bytes, piece + piece + "1");
    EXPECT_EQ(folder.Read("in/report (2).pdf")->bytes, piece + piece + "2");
    // Breaks off when the hidden part file is there already. The exception must come through
    // unchanged, and the part file must be gone.
    const auto cut_off = [](const base::Folder::Sink& sink) {
        sink("half");
        throw std::runtime_error("the connection broke");
    };
    EXPECT_THROW(folder.Add("in/other", 0644, cut_off), std::runtime_error);
    // Only the two reports: neither the part file nor "other" is there.
    EXPECT_EQ(folder.List("in")->size(), 2U);
}

}  // namespace
