/*
 * Runs EnsureGoalAgents on a test database and a temporary folder, then reads back the cards and
 * skill files that it leaves. The fixture builds the stores in SetUp, and its helpers work for
 * user ada in project p, so a test adds cards in some state, calls Ensure and compares. The last
 * test needs neither database nor folder: it looks at the embedded seed itself.
 */
#include "agents/goal/goal_agents.h"

#include <unistd.h>

#include <future>

#include "accounts/test_accounts.h"
#include "agents/cards/agent_cards.h"
#include "agents/goal/goal_seed.h"
#include "agents/places/work_places.h"
#include "agents/schema.h"
#include "base/files/files.h"
#include "base/text/values.h"
#include "config/catalogues.h"
#include "scripts/sandbox/sandbox.h"

namespace agents {
namespace {

namespace fs = std::filesystem;

class GoalAgentsTest : public accounts::AccountsTest {
protected:
    // If the base skips the test, none of the members below is built and top_ stays empty. The
    // order counts after that: places_ takes *closed_files_, and goals_ takes *cards_ and
    // *places_.
    void SetUp() override {
        AccountsTest::SetUp();
        if (IsSkipped()) return;
        databases_->Main().Prepare(Tables());
        std::string name = (fs::temp_directory_path() / "goals-XXXXXX").string();
        // mkdtemp writes the final name over the X's, so it needs a buffer of our own that can be
        // changed.
        top_ = ::mkdtemp(name.data());
        cards_.emplace(*databases_, catalogues_, uids_);
        closed_files_.emplace(top_, scripts::Paths());
        places_.emplace(top_, accounts_->users, *closed_files_);
        goals_.emplace(*databases_, *cards_, *places_, catalogues_, uids_);
    }
    void TearDown() override {
        if (!top_.empty()) fs::remove_all(top_);
    }

    void Ensure(const std::string& lang = "en") { goals_->EnsureGoalAgents("ada", "p", lang); }
    AgentCard Add(AgentCard card) {
        card.userId = "ada";
        card.projectId = "p";
        return cards_->CreateAgent(std::move(card));
    }
    // value() throws for a card that is gone, so a test fails there if Ensure has deleted one.
    AgentCard Stored(const AgentCard& card) { return cards_->GetAgentByUid(card.uid).value(); }
    // The names of all cards, with that of the owner before a part's.
    std::vector<std::string> Names() {
        std::vector<std::string> names;
        for (const AgentCard& card : cards_->GetAgentList("ada", "p")) {
            // A card at the top has no parent, so nothing is found and its name stands alone. A
            // part of Goal comes out as "Goal/goal-decide".
            const auto owner = cards_->GetAgentByUid(card.parentAgentUid);
            names.push_back((owner ? owner->name + "/" : "") + card.name);
        }
        return names;
    }
    fs::path SkillOf(const AgentCard& card, const char* skill) const {
        return top_ / "space/p/agents" / card.uid / "skills" / skill;
    }

    config::Catalogues catalogues_;
    base::UidGenerator uids_{1};
    fs::path top_;
    // Optional, since they can't be built before SetUp has the database and the folder. They go in
    // reverse order, goals_ before what it refers to.
    std::optional<AgentCards> cards_;
    std::optional<scripts::Sandbox> closed_files_;
    std::optional<WorkPlaces> places_;
    std::optional<GoalAgents> goals_;
};
ON_EACH_DATABASE(GoalAgentsTest);

// In the order of GetAgentList, the leader first. The tests count on it: front() is the leader and
// cards[1] is goal-decide.
const std::vector<std::string> kTeam{"Goal", "Goal/goal-decide", "Goal/goal-execute"};

TEST_P(GoalAgentsTest, ThereIsOneTeamHoweverManyAsk) {
    std::vector<std::future<void>> calls;
    // launch::async gives each call a thread of its own. With the default policy they might be put
    // off until get() and run one after another, which would test nothing.
    for (int call = 0; call < 6; ++call) calls.push_back(std::async(std::launch::async, [this] { Ensure(); }));
    // get() waits and passes on what a call has thrown, so the names are read after all six have
    // ended.
    for (auto& call : calls) call.get();
    EXPECT_EQ(Names(), kTeam);

    const auto cards = cards_->GetAgentList("ada", "p");
    EXPECT_EQ(cards[1].skills, R"(["goal-decide"])");
    for (const char* file : {"SKILL.md", "scripts/apply.py", "scripts/graph.py", "references/schema.md"})
        EXPECT_TRUE(fs::exists(SkillOf(cards[1], "goal-decide") / file)) << file;
    Ensure();
    const auto same = cards_->GetAgentList("ada", "p");
    // A team that is whole isn't written again: the times of the last change stay as they were.
    for (std::size_t at = 0; at < cards.size(); ++at) EXPECT_EQ(same[at].updateAt, cards[at].updateAt);
}

TEST_P(GoalAgentsTest, ATeamThatWasTakenApartIsPutTogether) {
    const AgentCard critic = Add({.name = "Critic"});
    const AgentCard planner = Add({.name = "goal-decide", .description = "Mine"});
    // Both this name and " GOAL " come to "goal" without blanks and case. The team gathers under
    // the second card, and this one ends without parts.
    const AgentCard former = Add({.name = "Goal"});
    const AgentCard leader = Add({.name = " GOAL ",
                                  .avatar = " ",
                                  .subAgents = json::Text(json::Array{planner.uid, critic.uid}),
                                  .sortOrder = 1});
    const AgentCard owner = Add({.name = "goal-execute"});
    Add({.name = "Helper", .parentAgentUid = owner.uid});
    Ensure();
    EXPECT_EQ(Stored(planner).parentAgentUid, leader.uid);
    EXPECT_EQ(Stored(planner).description, "Mine");
    EXPECT_EQ(Stored(leader).name, "Goal");
    EXPECT_EQ(Stored(leader).avatar, LoadGoalSeed().avatar);
    // The planner has left the list, as it now belongs to the leader through parentAgentUid. The
    // critic is no part of the team and stays.
    EXPECT_EQ(Stored(leader).subAgents, json::Text(json::Array{critic.uid}));
    // It has a part of its own, so it can't be one.
    EXPECT_EQ(Stored(owner).parentAgentUid, "");
    // The planner and one more, which can't be the owner, as that one has no parent.
    EXPECT_EQ(cards_->GetAgentComponents(leader.uid).size(), 2u);
    EXPECT_EQ(cards_->GetAgentComponents(former.uid).size(), 0u);
}

TEST_P(GoalAgentsTest, OnlyDescriptionsOfEarlierVersionsAreReplaced) {
    const GoalCard& seed = LoadGoalSeed();
    // A text from legacyDescriptions counts as the program's own, so it gives way to the one in
    // the language of the call. "Mine" in the test above isn't among them and stays.
    const AgentCard old = Add({.name = "Goal", .description = seed.legacyDescriptions[2]});
    Ensure("de");
    EXPECT_EQ(Stored(old).description, catalogues_.Text("de", "goal_agent_desc"));
}

TEST_P(GoalAgentsTest, SkillsThatBrokeOffAreCompleted) {
    Ensure();
    AgentCard leader = cards_->GetAgentList("ada", "p").front();
    const fs::path skill = SkillOf(leader, "goal");
    // SKILL.md is the last of the managed files, so its absence marks a copy that broke off. Both
    // files have to come back.
    fs::remove(skill / "SKILL.md");
    fs::remove(skill / "scripts/begin.py");
    Ensure();
    EXPECT_TRUE(fs::exists(skill / "SKILL.md"));
    EXPECT_TRUE(fs::exists(skill / "scripts/begin.py"));

    // With SKILL.md in place the skill counts as complete, and what people have written into it is
    // kept.
    base::WriteFileSafely(skill / "SKILL.md", "mine", 0644);
    Ensure();
    EXPECT_EQ(base::ReadFile(skill / "SKILL.md"), "mine");
    fs::remove_all(skill);
    // The card names no skill any more, so its folder, removed just before, isn't made again.
    cards_->UpdateAgentSkills(leader.uid, {});
    Ensure();
    EXPECT_FALSE(fs::exists(skill));
}

TEST(GoalSeedTest, EachCardHasItsOwnSkillAndIsDescribed) {
    const config::Catalogues catalogues;
    std::vector<GoalCard> all = LoadGoalSeed().embeddedSubAgents;
    all.push_back(LoadGoalSeed());
    ASSERT_EQ(all.size(), 3u);
    for (const GoalCard& card : all) {
        // The skill is named like the card, but in lower case: "Goal" has "goal".
        EXPECT_EQ(card.skills, std::vector<std::string>{base::Lower(card.name)});
        EXPECT_EQ(ManagedSkillFiles(card.skills.front()).back().path, "SKILL.md");
        EXPECT_NE(catalogues.Text("ru", card.descriptionKey), card.descriptionKey);
        EXPECT_FALSE(card.systemPrompt.empty());
    }
    // The common files lie under this name, but without a SKILL.md among them it is no skill.
    EXPECT_TRUE(ManagedSkillFiles("shared").empty());
}

}  // namespace
}  // namespace agents
