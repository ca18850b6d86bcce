/*
 * Checks that deleted accounts and projects keep their rows until all owners have forgotten them,
 * and that living ones are left alone. Small owners that record their calls, or fail on demand,
 * are added to the list, and the row counts of DeletedUser and DeletedProject show what is still
 * to do.
 */
#include "accounts/data_owners.h"

#include "accounts/test_accounts.h"

namespace accounts {
namespace {

class DataOwnersTest : public AccountsTest {};
ON_EACH_DATABASE(DataOwnersTest);

// Can't forget anybody while it is away.
struct Notes final : DataOwner {
    void PassOn(storage::Connection&) override { ++passed; }
    void ForgetUser(const std::string& name) override {
        if (isAway) throw storage::Unavailable("away");
        forgotten.push_back(name);
    }

    bool isAway = false;
    int passed = 0;
    std::vector<std::string> forgotten;
};

TEST_P(DataOwnersTest, ANameIsFreeOnceAllHaveForgottenIt) {
    Notes away, there;
    for (Notes* notes : {&away, &there}) accounts_->dataOwners.Add(*notes);
    const User ann = Create("ann");
    // Creating the account went through FreeName, which asked the owners to forget the name
    // already.
    away.forgotten.clear();
    there.forgotten.clear();
    away.isAway = true;
    accounts_->users.DeleteUser({ann.id});
    accounts_->dataOwners.Follow();
    // The owner before it on the list has failed, and this one was asked all the same.
    EXPECT_EQ(there.forgotten, std::vector<std::string>{"ann"});
    // The row of the deleted account is still there, so FreeName throws.
    EXPECT_NE(FailureOf([&] { Create("ann"); }), "");
    EXPECT_FALSE(accounts_->users.GetUser("ann"));

    away.isAway = false;
    accounts_->dataOwners.Retry();
    EXPECT_EQ(away.forgotten, std::vector<std::string>{"ann"});
    EXPECT_EQ(Rows<DeletedUser>(), 0);
    accounts_->dataOwners.Retry();
    // With the row gone, a further round has no name to ask for.
    EXPECT_EQ(away.forgotten.size(), 1u);

    Create("ann");
    const std::size_t count = away.forgotten.size();
    // Somebody's own data must not go because another one asks for the name.
    EXPECT_NE(FailureOf([&] { Create("ann"); }), "");
    // FreeName sees that the name is taken and returns before ForgetUser.
    EXPECT_EQ(away.forgotten.size(), count);
    EXPECT_GT(away.passed, 0);
}

TEST_P(DataOwnersTest, ALivingAccountIsNeverForgotten) {
    Notes notes;
    accounts_->dataOwners.Add(notes);
    notes.isAway = true;
    // The owner fails here too, but no row says the name was deleted, so FreeName only logs it.
    EXPECT_EQ(FailureOf([&] { Create("ann"); }), "") << "nobody had the name";
    notes.isAway = false;
    // As it stands when the deletion of a predecessor was noted, and somebody took the name before the next try.
    Write([](storage::Connection& connection) {
        DeletedUser predecessor{.name = "ann"};
        return connection.Insert(predecessor);
    });
    accounts_->dataOwners.Retry();
    EXPECT_TRUE(notes.forgotten.empty());
}

// Has something of a deleted project.
struct Things final : DataOwner {
    explicit Things(std::function<bool()> forget) : forget(std::move(forget)) {}
    bool ForgetProject(const std::string&, const std::stop_token&) override {
        ++calls;
        return forget();
    }

    std::function<bool()> forget;
    int calls = 0;
};

TEST_P(DataOwnersTest, DataOfADeletedProjectGoOnceAllThatWorksThereHasEnded) {
    bool is_open = true;
    // First on the list, so its false keeps the two after it from being asked.
    Things runs([&] { return !is_open; });
    Things broken([]() -> bool { throw storage::Unavailable("away"); });
    Things files([] { return true; });
    for (Things* things : {&runs, &broken, &files}) accounts_->dataOwners.Add(*things);
    accounts_->users.DeleteUser({Create("ann").id});
    accounts_->dataOwners.ForgetProjects({});
    EXPECT_EQ(files.calls, 0) << "a run that is still open may need them";

    is_open = false;
    accounts_->dataOwners.ForgetProjects({});
    EXPECT_EQ(files.calls, 1) << "somebody else's outage keeps them";
    broken.forget = [] { return true; };
    // The first round empties the project and remembers its id; the second returns early, so the
    // count goes from 1 to 2 and no further.
    for (int round = 0; round < 2; ++round) accounts_->dataOwners.ForgetProjects({});
    EXPECT_EQ(files.calls, 2);
    EXPECT_EQ(Rows<DeletedProject>(), 1) << "what has just ended may still write";
    // Moves the deletion past the minute in which writes may still come, so the next call empties
    // once more and drops the row.
    Write([](storage::Connection& connection) {
        connection.Execute("update deleted_project set create_at=?", base::Now() - std::chrono::minutes(2));
    });
    accounts_->dataOwners.ForgetProjects({});
    EXPECT_EQ(Rows<DeletedProject>(), 0);
    accounts_->dataOwners.ForgetProjects({});
    EXPECT_EQ(files.calls, 3);
}

TEST_P(DataOwnersTest, OnlyAProjectThatIsGoneIsForgotten) {
    Things things([] { return true; });
    accounts_->dataOwners.Add(things);
    // One row has no uuid and the other names a project that still exists; DeletedProjects leaves
    // out both.
    for (const std::string& uuid : {std::string(), Create("ann").project})
        Write([&](storage::Connection& connection) {
            DeletedProject wrong{.uuid = uuid};
            return connection.Insert(wrong);
        });
    accounts_->dataOwners.ForgetProjects({});
    EXPECT_EQ(things.calls, 0);
}

}  // namespace
}  // namespace accounts
