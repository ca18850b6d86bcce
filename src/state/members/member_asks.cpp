/*
 * Puts questions to other processes over broadcast channels and brings back their answers within a
 * time limit. Ask enters a question in open_ under a number and publishes it; the process that has
 * the wanted id answers on a worker and publishes to the asker's own channel. The answer, the
 * deadline or the death of the asked member, whichever is first, takes the question out of open_,
 * so its callback runs once. Questions to this process skip the broadcast but use the same table.
 * mutex_ guards open_, deadlines_ and last_number_, and is not held during callbacks.
 */
#include "state/members/member_asks.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

#include "base/crypto/crypto.h"
#include "base/json/json.h"
#include "base/workers.h"
#include "state/membership.h"
#include "state/redis/redis.h"
#include "state/unavailable.h"

namespace state {
namespace {

using Clock = std::chrono::steady_clock;

// All members share it, because their ids change when they join anew.
constexpr const char* kQuestionChannel = "questions";
constexpr int kMaxWorkers = 64;
// A process that has died answers nothing more. So often it is looked for while somebody waits.
constexpr std::chrono::seconds kLook{3};

// A message is one of these on a line, followed by the body's bytes.
struct Question {
    std::int64_t member = 0;
    // Comes back in the answer, and means something only to the asker that gave it out.
    std::int64_t number = 0;
    std::string topic;
    std::string answerChannel;
};
BOOST_DESCRIBE_STRUCT(Question, (), (member, number, topic, answerChannel))

struct Answer {
    std::int64_t number = 0;
    std::string errorCode;  // with one, the body is the error's message
};
BOOST_DESCRIBE_STRUCT(Answer, (), (number, errorCode))

template <class Head>
std::string Encode(const Head& head, const std::string& body) {
    // JSON escapes line breaks within strings, so the first one in the message ends the head, and
    // the body may contain more of them.
    return json::Text(json::ToValue(head)) + "\n" + body;
}

template <class Head>
std::pair<Head, std::string> Decode(const std::string& message) {
    const std::size_t end = message.find('\n');
    return {json::To<Head>(json::Parse(message.substr(0, end))), message.substr(end + 1)};
}

// An exception without a code of its own travels as kInternal, because OnAnswer takes an empty
// code for success.
std::string EncodeFailure(std::int64_t number, const std::exception_ptr& failure) {
    try {
        std::rethrow_exception(failure);
    } catch (const base::Error& error) {
        return Encode(Answer{number, error.Code()}, error.what());
    } catch (const std::exception& error) {
        return Encode(Answer{number, std::string(base::codes::kInternal)}, error.what());
    }
}

class AmongMembers final : public Asks {
public:
    AmongMembers(Membership& membership, Broadcast& broadcast, const Redis* redis)
        : membership_(membership), broadcast_(broadcast), redis_(redis) {}

    ~AmongMembers() override {
        // The sources of new work end first: the subscriptions, then the timer, whose assignment
        // requests a stop and joins the thread. Both post to the workers, so these stop after
        // them. What is still open then fails, so that no asker is left without a callback.
        questions_.reset();
        answers_.reset();
        timer_ = {};
        workers_.Stop();
        for (const auto& [number, open] : std::exchange(open_, {})) open.done(NoAnswer(), {});
    }

    void Ask(std::int64_t member, const std::string& topic, std::string body, std::chrono::milliseconds limit,
             Done done) override {
        const bool is_own = member == membership_.Id();
        if (!is_own && (!redis_ || redis_->IsAway()))
            return done(std::make_exception_ptr(Unavailable("other members can be asked only through Redis")), {});
        // The question must be open before it is published, or a quick answer would find no number
        // and be dropped. Member 0 exempts a question to this process from the search for the
        // dead.
        const std::int64_t number = Open(is_own ? 0 : member, std::move(done), limit);
        if (!is_own)
            return broadcast_.Publish(kQuestionChannel, Encode(Question{member, number, topic, answer_channel_}, body));
        // Going through Close puts the own answer under the same limit: if the deadline came
        // first, the answer is dropped.
        ServeLater(topic, std::move(body), [this, number](std::exception_ptr failure, std::string answer) {
            Close(number, std::move(failure), std::move(answer));
        });
    }

    Subscription Serve(const std::string& topic, std::function<std::string(const std::string&)> answer) override {
        return servers_->Serve(topic, std::move(answer));
    }

private:
    using Deadlines = std::multimap<Clock::time_point, std::int64_t>;
    struct OpenQuestion {
        std::int64_t member;  // 0: this one
        Clock::time_point since;
        Done done;
        // Lets Close erase the entry without a search, even when several questions share a time.
        // Iterators of a multimap stay valid while other entries come and go.
        Deadlines::iterator deadline;
    };

    static std::exception_ptr NoAnswer() {
        return std::make_exception_ptr(base::Error(base::codes::kNotReady, "the other process didn't answer"));
    }

    std::int64_t Open(std::int64_t member, Done done, std::chrono::milliseconds limit) {
        const std::lock_guard lock(mutex_);
        const std::int64_t number = ++last_number_;
        const auto now = Clock::now();
        open_.emplace(number, OpenQuestion{member, now, std::move(done), deadlines_.emplace(now + limit, number)});
        // The timer is the only one that waits here. It must wake, since the new deadline may be
        // earlier than the one it waits for.
        opened_.notify_one();
        return number;
    }

    // The first of answer and deadline counts.
    void Close(std::int64_t number, std::exception_ptr failure, std::string answer) {
        std::unique_lock lock(mutex_);
        const auto question = open_.extract(number);
        // Already closed by an answer, a deadline or the member's death; a late second result ends
        // here.
        if (!question) return;
        deadlines_.erase(question.mapped().deadline);
        // The callback may ask again, and Open takes this mutex.
        lock.unlock();
        question.mapped().done(std::move(failure), std::move(answer));
    }

    // The open questions are copied under the mutex, but the database is queried without it, so a
    // slow query doesn't hold up answers. A question that is answered meanwhile does no harm, as
    // Close ignores its number.
    void CloseThoseOfTheDead() {
        std::map<std::int64_t, std::int64_t> asked;  // the member, by question
        {
            const std::lock_guard lock(mutex_);
            // Only questions at least 3 seconds old are worth a query; most limits or answers may
            // well come sooner.
            for (const auto& [number, question] : open_)
                if (question.member != 0 && question.since + kLook <= Clock::now()) asked[number] = question.member;
        }
        if (asked.empty()) return;
        try {
            for (const Member& living : membership_.Living())
                std::erase_if(asked, [&](const auto& one) { return one.second == living.id; });
        } catch (const base::Error&) {
            return;  // while the database is away, nobody knows
        }
        for (const auto& one : asked) Close(one.first, std::make_exception_ptr(AskedHasDied()), {});
    }

    // Sleeps while nothing is open. Otherwise it wakes for the earliest deadline, the next look
    // for dead members or a new question, whichever is first.
    void WatchDeadlines(const std::stop_token& stop) {
        auto next_look = Clock::now();
        std::unique_lock lock(mutex_);
        while (opened_.wait(lock, stop, [&] { return !deadlines_.empty(); }) && !stop.stop_requested()) {
            if (Clock::now() >= next_look) {
                next_look = Clock::now() + kLook;
                workers_.Post([this] { CloseThoseOfTheDead(); });  // the database may take its time
            }
            // Copied, because the wait below releases the mutex and Close may then erase the
            // entry.
            const auto [deadline, number] = *deadlines_.begin();
            if (deadline > Clock::now()) {
                // With a deadline in 10 seconds and a look due in 3, it sleeps for 3. A question
                // with a limit of 1 second changes last_number_, which ends the wait early and
                // lets the loop pick the new deadline.
                opened_.wait_until(lock, stop, std::min(deadline, next_look),
                                   [&, seen = last_number_] { return last_number_ != seen; });
                continue;
            }
            // Close locks the mutex itself.
            lock.unlock();
            Close(number, NoAnswer(), {});
            lock.lock();
        }
    }

    // The answering function runs on a worker, so neither the asker's thread nor the one that
    // receives broadcasts has to wait for it.
    void ServeLater(std::string topic, std::string body, Done done) {
        workers_.Post([this, topic = std::move(topic), body = std::move(body), done = std::move(done)] {
            servers_->Ask(membership_.Id(), topic, body, {}, done);
        });
    }

    void OnQuestion(const std::string& message) {
        auto decoded = Decode<Question>(message);
        const Question& question = decoded.first;
        // All members receive the question, and only the one addressed answers. After an eviction
        // the id is another, so questions to the old one are left to the asker's search for the
        // dead.
        if (question.member != membership_.Id()) return;
        ServeLater(question.topic, std::move(decoded.second),
                   [this, question](const std::exception_ptr& failure, const std::string& answer) {
                       broadcast_.Publish(question.answerChannel, failure ? EncodeFailure(question.number, failure)
                                                                          : Encode(Answer{question.number}, answer));
                   });
    }

    // `done` may be slow, so it must not run on the thread that receives all broadcasts.
    void OnAnswer(const std::string& message) {
        workers_.Post([this, message] {
            auto [answer, body] = Decode<Answer>(message);
            if (answer.errorCode.empty()) Close(answer.number, nullptr, std::move(body));
            else Close(answer.number, std::make_exception_ptr(base::Error(answer.errorCode, std::move(body))), {});
        });
    }

    Membership& membership_;
    Broadcast& broadcast_;
    const Redis* const redis_;
    // Random for each object, so a process that starts again, and counts from 1 again, doesn't
    // take answers meant for its predecessor.
    const std::string answer_channel_ = "answers#" + base::RandomHex(8);
    const std::unique_ptr<Asks> servers_ = MemoryAsks();
    std::mutex mutex_;
    std::condition_variable_any opened_;
    std::int64_t last_number_ = 0;
    std::map<std::int64_t, OpenQuestion> open_;
    Deadlines deadlines_;
    base::Workers workers_{"asks", kMaxWorkers};
    // Starts during construction, so what WatchDeadlines uses has to be declared above it. The
    // subscriptions come last for the same reason: a message may arrive at once.
    std::jthread timer_{[this](const std::stop_token& stop) { WatchDeadlines(stop); }};
    Subscription answers_ =
        broadcast_.Subscribe(answer_channel_, [this](const std::string& message) { OnAnswer(message); });
    Subscription questions_ =
        broadcast_.Subscribe(kQuestionChannel, [this](const std::string& message) { OnQuestion(message); });
};

}  // namespace

// Only references and a pointer are kept, so all three arguments must outlive the result.
std::unique_ptr<Asks> MemberAsks(Membership& membership, Broadcast& broadcast, const Redis* redis) {
    return std::make_unique<AmongMembers>(membership, broadcast, redis);
}

}  // namespace state
