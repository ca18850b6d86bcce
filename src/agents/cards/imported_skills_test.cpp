/*
 * Checks on each database, with real files in a temporary folder, how an imported card's list and
 * packages are carried over. One card is enough for it: its names and packages lead to a kept, a
 * repeated, a missing and an invalid skill, and to a file that is skipped.
 */
#include "agents/cards/imported_skills.h"

#include <unistd.h>

#include "accounts/test_accounts.h"
#include "agents/cards/agent_cards.h"
#include "agents/places/work_places.h"
#include "agents/schema.h"
#include "base/files/files.h"
#include "config/catalogues.h"
#include "scripts/sandbox/sandbox.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

class ImportedSkillsTest : public accounts::AccountsTest {
protected:
    void SetUp() override {
        AccountsTest::SetUp();
        // A skip in the base's SetUp doesn't end this method. Returning here leaves top_ empty,
        // which TearDown checks before it removes anything.
        if (IsSkipped()) return;
        databases_->Main().Prepare(Tables());
        // mkdtemp writes the final name over the X's, so it needs a buffer that can be changed.
        std::string name = (fs::temp_directory_path() / "imported-XXXXXX").string();
        top_ = ::mkdtemp(name.data());
    }
    void TearDown() override {
        if (!top_.empty()) fs::remove_all(top_);
    }

    config::Catalogues catalogues_;
    base::UidGenerator uids_{1};
    fs::path top_;
};
ON_EACH_DATABASE(ImportedSkillsTest);

TEST_P(ImportedSkillsTest, TheCardKeepsWhatIsThere) {
    // "form" lies where every project finds it, but "seo" belongs to the project "elsewhere", so a
    // card of "p" must not get it.
    fs::create_directories(top_ / "skills/form");
    fs::create_directories(top_ / "space/elsewhere/skills/seo");
    AgentCards cards(*databases_, catalogues_, uids_);
    const scripts::Sandbox closed_files(top_, {});
    const WorkPlaces places(top_, accounts_->users, closed_files);
    const AgentCard card = cards.CreateAgent(
        {.userId = "ada", .projectId = "p", .name = "Clerk", .skills = R"(["form", "seo", "../..", "form"])"});

    const auto warnings = RestoreImportedSkills(
        places, cards, card,
        {{.dir = "report", .files = {{.path = "SKILL.md", .text = "a"}, {.path = "scripts/run.py"}, {.path = "../x"}}},
         {.dir = "a/b", .files = {{.path = "SKILL.md"}}}});
    // The order matters: warnings about packages come before those about the list. The second
    // "form" goes without one.
    std::vector<std::string> words;
    for (const ImportWarning& warning : warnings) words.push_back(warning.words);
    EXPECT_EQ(words, (std::vector<std::string>{"skill \"report\": file \"../x\" was skipped",
                                               "skill \"a/b\" was not restored: invalid skill name",
                                               "skill \"seo\" was not found in this project and was ignored",
                                               "skill \"../..\" was ignored: invalid skill name"}));
    // The restored "report" comes after the names that were already on the list.
    EXPECT_EQ(cards.GetAgentByUid(card.uid)->skills, R"(["form","report"])");
    const fs::path folder = top_ / "space/p/agents" / card.uid / "skills/report";
    EXPECT_EQ(base::ReadFile(folder / "SKILL.md"), "a");
    EXPECT_TRUE(fs::exists(folder / "scripts/run.py"));
}

}  // namespace
}  // namespace agents
