/*
 * Puts questions between processes and compares each outcome as one text, whether it is an answer
 * or a failure. Outcome makes the callback interface blocking, and Ask addresses the question to
 * the other side's member id. The AsksTest cases run on both forms, the MemberAsksTest cases on
 * processes they start themselves.
 */
#include "state/asks.h"

#include <future>

#include "state/locks.h"
#include "state/test_processes.h"

namespace state {
namespace {

// The answer, or "code: message".
template <class Question>
std::string Outcome(Question ask) {
    // Shared because std::function needs a copyable callback, which a promise isn't, and because
    // the callback may come on another thread.
    const auto outcome = std::make_shared<std::promise<std::string>>();
    ask([outcome](std::exception_ptr failure, std::string answer) {
        try {
            if (failure) std::rethrow_exception(failure);
        } catch (const base::Error& error) {
            answer = error.Code() + ": " + error.what();
        }
        outcome->set_value(std::move(answer));
    });
    return outcome->get_future().get();
}

std::string Ask(Bundle& from, Bundle& to, const std::string& topic, const std::string& body,
                std::chrono::milliseconds limit = 10s) {
    return Outcome([&](Asks::Done done) { from.asks->Ask(to.membership->Id(), topic, body, limit, std::move(done)); });
}

std::string Echo(const std::string& body) { return body + "!"; }

using AsksTest = BothFormsTest;
TEST_BOTH_FORMS(AsksTest);

TEST_P(AsksTest, AQuestionGetsTheAnswerOrTheFailure) {
    std::atomic<int> served = 0;
    Subscription server = other_->asks->Serve("echo", [&](const std::string& body) {
        ++served;
        if (body == "fail") throw base::Error(base::codes::kNotExist, "no such thing");
        return Echo(body);
    });
    // The length is given because the text holds a null byte. Line break, null and a byte that is
    // no valid UTF-8 must arrive unchanged.
    const std::string bytes("a\n\0\xff", 4);
    EXPECT_EQ(Ask(*one_, *other_, "echo", bytes), bytes + "!");
    EXPECT_EQ(Ask(*other_, *other_, "echo", ""), "!");
    EXPECT_EQ(Ask(*one_, *other_, "echo", "fail"), "requestError.notExist: no such thing");
    server.reset();
    EXPECT_EQ(Ask(*one_, *other_, "echo", ""), "requestError.notReady: nobody answers \"echo\"");
    // Two echoes and the failure; the question after the reset never got here.
    EXPECT_EQ(served, 3);
}

TEST_P(AsksTest, TheHolderOfALockAnswers) {
    const Subscription server = other_->asks->Serve("echo", Echo);
    const auto ask = [&](Asks::Done done) {
        one_->asks->AskHolder(*one_->locks, "bot", "echo", "a", 10s, std::move(done));
    };
    EXPECT_EQ(Outcome(ask), "requestError.notReady: nobody holds \"bot\"");
    // Must outlive the question, since the holder is looked up anew each time `ask` is called.
    const LockHandle held = other_->locks->TryLock("bot");
    EXPECT_EQ(Outcome(ask), "a!");
}

using MemberAsksTest = ClusterTest;

TEST_F(MemberAsksTest, ALateAnswerIsAFailureAndHoldsUpNoOther) {
    Bundle& one = Start().state;
    Bundle& other = Start().state;
    const Subscription server = other.asks->Serve("slow", [](const std::string& body) {
        std::this_thread::sleep_for(std::chrono::milliseconds(std::stoi(body)));
        return body;
    });
    auto patient = std::async([&] { return Ask(one, other, "slow", "2000"); });
    std::this_thread::sleep_for(100ms);
    EXPECT_EQ(Ask(one, other, "slow", "1000", 200ms), "requestError.notReady: the other process didn't answer");
    // Asked about 300 ms in, with a limit at about 900 ms. The earlier answers sleep until about
    // 2000 and 1100 ms, so this one arrives in time only if the server works on several at once.
    EXPECT_EQ(Ask(one, other, "slow", "0", 600ms), "0");
    EXPECT_EQ(patient.get(), "2000");
}

TEST_F(MemberAsksTest, NobodyWaitsForAProcessThatHasDied) {
    Bundle& one = Start().state;
    const auto began = std::chrono::steady_clock::now();
    // The limit is 60 s but the outcome must come within 30 s, so it can't be the limit that ends
    // the wait.
    const std::string outcome =
        Outcome([&](Asks::Done done) { one.asks->Ask(4711, "echo", "", 60s, std::move(done)); });
    EXPECT_EQ(outcome, "internalError: the other process has died") << "it may have done the work";
    EXPECT_LT(std::chrono::steady_clock::now() - began, 30s);
}

TEST_F(MemberAsksTest, WithoutRedisOnlyTheOwnProcessAnswers) {
    Bundle& one = Start({}, false).state;
    Bundle& other = Start({}, false).state;
    // Both serve the topic, so the failure below comes from the missing connection and not from a
    // missing server.
    const Subscription servers[] = {one.asks->Serve("echo", Echo), other.asks->Serve("echo", Echo)};
    EXPECT_EQ(Ask(one, one, "echo", "a"), "a!");
    EXPECT_EQ(Ask(one, other, "echo", "a"), "internalError: Redis unavailable");
}

}  // namespace
}  // namespace state
