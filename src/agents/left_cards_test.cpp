/*
 * Checks PassOnCards on each database with one project, its owner "heir" and a member "bob". One
 * test goes through three states: bob is a member, bob has left, and then a workflow needs a card
 * that had stayed behind. The fixture adds cards through AgentCards and reads them back as short
 * texts, so a whole list can be compared at once.
 */
#include "agents/left_cards.h"

#include "accounts/test_accounts.h"
#include "agents/cards/agent_cards.h"
#include "agents/schema.h"
#include "config/catalogues.h"
#include "workflows/schema.h"
#include "workflows/workflow.h"

namespace agents {
namespace {

class LeftCardsTest : public accounts::AccountsTest {
protected:
    void SetUp() override {
        AccountsTest::SetUp();
        // A skip in the base class only ends that SetUp, so this one has to stop by itself before
        // it uses the databases.
        if (IsSkipped()) return;
        databases_->Main().Prepare(Tables());
        // NeededOf searches the workflows, so their table must exist even while it is empty.
        databases_->Main().Prepare(workflows::Tables());
        project_ = Create("heir").project;
        cards_.emplace(*databases_, catalogues_, uids_);
    }

    std::string Add(AgentCard card, const std::string& user = "bob") {
        card.userId = user;
        card.projectId = project_;
        return cards_->CreateAgent(std::move(card)).uid;
    }
    // "uid: name" of each card, a part with its owner's uid before.
    std::set<std::string> CardsOf(const std::string& user) {
        std::set<std::string> found;
        // A top card has no parent, so its text begins with a space. The "!" marks a default card.
        for (const AgentCard& card : cards_->GetAgentList(user, project_))
            found.insert(card.parentAgentUid + " " + card.uid + ": " + card.name + (card.isDefault ? "!" : ""));
        return found;
    }

    config::Catalogues catalogues_;
    base::UidGenerator uids_{1};
    std::string project_;
    std::optional<AgentCards> cards_;
};
ON_EACH_DATABASE(LeftCardsTest);

TEST_P(LeftCardsTest, WhatOthersNeedPassesWithItsParts) {
    const std::string own = Add({.name = "Clerk"}, "heir");
    const std::string kept = cards_->EnsureDefaultAgent("heir", project_, "en").uid;
    // Differs from the heir's "Clerk" only in case and a space, so it counts as the same name and
    // arrives as "clerk (bob)".
    const std::string clerk = Add({.name = " clerk"});
    const std::string part = Add({.name = "Part", .parentAgentUid = clerk});
    const std::string standard = cards_->EnsureDefaultAgent("bob", project_, "en").uid;
    const std::string name = cards_->GetAgentByUid(standard)->name;
    // Expected to stay at first, as a card that the server makes for everybody, and its part with
    // it.
    const std::string goal = Add({.name = "Goal"});
    const std::string planner = Add({.name = "goal-decide", .parentAgentUid = goal});
    const auto pass_on = [&] { Write([](storage::Connection& connection) { PassOnCards(connection); }); };

    accounts_->projects.AddProjectMember(project_, "bob", "write");
    const auto before = CardsOf("bob");
    pass_on();
    EXPECT_EQ(CardsOf("bob"), before);

    accounts_->projects.DeleteProjectMember(project_, "bob");
    pass_on();
    std::set<std::string> expected{" " + own + ": Clerk", " " + kept + ": " + name + "!", " " + clerk + ": clerk (bob)",
                                   clerk + " " + part + ": Part"};
    EXPECT_EQ(CardsOf("heir"), expected);

    // A workflow names the one that everybody has, and a card that has passed names the team's leader.
    Write([&](storage::Connection& connection) {
        // The workflow needs bob's default card, which names the goal card, which brings its part:
        // one entry leads to all three. The default card is renamed and loses its "!", since the
        // heir has one of that name; "Goal" is free and stays.
        workflows::Workflow workflow{.project = project_, .apps = R"([{"agent_uid":")" + standard + R"("}])"};
        connection.Insert(workflow);
        connection.Update<AgentCard>("sub_agents=? where uid=?", json::Text(json::Array{goal}), standard);
    });
    pass_on();
    expected.insert(
        {" " + standard + ": " + name + " (bob)", " " + goal + ": Goal", goal + " " + planner + ": goal-decide"});
    EXPECT_EQ(CardsOf("heir"), expected);
    EXPECT_TRUE(CardsOf("bob").empty());
}

}  // namespace
}  // namespace agents
