/*
 * Checks that messages arrive complete and in order, and that an outage is reported on both sides.
 * A Listener gathers what its callbacks hear on other threads, and the tests publish first and
 * then poll it, since delivery may take a while.
 */
#include "state/broadcast.h"

#include "state/test_processes.h"

namespace state {
namespace {

using Messages = std::vector<std::string>;

class Listener {
public:
    Listener(Bundle& state, const std::string& channel)
        : subscription_(state.broadcast->Subscribe(
              channel,
              [this](const std::string& message) {
                  const std::lock_guard lock(mutex_);
                  heard_.push_back(message);
              },
              [this] { ++missed_; })) {}

    Messages Heard() {
        const std::lock_guard lock(mutex_);
        return heard_;
    }
    bool Hears(const Messages& messages) {
        // Compares the whole list, so a message that is lost, doubled or out of place keeps it
        // from matching.
        return Eventually([&] { return Heard() == messages; });
    }
    int Missed() const { return missed_; }
    void End() { subscription_.reset(); }

private:
    std::mutex mutex_;
    Messages heard_;
    std::atomic<int> missed_ = 0;
    // Declared last, so it starts after the members its callbacks use and ends before they are
    // destroyed.
    Subscription subscription_;
};

using BroadcastTest = BothFormsTest;
TEST_BOTH_FORMS(BroadcastTest);

TEST_P(BroadcastTest, EverySubscriberHearsEachMessageOnceAndInOrder) {
    // Throws on the empty message, the first one sent, and the other subscribers must still hear
    // them all.
    const Subscription failing = other_->broadcast->Subscribe("order", [](const std::string& message) {
        if (message.empty()) throw std::runtime_error("a subscriber fails");
    });
    // "order2" begins with "order", which shows that channels are matched by their whole name.
    Listener own(*one_, "order"), other(*other_, "order"), ended(*other_, "order"), elsewhere(*other_, "order2");
    ended.End();
    // An empty message, a long one of null bytes and 5000 short ones.
    Messages messages{"", std::string(300'000, '\0')};
    for (int number = 0; number < 5000; ++number) messages.push_back(std::to_string(number));
    for (const std::string& message : messages) one_->broadcast->Publish("order", message);
    EXPECT_TRUE(other.Hears(messages));
    EXPECT_TRUE(own.Hears(messages));
    EXPECT_EQ(ended.Heard(), Messages());
    EXPECT_EQ(elsewhere.Heard(), Messages());
    EXPECT_EQ(other.Missed(), 0);
}

class BroadcastOutageTest : public ClusterTest, public testing::WithParamInterface<Link> {};
INSTANTIATE_TEST_SUITE_P(, BroadcastOutageTest, testing::Values(Link::Down, Link::Silent),
                         [](const auto& test) { return test.param == Link::Down ? "Down" : "Silent"; });

TEST_P(BroadcastOutageTest, BothSidesLearnThatTheyHaveMissedSome) {
    TestProcess& cut_off = Start();
    TestProcess& connected = Start();
    const std::string channel = "outage" + cut_off.redis.Port();
    Listener here(cut_off.state, channel), there(connected.state, channel);

    cut_off.redis.Set(GetParam());
    // Publishing must not wait for the broken link, and the own process has heard the message by
    // the time it returns, so the next check doesn't poll.
    EXPECT_LT(TimeOf([&] { cut_off.state.broadcast->Publish(channel, "own"); }), 200ms);
    EXPECT_EQ(here.Heard(), Messages{"own"});
    // Heard by its own process but not by the one cut off, just as "own" never reaches this side.
    connected.state.broadcast->Publish(channel, "lost");
    std::this_thread::sleep_for(300ms);
    cut_off.redis.Set(Link::Up);

    // Waiting for both reports also makes sure that the link is in use again before "back" is
    // sent.
    EXPECT_TRUE(Eventually([&] { return here.Missed() > 0 && there.Missed() > 0; }));
    connected.state.broadcast->Publish(channel, "back");
    EXPECT_TRUE(here.Hears({"own", "back"}));
    cut_off.state.broadcast->Publish(channel, "again");
    EXPECT_TRUE(there.Hears({"lost", "back", "again"}));
}

}  // namespace
}  // namespace state
