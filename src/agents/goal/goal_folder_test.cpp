/*
 * Tests ParseYaml by itself, and LoadGoalDir on real files in a temporary folder. The fixture
 * writes the smallest goal that loads, and the tests then change, remove or link its files to see
 * what still loads and what is refused.
 */
#include "agents/goal/goal_folder.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include "agents/goal/yaml_values.h"
#include "base/error.h"
#include "base/files/files.h"
#include "state/bundle.h"
#include "workspace/files/project_files.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

// Gives the message of a base::Error, or "none" when nothing was thrown. Other exceptions pass
// through and fail the test, so these checks also prove the kind of the error.
std::string FaultIn(const std::function<void()>& work) {
    try {
        work();
        return "none";
    } catch (const base::Error& error) {
        return error.what();
    }
}

// Plain words become values only where JSON knows them: 1.50 is the number 1.5, while "yes", the
// date and 012, with its leading zero, stay texts. Quotes keep '1' a text.
TEST(YamlTest, BecomesJson) {
    for (
        const auto& [yaml, json] : std::vector<std::pair<std::string, std::string>>{
            {"a: 1\nb: '1'\nc: 1.50\nd: 2030-01-02\ne: yes\nf: True\ng: ~\nh:\ni: ''\nj: -x\nk: 012",
             R"({"a":1,"b":"1","c":1.5,"d":"2030-01-02","e":"yes","f":true,"g":null,"h":null,"i":"","j":"-x","k":"012"})"},
            {"1: a\ntrue: b\n[1, 2]: c", R"({"1":"a","true":"b","[1,2]":"c"})"},
            {"a: &x [1, {b: 2}]\nc: *x", R"({"a":[1,{"b":2}],"c":[1,{"b":2}]})"},
            {"a: |-\n  b\n    c\n", "{\"a\":\"b\\n  c\"}"},
            {"", "null"},
            {"- a\n-", R"(["a",null])"}})
        EXPECT_EQ(json::Text(ParseYaml(yaml)), json) << yaml;
}

TEST(YamlTest, TextsThatGrowAreRefused) {
    std::string text = "a0: &a0 [x, x, x, x, x, x, x, x, x, x]\n";
    // Every level names the one before it ten times. a0 holds 11 values with its list, a1 holds 1
    // + 10 * 11 = 111, and a5 would come to 1,111,111, which is beyond the limit of a million.
    for (int level = 1; level < 12; ++level) {
        const std::string last = "*a" + std::to_string(level - 1);
        text += "a" + std::to_string(level) + ": &a" + std::to_string(level) + " [" + last;
        for (int copy = 1; copy < 10; ++copy) text += ", " + last;
        text += "]\n";
    }
    EXPECT_EQ(FaultIn([&] { ParseYaml(text); }), "the YAML text holds too many values");
    EXPECT_EQ(FaultIn([] { ParseYaml("&a [*a]"); }), "a part of the YAML text contains itself");
    // Nesting this deep has to end in an Error and not use up the stack.
    EXPECT_NE(FaultIn([] { ParseYaml(std::string(100'000, '[')); }), "none");
    EXPECT_NE(FaultIn([] { ParseYaml("a: [b"); }), "none");
}

class GoalFolderTest : public ::testing::Test {
protected:
    GoalFolderTest() {
        fs::create_directories(folder_);
        Write("task.json", R"({"title": "T", "origin": "O"})");
        Write("path.yaml", "title: P\nfacts:\n- id: fact_origin\n");
    }
    ~GoalFolderTest() override { fs::remove_all(top_); }

    void Write(const char* name, std::string_view content) const {
        base::WriteFileSafely(folder_ / name, content, 0644);
    }
    GoalDirPayload Load(std::string_view dir = "goal/ab12") const { return LoadGoalDir(files_, "p", dir, true); }

    // Static, since it runs while the members are still being set up.
    static fs::path NewFolder() {
        std::string name = (fs::temp_directory_path() / "goal-XXXXXX").string();
        return ::mkdtemp(name.data());
    }

    // The order of declaration counts: folder_ and files_ are made from top_.
    const fs::path top_ = NewFolder();
    const fs::path folder_ = top_ / "space/p/goal/ab12";
    state::Bundle state_;
    workspace::ProjectFiles files_{top_, *state_.locks};
};

TEST_F(GoalFolderTest, ShowsHowTheWorkStands) {
    // Blanks and slashes around the path are dropped.
    const GoalDirPayload goal = Load(" /goal/ab12/ ");
    EXPECT_EQ(goal.dir, "goal/ab12");
    EXPECT_EQ(goal.title, "T");
    EXPECT_EQ(json::Text(goal.path), R"({"title":"P","facts":[{"id":"fact_origin"}]})");
    EXPECT_FALSE(goal.relation);
    EXPECT_EQ(goal.updatedAt.size(), 19u);

    // An empty title counts as none, so that of path.yaml is taken.
    Write("task.json", R"({"title": ""})");
    // The list isn't closed, so this file can't be parsed. The goal loads all the same, without a
    // relation.
    Write("relation.yaml", "entities: [");
    EXPECT_EQ(Load().title, "P");
    EXPECT_FALSE(Load().relation);
    Write("relation.yaml", "entities: []");
    EXPECT_EQ(json::Text(Load().relation.value()), R"({"entities":[]})");
    Write("path.yaml", " ");
    EXPECT_TRUE(Load().path.empty());
}

TEST_F(GoalFolderTest, RefusesWhatIsNoGoalOrLeadsOut) {
    const auto fault = [this](std::string_view dir = "goal/ab12") { return FaultIn([&] { Load(dir); }); };
    EXPECT_NE(fault(" "), "none");
    // This leads back into the same folder, but a path that climbs out is refused wherever it
    // ends.
    EXPECT_NE(fault("../p/goal/ab12"), "none");
    EXPECT_EQ(fault("goal"), "not a goal dir: task.json missing");
    base::WriteFileSafely(top_ / "secret.yaml", "key: planted", 0644);
    fs::remove(folder_ / "path.yaml");
    EXPECT_EQ(fault(), "not a goal dir: path.yaml missing");
    // The link points out of the project. Its target is valid YAML, so the refusal comes from
    // where it lies.
    fs::create_symlink(top_ / "secret.yaml", folder_ / "path.yaml");
    EXPECT_NE(fault(), "none");
    Write("task.json", "[1]");
    EXPECT_EQ(fault(), "not a goal dir: task.json missing");
}

TEST_F(GoalFolderTest, HidesTheTokensOfTheProjectBehindALink) {
    base::WriteFileSafely(top_ / "space/p/mcp.json", R"({"token": "planted"})", 0600);
    fs::remove(folder_ / "task.json");
    // Seen from space/p/goal/ab12, this is space/p/mcp.json: within the project, but secret. So it
    // opens with `with_secrets` and is refused without.
    fs::create_symlink("../../mcp.json", folder_ / "task.json");
    EXPECT_EQ(json::Text(Load().task), R"({"token":"planted"})");
    EXPECT_THROW(LoadGoalDir(files_, "p", "goal/ab12", false), base::Error);
}

}  // namespace
}  // namespace agents
