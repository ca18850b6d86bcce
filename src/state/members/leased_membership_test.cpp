/*
 * Runs several members against one database and observes them through Membership, their rows and
 * their refusals. Faults are made by cutting a process's link to the database or by changing rows
 * with SQL behind its back. Where a test depends on evictions by lease, it first sleeps for at
 * least one lease, because a member evicts nobody before it has renewed without a gap for that
 * long.
 */
#include "state/members/leased_membership.h"

#include <set>

#include "state/test_processes.h"

namespace state {
namespace {

using MembershipTest = ClusterTest;

TEST_F(MembershipTest, MembersSeeEachOtherComeAndGo) {
    // The lease is so long that only the broadcast can report the change in time.
    Membership& first = *Start({.lease = 600s}).state.membership;
    EXPECT_TRUE(first.IsAlone());
    EXPECT_TRUE(first.HasFreshLease());
    const TestProcess& second = Start({.lease = 600s, .address = "10.0.0.2"});
    const Member gone = second.state.membership->Self();
    EXPECT_FALSE(second.state.membership->IsAlone());
    // A lease of 600 s is polled only every 20 s, too late for this limit.
    EXPECT_TRUE(Eventually([&] { return !first.IsAlone(); }, 2s));
    EXPECT_EQ(first.Living().at(1).address, "10.0.0.2");

    Stop(second);
    EXPECT_EQ(first.Living().size(), 1u);
    EXPECT_TRUE(Eventually([&] { return first.IsAlone(); }, 2s));
    const Member third = Start().state.membership->Self();
    EXPECT_GT(third.id, gone.id);
    // The number just given up isn't handed out next; after 1023 comes 0.
    EXPECT_EQ(third.nodeNumber, (gone.nodeNumber + 1) % 1024);
}

TEST_F(MembershipTest, ProcessesThatStartTogetherGetNumbersOfTheirOwn) {
    const int taken = Start().state.membership->Self().nodeNumber;
    // Puts a taken number in the way: if the first member got 5, its row moves to 7, and the eight
    // newcomers must get around it.
    Execute("update cluster_member set node_number=" + std::to_string((taken + 2) % 1024));
    std::vector<std::optional<TestProcess>> processes(8);
    {
        std::vector<std::jthread> starts;
        for (auto& process : processes) starts.emplace_back([&] { process.emplace(MemberOptions{}, true); });
    }
    std::set<int> numbers{(taken + 2) % 1024};
    for (const auto& process : processes) numbers.insert(process->state.membership->Self().nodeNumber);
    EXPECT_EQ(numbers.size(), 9u);
    EXPECT_GE(*numbers.begin(), 0);
}

TEST_F(MembershipTest, AMemberThatStopsRenewingIsEvictedAndJoinsAnew) {
    TestProcess& cut_off = Start({.lease = 2s});
    Membership& membership = *cut_off.state.membership;
    Membership& other = *Start({.lease = 2s}).state.membership;
    const Member before = membership.Self();
    std::this_thread::sleep_for(2s);
    cut_off.mysql.Set(Link::Down);
    ASSERT_TRUE(Eventually([&] { return !membership.HasFreshLease(); }));
    // Freshness ends about 1.3 s after the last renewal, two thirds of the lease, but an eviction
    // needs 2 s without a change.
    EXPECT_EQ(other.Living().size(), 2u) << "it knows before the others act";
    ASSERT_TRUE(Eventually([&] { return other.Living().size() == 1; }));

    cut_off.mysql.Set(Link::Up);
    ASSERT_TRUE(Eventually([&] { return membership.HasFreshLease(); }));
    EXPECT_GT(membership.Id(), other.Id());
    EXPECT_EQ(membership.Self().nodeNumber, before.nodeNumber);
}

// What the rows say of the time is then wrong by an hour.
TEST_F(MembershipTest, TheClockOfTheDatabaseMayBeSet) {
    TestProcess& cut_off = Start({.lease = 1s});
    TestProcess& living = Start({.lease = 1s});
    Membership& other = *Start({.lease = 1s}).state.membership;
    const std::int64_t id = living.state.membership->Id();
    std::this_thread::sleep_for(1200ms);
    cut_off.mysql.Set(Link::Down);
    std::this_thread::sleep_for(100ms);
    // The jump by an hour counts as a single renewal. One more second without a change still
    // evicts the member.
    Execute(fmt::format("update cluster_member set lease_end=lease_end+3600000 where id={}",
                        cut_off.state.membership->Id()));
    EXPECT_TRUE(Eventually([&] { return other.Living().size() == 2; }, 5s)) << "set back";

    // Twenty rounds of 50 ms span the whole lease. Had the member been evicted meanwhile, it would
    // have joined anew under another id.
    for (int times = 0; times < 20; ++times) {
        Execute(fmt::format("update cluster_member set lease_end=lease_end-3600000 where id={}", id));
        std::this_thread::sleep_for(50ms);
    }
    EXPECT_EQ(living.state.membership->Id(), id) << "set forward";
}

TEST_F(MembershipTest, AnEvictedMemberWhoseNumberIsTakenIsRefused) {
    TestProcess& process = Start({.lease = 1s});
    // Renewing now finds no row with the old id. The other folder keeps Join from removing the row
    // as its own, so the node number stays taken.
    Execute("update cluster_member set id=id-1, folder='another'");
    EXPECT_TRUE(Eventually([&] { return process.isRefused.load(); }));
    EXPECT_FALSE(process.state.membership->HasFreshLease());
    EXPECT_EQ(Rows<ClusterMember>().size(), 1u);
}

TEST_F(MembershipTest, AnOutageOfTheDatabaseEvictsNobody) {
    TestProcess& early = Start({.lease = 2s});
    TestProcess& late = Start({.lease = 2s});
    const std::int64_t id = late.state.membership->Id();
    std::this_thread::sleep_for(2200ms);
    early.mysql.Set(Link::Down);
    late.mysql.Set(Link::Down);
    // Longer than the lease, so both have lapsed. The early one is back 700 ms before the late
    // one, but must renew for 2 s without a gap before it may evict.
    std::this_thread::sleep_for(2500ms);
    early.mysql.Set(Link::Up);
    std::this_thread::sleep_for(700ms);
    late.mysql.Set(Link::Up);
    ASSERT_TRUE(Eventually([&] { return late.state.membership->HasFreshLease(); }));
    EXPECT_EQ(late.state.membership->Id(), id);
}

TEST_F(MembershipTest, ASuccessorInTheSameFolderEvictsAtOnce) {
    // This row stays behind, and its settings would refuse the successor if they were compared
    // before the row is removed.
    Start({.folder = "a", .settings = {{"Mode", "old"}}}).mysql.Set(Link::Down);
    const std::int64_t neighbour = Start({.folder = "b"}).state.membership->Id();
    Membership& successor = *Start({.folder = "a", .settings = {{"Mode", "new"}}}).state.membership;
    const std::vector<Member> living = successor.Living();
    ASSERT_EQ(living.size(), 2u);
    // Living is ordered by id, so a remaining predecessor would come first.
    EXPECT_EQ(living.front().id, neighbour);
}

TEST_F(MembershipTest, OtherSettingsAreRefusedWithoutTellingASecret) {
    const auto options = [](const char* zone, const char* key) {
        return MemberOptions{.address = "10.0.0.1", .settings = {{"Zone", zone}, {"Key", key, true}}};
    };
    const auto refusal = [&](const char* zone, const char* key) -> std::string {
        try {
            Start(options(zone, key));
            return "";
        } catch (const JoinRefused& refused) {
            return refused.what();
        }
    };
    TestProcess& first = Start(options("east", "s3cret"));
    EXPECT_NE(refusal("west", "s3cret").find(R"(Zone is "west" here and "east" there)"), std::string::npos);
    const std::string words = refusal("east", "other-s3cret");
    EXPECT_NE(words.find("10.0.0.1 on the same database: Key differs"), std::string::npos) << words;
    ASSERT_EQ(Rows<ClusterMember>().size(), 1u);
    const std::string stored = Rows<ClusterMember>().front().settings;
    // Both secrets contain this word, so one search covers them in the message and in the row.
    EXPECT_EQ((words + stored).find("s3cret"), std::string::npos);
    // A new Agreement has seen no salts, so it draws one of its own.
    EXPECT_NE(Agreement(options("east", "s3cret").settings).Text(), stored) << "the digest has a salt";
    EXPECT_EQ(refusal("east", "s3cret"), "");

    // Cut off, so that it can't renew and overwrite the 0.
    first.mysql.Set(Link::Down);
    Execute("update cluster_member set lease_end=0");
    EXPECT_EQ(refusal("west", "new"), "") << "members whose leases have lapsed have no say";
}

}  // namespace
}  // namespace state
