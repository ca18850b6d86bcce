/*
 * Checks skills from their names and front matter through files and archives to the built-in ones.
 * Tests that need a disk share a fixture with a fresh temporary folder: they lay files there, run
 * the code on them and read back what is left. Skill texts and ZIP archives are made in memory, so
 * no sample files are needed. Lists and prompts are largely compared as whole values, so a changed
 * order fails as well.
 */
#include "agents/skills/skills.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <unistd.h>
#include <zip.h>

#include "agents/skills/built_in_skills.h"
#include "agents/skills/skill_archive.h"
#include "agents/skills/skill_files.h"
#include "agents/skills/skill_names.h"
#include "base/error.h"
#include "base/files/files.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

// The least that CheckSkillFrontMatter accepts: a name and a description. The name goes in without
// quotes, so one that means something in YAML, such as "a: b", would spoil the header.
std::string Text(std::string_view name) {
    return "---\nname: " + std::string(name) + "\ndescription: x\n---\nDo it.\n";
}

class SkillsTest : public ::testing::Test {
protected:
    void SetUp() override {
        // mkdtemp replaces the six X in place, so it needs a string of its own that it may write
        // to.
        std::string name = (fs::temp_directory_path() / "skills-XXXXXX").string();
        top_ = ::mkdtemp(name.data());
    }
    // remove_all deletes symbolic links themselves and doesn't follow them, so the links that some
    // tests make are no danger to their targets.
    void TearDown() override { fs::remove_all(top_); }

    // Takes a path relative to top_. An absolute one would replace top_ when joined and write
    // outside of the test's folder.
    void Write(const fs::path& path, std::string_view content) const {
        fs::create_directories((top_ / path).parent_path());
        base::WriteFileSafely(top_ / path, content, 0644);
    }
    // A missing file reads as "none", so one comparison can check both content and absence. No
    // test may therefore use "none" as content.
    std::string Read(const fs::path& path) const { return base::ReadFile(top_ / path).value_or("none"); }
    SkillFolder Place(const char* name) const { return {top_ / name, base::Folder(top_ / name)}; }

    fs::path top_;
};

TEST(SkillNamesTest, NamesOfFoldersAreClean) {
    // The first entry spells out std::pair because the list's type is deduced from it; the braced
    // ones convert. Separators turn into hyphens while ".." vanishes, so "../.." leaves "-". A
    // line break rejects the whole name instead of being cut out.
    for (const auto& [name, clean] : {std::pair("My Skill", "My Skill"),
                                      {" a/b\\c ", "a-b-c"},
                                      {"my..skill", "myskill"},
                                      {"../..", "-"},
                                      {"..", ""},
                                      {" . ", ""},
                                      {"a\nb", ""},
                                      {"", ""}})
        EXPECT_EQ(SanitizeSkillDirName(name), clean) << name;
    EXPECT_EQ(SlugSkillDirName(" My Great__Skill! "), "my-great-skill");
    EXPECT_EQ(SlugSkillDirName("C++ & C# + more"), "cplusplus-csharp-more");
    // Letters beyond ASCII keep a name from being lowered and hyphenated: the blank in "周报 v2" and
    // the capitals of "Größe" stay. A symbol such as ✨ is no letter, so "My skill ✨" still becomes
    // "my-skill".
    EXPECT_EQ(SlugSkillDirName(" 周报 v2"), "周报 v2");
    EXPECT_EQ(SlugSkillDirName("Größe/Menge"), "Größe-Menge");
    EXPECT_EQ(SlugSkillDirName("My skill ✨"), "my-skill");
    EXPECT_EQ(SlugSkillDirName("✨!"), "");
    EXPECT_EQ(FormatSkillName("goal-decide"), "Goal Decide");
}

TEST(FrontMatterTest, TellsWhatIsWrong) {
    // Turns both outcomes into text, so accepted and refused headers are checked alike, and an
    // unexpected error shows its message in the failure.
    const auto fault = [](std::string_view text) -> std::string {
        try {
            return "fine: " + CheckSkillFrontMatter(text).name;
        } catch (const base::Error& error) {
            return error.what();
        }
    };
    EXPECT_EQ(fault(Text("a")), "fine: a");
    EXPECT_EQ(fault("---\r\nname: a\r\ndescription: b\r\n---\r\n"), "fine: a");
    EXPECT_EQ(fault("\xEF\xBB\xBF" + Text("a")), "fine: a");
    EXPECT_EQ(fault("# a"), "skill file must start with YAML front matter (---)");
    EXPECT_EQ(fault("---\nname: a\n"), "invalid markdown format: missing closing ---");
    // The second ": " makes the value invalid YAML. The description is the third line of the text
    // but the second between the markers, and the message says 2.
    EXPECT_NE(fault("---\nname: a\ndescription: Use it: now\n---\n").find("in line 2"), std::string::npos);
    EXPECT_NE(fault("---\nname: a\n---\n").find("description field required"), std::string::npos);
    EXPECT_NE(fault("---\n---\n").find("no keys"), std::string::npos);
}

TEST_F(SkillsTest, TheLastOfSeveralCounts) {
    // Six files lead to three skills: own/mine replaces shared/seo since both are called SEO,
    // broken has no front matter, and link.md leads out of its folder. Notes, old and the later
    // SEO remain, in this order.
    Write("shared/seo/SKILL.md", Text("SEO"));
    Write("shared/broken/SKILL.md", "no front matter");
    Write("shared/notes.md", Text("Notes"));
    Write("shared/old.json", R"({"id": "old", "tags": ["a", "b"]})");
    Write("own/mine/SKILL.md", Text("SEO"));
    Write("secret.md", Text("Secret"));
    fs::create_symlink(top_ / "secret.md", top_ / "own/link.md");

    // A folder that doesn't exist adds nothing and doesn't keep the ones after it from being read.
    const auto skills = GetSkills({Place("shared"), Place("missing"), Place("own")});
    ASSERT_EQ(skills.size(), 3U);
    EXPECT_TRUE(skills[0].IsNamedIn({"notes"}) && skills[0].IsNamedIn({"notes.md"}));
    EXPECT_EQ(skills[2].filePath, top_ / "own/mine/SKILL.md");
    // The replaced skill's folder name must be gone with it, or cards that name "seo" would get
    // the one from "mine".
    EXPECT_TRUE(skills[2].IsNamedIn({"mine"}) && !skills[2].IsNamedIn({"seo"}));
    const std::string prompt = GenerateSkillDescriptionPrompt({skills[1], skills[2]});
    // Numbers follow the list that is passed in, so skills[1] comes out as Skill 1. The old one
    // has no description and its line is left out. Comparing the end leaves the introduction free
    // to change.
    const std::string end = "- **Skill 1: old**\n  Path: `" + (top_ / "shared/old.json").native() +
                            "`\n  Tags: a, b\n\n- **Skill 2: SEO**\n  Description: x\n  Path: `" +
                            (top_ / "own/mine/SKILL.md").native() + "`\n\n";
    EXPECT_TRUE(prompt.ends_with(end)) << prompt;
    EXPECT_EQ(GenerateSkillDescriptionPrompt({}), "");
}

TEST_F(SkillsTest, FilesStayWithinTheirFolder) {
    const base::Folder folder(top_ / "skill");
    fs::create_directories(top_ / "skill");
    fs::create_directories(top_ / "outside");
    fs::create_directory_symlink(top_ / "outside", top_ / "skill/out");
    // Accepted paths are put in order first: "./" goes and backslashes become slashes. The others
    // leave the folder, directly or through the link "out", are blank, or have content that is no
    // base64. The skipped ones come back sorted, not in the order given.
    const auto skipped = WriteSkillFiles(folder, {{.path = "./SKILL.md", .text = "a"},
                                                  {.path = "scripts\\run.py", .text = "b", .executable = true},
                                                  {.path = "icon", .text = "no", .base64 = "/w=="},
                                                  {.path = "../x"},
                                                  {.path = "/etc/x"},
                                                  {.path = " "},
                                                  {.path = "out/x"},
                                                  {.path = "bad", .base64 = "?"}});
    EXPECT_EQ(skipped, (std::vector<std::string>{" ", "../x", "/etc/x", "bad", "out/x"}));
    EXPECT_TRUE(fs::is_empty(top_ / "outside"));

    // 3 << 20 is 3,145,728 bytes, too much for ReadSkillFiles, which names the file as skipped
    // instead of cutting it.
    Write("skill/large", std::string(3 << 20, 'x'));
    const SkillFiles read = ReadSkillFiles(folder);
    // Where both text and base64 were given, as for icon, the base64 was written. Fields at their
    // defaults don't appear, so executable shows up for the script alone.
    EXPECT_EQ(json::Text(json::ToValue(read.files)),
              R"([{"path":"SKILL.md","text":"a"},{"path":"icon","base64":"/w=="},)"
              R"({"path":"scripts/run.py","text":"b","executable":true}])");
    EXPECT_EQ(read.skipped, (std::vector<std::string>{"large", "out"}));
}

struct Packed {
    std::string name;
    std::string content;
    // 0 marks an entry as made on DOS, which carries no Unix permissions.
    mode_t mode = 0;
};

std::string Zip(const std::vector<Packed>& files) {
    zip_source_t* target = zip_source_buffer_create(nullptr, 0, 0, nullptr);
    // zip_close gives up the archive's hold on the source. Without this second one the finished
    // bytes would be gone before they are read.
    zip_source_keep(target);
    zip_t* archive = zip_open_from_source(target, ZIP_TRUNCATE, nullptr);
    for (const Packed& file : files) {
        // libzip doesn't copy the content and reads it no sooner than in zip_close, so files must
        // stay unchanged until then.
        zip_source_t* content = zip_source_buffer(archive, file.content.data(), file.content.size(), 0);
        const auto index = static_cast<zip_uint64_t>(zip_file_add(archive, file.name.c_str(), content, 0));
        zip_set_file_compression(archive, index, ZIP_CM_DEFLATE, 1);
        // The Unix mode lies in the upper 16 bits: S_IFREG | 04755 is 0x89ED and is stored as
        // 0x89ED0000.
        zip_file_set_external_attributes(archive, index, 0, file.mode ? ZIP_OPSYS_UNIX : ZIP_OPSYS_DOS,
                                         file.mode << 16);
    }
    zip_close(archive);
    zip_stat_t status;
    zip_source_stat(target, &status);
    std::string bytes(status.size, '\0');
    zip_source_open(target);
    zip_source_read(target, bytes.data(), bytes.size());
    zip_source_close(target);
    zip_source_free(target);
    return bytes;
}

TEST_F(SkillsTest, AnArchiveIsUnpackedWholeOrNotAtAll) {
    const base::Folder skills(top_);
    Write("skill/SKILL.md", "old");
    const auto fault = [&](std::string_view archive) -> std::string {
        try {
            UnzipSkill(archive, skills, "skill");
            return "";
        } catch (const base::Error& error) {
            return error.what();
        }
    };
    EXPECT_EQ(fault("PK"), "it is no ZIP file");
    // "loose" lies beside pack, so pack isn't the single top folder whose name could be dropped,
    // and its SKILL.md doesn't count.
    EXPECT_EQ(fault(Zip({{"pack/SKILL.md", Text("a")}, {"loose", ""}})), "SKILL.md file not found in zip");
    EXPECT_NE(fault(Zip({{"SKILL.md", "---\nname: a\n---\n"}, {"new", ""}})).find("description"), std::string::npos);
    EXPECT_NE(fault(Zip({{"SKILL.md", Text("a")}, {"bomb", std::string(201 << 20, ' ')}})).find("200 MB"),
              std::string::npos);
    // A file can't be a folder, too, neither in the archive nor beside what is there.
    EXPECT_NE(fault(Zip({{"SKILL.md", Text("a")}, {"new", ""}, {"new/below", ""}})), "");
    // "new" comes before the clash in the archive. It must not be written either, which the
    // "oldnone" below proves: SKILL.md is unchanged and new is missing.
    Write("skill/part/old", "old");
    EXPECT_NE(fault(Zip({{"SKILL.md", Text("a")}, {"new", ""}, {"part", ""}})).find("part is a folder"),
              std::string::npos);
    EXPECT_EQ(Read("skill/SKILL.md") + Read("skill/new"), "oldnone");
    fs::remove_all(top_ / "skill/part");
    EXPECT_THROW(UnzipSkill(Zip({{"SKILL.md", "no skill"}}), skills, "refused"), base::Error);
    EXPECT_FALSE(fs::exists(top_ / "refused"));

    Write("skill/kept", "kept");
    // The folder pack is dropped from the names. Entries that climb out, symbolic links and what
    // macOS adds are left out without an error.
    EXPECT_EQ(fault(Zip({{"pack/SKILL.md", Text("a")},
                         {"pack\\scripts\\run.sh", "run", S_IFREG | 04755},
                         {"pack/../../x", "x"},
                         {"pack/link", "/etc/passwd", S_IFLNK | 0777},
                         {"__MACOSX/pack/x", "x"},
                         {"pack/.DS_Store", "x"}})),
              "");
    EXPECT_EQ(Read("skill/SKILL.md"), Text("a"));
    EXPECT_EQ(Read("skill/kept"), "kept");
    struct stat status {};
    ASSERT_EQ(::stat((top_ / "skill/scripts/run.sh").c_str(), &status), 0);
    // The setuid bit of 04755 is gone, while the permission to execute stays.
    EXPECT_EQ(status.st_mode & 07777, 0755U);
    // SKILL.md, kept and scripts: nothing that was left out has landed here under another name.
    EXPECT_EQ(std::distance(fs::directory_iterator(top_ / "skill"), fs::directory_iterator()), 3);
}

TEST_F(SkillsTest, OldArchivesNameTheirFilesInTheEncodingOfTheirCountry) {
    const base::Folder skills(top_);
    // Both kinds of name are in one archive, so the encoding can't be settled once for the whole
    // of it by the first name.
    UnzipSkill(Zip({{"SKILL.md", Text("a")}, {"\xC4\xA3\xB0\xE5/\xD6\xDC\xB1\xA8.md", "gbk"}, {"名.md", "utf-8"}}),
               skills, "chinese");
    EXPECT_EQ(Read("chinese/模板/周报.md") + Read("chinese/名.md"), "gbkutf-8");
    // Byte 0x94 is ö in code page 850.
    UnzipSkill(Zip({{"SKILL.md", Text("a")}, {"K\x94ln.md", "cp850"}}), skills, "german");
    EXPECT_EQ(Read("german/Köln.md"), "cp850");
}

TEST_F(SkillsTest, BuiltInSkillsAreReplacedWholeAndOthersStay) {
    // Throws when there is a kind of setting that the references don't explain.
    const workflows::NodeTypes types(NodeTypeFiles());
    Write("skills/form/SKILL.md", "changed");
    // A file that the new skill doesn't have. Merely writing over the folder would leave it there.
    Write("skills/form/more/left", "from an earlier version");
    Write("skills/other/SKILL.md", "other");
    LayBuiltInSkills(top_, types);
    for (const auto& [path, content] : BuiltInSkillFiles(types)) EXPECT_EQ(Read("skills/" + path), content) << path;
    EXPECT_EQ(Read("skills/form/more/left"), "none");
    EXPECT_EQ(Read("skills/other/SKILL.md"), "other");
    std::string names;
    // "other" is still on the disk but has no front matter, so GetSkills leaves it out.
    for (const Skill& skill : GetSkills({Place("skills")})) names += skill.name + " " + skill.fileName + ",";
    EXPECT_EQ(names, "form form,platform platform,workflow workflow,");
}

}  // namespace
}  // namespace agents
