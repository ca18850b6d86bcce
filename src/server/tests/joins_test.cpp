#include <fmt/format.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <ctime>
#include <sstream>
#include <thread>

#include "base/test_torture.h"
#include "server/tests/test_services.h"

// Drawings with branches that meet at "Join branches", and what a person who sees them expects.
namespace server {
namespace {

using namespace std::chrono_literals;

const std::map<std::string, std::string, std::less<>> kKinds = {
    {"begin", "start-trigger"},
    {"fork", "parallel"},
    {"race", "event-gateway"},
    {"join", "aggregation-condition"},
    {"ask", "callback"},
    {"says", "IF"},   // whether the answer to the "ask" of the same letter is "yes"
    {"more", "IF"},   // whether the "next" of the same letter has taken one of three things
    {"check", "IF"},  // whether the number of the thing is among those that the case names
    {"bad", "throw-exception"},
    {"known", "de-duplicate"},
    {"stop", "stop"},
};

json::Object Compare(std::string type, std::string value, std::string operation, std::string other) {
    return {{"relation", "and"},
            {"condition_list", json::Array{json::Object{
                                   {"type", type}, {"value1", value}, {"operation", operation}, {"value2", other}}}}};
}

// Of "fork > a b" each node is named after its kind and a capital letter, or does nothing. "check ? a : b" leads to one
// of two, "-" nowhere, and "bad ! b" to b on a failure.
class Drawing {
public:
    Drawing(const std::string& text, std::string things) : drawing_(text), things_(std::move(things)) {
        std::istringstream lines(text);
        for (std::string line; std::getline(lines, line, ',');) Add(line);
        for (const std::string& id : order_) document.apps.push_back(std::move(nodes_.at(id)));
        document.name = "drawing";
    }

    workflows::WorkflowData document;

private:
    workflows::AppData& Node(const std::string& id) {
        if (const auto found = nodes_.find(id); found != nodes_.end()) return found->second;
        const auto letter = std::ranges::find_if(id, [](char c) { return c >= 'A' && c <= 'Z'; });
        const std::string name(id.begin(), letter), suffix(letter, id.end());
        const auto kind = kKinds.find(name);
        workflows::AppData node{.instId = id,
                                .name = id,
                                .template_ = kind == kKinds.end() ? "do-nothing" : kind->second,
                                .positions = {0, 0}};
        if (name == "join") node.parameters = {{"relation", "all"}};
        if (name == "says")
            node.parameters = Compare("String", "{{ask" + suffix + ".output.-1.triggerData}}", "equal", "yes");
        if (name == "more") node.parameters = Compare("Number", "{{next" + suffix + ".output.#}}", "lte", "3");
        if (name == "check") node.parameters = Compare("String", things_, "contain", "{{next.output.#}}");
        if (name == "bad") node.parameters = {{"name", "planned"}};
        if (name == "known") node.parameters = {{"data", drawing_}};
        order_.push_back(id);
        return nodes_.emplace(id, std::move(node)).first->second;
    }

    void Add(const std::string& line) {
        std::istringstream words(line);
        std::string from, way, to;
        words >> from >> way;
        std::vector<std::string> ids;
        while (words >> to)
            if (to != ":") ids.push_back(to == "-" ? "" : to);
        workflows::AppData& node = Node(from);
        if (way == "!") {
            node.errorHandler.operation = "catch";
            node.parameters["exception_branch"] = ids[0];
        }
        if (way == "?") {
            node.parameters["true"] = ids[0];
            node.parameters["false"] = ids[1];
        }
        for (const std::string& id : ids) {
            if (id.empty()) continue;
            Node(id);
            if (way != "!") Node(from).connections.push_back(id);
        }
    }

    const std::string drawing_;
    const std::string things_;
    std::map<std::string, workflows::AppData> nodes_;
    std::vector<std::string> order_;
};

struct JoinCase {
    const char* drawing;
    // In this order: "askA 0 yes" answers its first question, "restart" does that to the server, and "join 1" says how
    // often a node has run by then.
    std::vector<const char*> events;
    std::map<std::string, int> expected;  // how often nodes have run in the end
    const char* things = "";
};

const JoinCase kCases[] = {
    // For each thing, two branches and what follows on both.
    {"begin > next, next > more, more ? fork : out, fork > a b, a > join, b > join, join > ship, ship > next",
     {},
     {{"join", 3}, {"ship", 3}, {"out", 1}}},
    {"begin > next, next > more, more ? fork : out, fork > askA askB, askA > join, askB > join, join > ship, ship > "
     "next",
     {"askB 0 x", "join 0", "restart", "askA 0 x", "join 1", "askA 1 x", "askB 1 x", "askA 2 x", "restart", "askB 2 x"},
     {{"join", 3}, {"ship", 3}, {"out", 1}}},
    // All of one branch has to be there, also what began in it.
    {"begin > next, next > more, more ? fork : out, fork > a forkB, forkB > b c, a > join, b > join, c > d, d > join, "
     "join > next",
     {},
     {{"join", 3}, {"out", 1}}},
    // One join behind the other.
    {"begin > next, next > more, more ? fork : out, fork > a forkB, forkB > b c, b > joinB, c > joinB, joinB > join, "
     "a > join, join > next",
     {},
     {{"joinB", 3}, {"join", 3}, {"out", 1}}},
    // Two ways of which a run takes one are one branch.
    {"begin > next, next > more, more ? check : out, check ? a : b, a > join, b > join, join > next",
     {},
     {{"join", 3}, {"a", 1}, {"b", 2}, {"out", 1}},
     "2"},
    {"begin > next, next > more, more ? fork : out, fork > c check, check ? a : join, a > join, c > join, join > next",
     {},
     {{"join", 3}, {"out", 1}},
     "2"},
    {"begin > next, next > more, more ? fork : out, fork > c race, race > a ask, a > join, ask > join, c > join, "
     "join > next",
     {},
     {{"join", 3}, {"out", 1}}},
    // Whoever was quicker leads elsewhere.
    {"begin > next, next > more, more ? fork : out, fork > c race, race > a ask, a > late, ask > join, c > join, "
     "join > next",
     {},
     {{"join", 0}, {"late", 1}, {"out", 0}}},
    // A thing of which one branch goes elsewhere isn't shipped, in whatever order they come.
    {"begin > next, next > more, more ? fork : out, fork > a check, check ? join : next, a > join, join > ship, "
     "ship > next",
     {},
     {{"join", 2}, {"ship", 2}, {"out", 1}},
     "13"},
    {"begin > next, next > more, more ? fork : out, fork > a check, check ? b : -, b > join, a > join, join > next",
     {},
     {{"join", 1}, {"next", 2}},
     "1"},
    {"begin > next, next > more, more ? fork : out, fork > a bad, bad > join, bad ! log, log > next, a > join, "
     "join > next",
     {},
     {{"join", 0}, {"log", 3}, {"out", 1}}},
    {"begin > next, next > more, more ? fork : out, fork > a bad, bad > join, a > join, join > next",
     {},
     {{"join", 0}, {"next", 1}}},
    // A caught failure that leads to the join arrives there.
    {"begin > next, next > more, more ? fork : out, fork > a bad, bad > b, bad ! join, b > join, a > join, join > next",
     {},
     {{"join", 3}, {"out", 1}}},
    // What only a failure leads to belongs to the same pass.
    {"begin > next, next > more, more ? fork : out, fork > a bad, bad > join, bad ! b, b > join, a > join, join > next",
     {},
     {{"b", 3}, {"join", 3}, {"out", 1}}},
    {"begin > next, next > more, more ? bad : out, bad > next, bad ! check, check ? a : b, a > c, b > c, c > next",
     {},
     {{"a", 1}, {"b", 2}, {"c", 3}, {"out", 1}},
     "2"},
    {"begin > next, next > more, more ? fork : out, fork > a bad, bad > join, bad ! nextB, nextB > moreB, "
     "moreB ? b : join, b > nextB, a > join, join > next",
     {},
     {{"b", 3}, {"join", 3}, {"out", 1}}},
    // What is known already holds nothing up.
    {"begin > next, next > more, more ? fork : out, fork > a known, known > b, b > join, a > join, join > next",
     {},
     {{"join", 3}, {"b", 1}, {"out", 1}}},
    // All things at once: each has a pass of its own.
    {"begin > next, next > more, more ? forkB : out, forkB > fork next, fork > askA askB, askA > join, askB > join, "
     "join > ship, ship > done, done > check, check ? end : next",
     {"askA 0 x", "askA 1 x", "join 0", "askB 2 x", "restart", "askB 1 x", "join 1", "askA 2 x", "join 2", "askB 0 x"},
     {{"join", 3}, {"ship", 3}, {"out", 1}},
     "1234"},
    // The loop begins with the join itself.
    {"begin > fork, fork > a b, a > join, b > c, c > join, join > next, next > more, more ? join : out",
     {},
     {{"join", 4}, {"out", 1}}},
    // A list in a list.
    {"begin > next, next > more, more ? fork : out, fork > a nextB, nextB > moreB, moreB ? forkB : join, "
     "forkB > b c, b > joinB, c > joinB, joinB > nextB, a > join, join > next",
     {},
     {{"joinB", 3}, {"join", 3}, {"out", 1}}},
    // A loop that can be entered at two nodes.
    {"begin > check, check ? next : work, next > more, more ? fork : out, fork > a b, a > join, b > join, "
     "join > work, work > next",
     {},
     {{"join", 3}, {"out", 1}}},

    // Outside loops: both have to agree.
    {"begin > fork, fork > askA askB, askA > saysA, askB > saysB, saysA ? join : no, saysB ? join : no, join > order",
     {"askB 0 no", "askA 0 yes"},
     {{"join", 0}, {"no", 1}}},
    {"begin > fork, fork > askA askB, askA > saysA, askB > saysB, saysA ? join : no, saysB ? join : no, join > order",
     {"askA 0 yes", "restart", "askB 0 no"},
     {{"join", 0}, {"no", 1}}},
    {"begin > fork, fork > askA askB, askA > saysA, askB > saysB, saysA ? join : no, saysB ? join : no, join > order",
     {"askB 0 yes", "restart", "askA 0 yes"},
     {{"join", 1}, {"order", 1}}},
    // A branch that may come by one of two ways has come, whichever it takes.
    {"begin > fork, fork > askA askB, askA > saysA, saysA ? a : b, a > join, b > join, askB > join, join > order",
     {"askA 0 no", "join 0", "restart", "askB 0 x"},
     {{"b", 1}, {"join", 1}, {"order", 1}}},
    {"begin > fork, fork > askA askB, askA > saysA, saysA ? a : b, a > join, b > join, askB > join, join > order",
     {"askB 0 x", "join 0", "restart", "askA 0 yes"},
     {{"a", 1}, {"join", 1}, {"order", 1}}},
    {"begin > askA, askA > saysA, saysA ? fork : c, fork > a b, a > join, b > join, c > join, join > order",
     {"askA 0 yes"},
     {{"join", 1}, {"order", 1}}},
    {"begin > askA, askA > saysA, saysA ? fork : c, fork > a b, a > join, b > join, c > join, join > order",
     {"askA 0 no"},
     {{"join", 1}, {"order", 1}}},
    {"begin > fork, fork > a bad, bad > b, bad ! join, b > join, a > join, join > order",
     {},
     {{"join", 1}, {"order", 1}}},
    {"begin > fork, fork > a bad, bad > b, bad ! c, b > join, c > join, a > join, join > order",
     {},
     {{"c", 1}, {"join", 1}, {"order", 1}}},
    {"begin > fork, fork > c race, race > a ask, a > join, ask > join, c > join, join > order",
     {},
     {{"join", 1}, {"order", 1}}},
    // One that ends on its way keeps the join closed, and the join behind that one, too.
    {"begin > fork, fork > c forkB, forkB > askA b, askA > saysA, saysA ? joinB : no, b > joinB, joinB > join, c > "
     "join",
     {"askA 0 no"},
     {{"joinB", 0}, {"join", 0}, {"no", 1}}},
    {"begin > fork, fork > a stop, stop > b, a > join, b > join, join > order", {}, {{"a", 1}, {"join", 0}}},
    // Nothing waits for a branch that can only come to what has run.
    {"begin > fork, fork > a askB, askB > saysB, saysB ? a : end, a > join, join > order",
     {"join 1", "askB 0 yes"},
     {{"a", 1}, {"join", 1}, {"order", 1}}},
    // Behind two loops side by side.
    {"begin > fork, fork > nextA nextB, nextA > moreA, moreA ? askA : join, askA > nextA, nextB > moreB, "
     "moreB ? askB : join, askB > nextB, join > out",
     {"askA 0 x", "join 0", "askA 1 x", "askB 0 x", "restart", "askA 2 x", "join 0", "askB 1 x", "askB 2 x"},
     {{"join", 1}, {"out", 1}}},
    // Behind the work on each thing: when the list is at its end, too.
    {"begin > next, next > more, more ? fork : end, fork > ask next, ask > join, join > out",
     {"ask 1 x", "join 0", "ask 0 x", "join 0", "restart", "ask 2 x"},
     {{"join", 1}, {"out", 1}}},
    {"begin > next, next > ask, ask > more, more ? fork : end, fork > a next, a > join, join > out",
     {"ask 0 x", "join 0", "ask 1 x", "ask 2 x", "restart", "join 0", "ask 3 x"},
     {{"a", 3}, {"join", 1}, {"out", 1}}},
    // A duplicate holds nothing up, also as the last to end, but alone it brings nothing.
    {"begin > knownA, knownA > fork, fork > a ask, ask > known, known > join, a > join, join > out",
     {"join 0", "ask 0 x"},
     {{"join", 1}, {"out", 1}}},
    {"begin > knownA, knownA > known, known > join, join > out", {}, {{"join", 0}, {"out", 0}}},
};

class JoinsTest : public testing::Test {
protected:
    runs::RunPtr Run() {
        for (int tries = 0; tries < 2000; ++tries, std::this_thread::sleep_for(5ms))
            if (runs::RunPtr run = services_->runs.Owned().Find(uid_)) return run;
        return nullptr;
    }

    // Calls `is_so` until it is, with the run locked.
    template <class Condition>
    void WaitUntil(const std::string& what, Condition is_so) {
        const runs::RunPtr run = Run();
        ASSERT_TRUE(run) << what;
        for (int tries = 0; tries < 2000; ++tries, std::this_thread::sleep_for(5ms)) {
            const std::lock_guard lock(run->mutex);
            if (is_so(*run)) return;
        }
        ADD_FAILURE() << what << " never happened";
    }

    static bool OnlyWaits(const runs::Run& run) {
        for (std::size_t number = 0; number < run.ledger.Size(); ++number)
            if (run.ledger.At(number) != runs::Ledger::State::Waiting &&
                run.ledger.At(number) != runs::Ledger::State::Gone)
                return false;
        return true;
    }

    void Answer(const std::string& node, int index, const std::string& text) {
        std::string token;
        WaitUntil(node, [&](const runs::Run& run) {
            const int number = run.NewestAt(run.Definition().Find(node), index);
            if (number >= 0 && OnlyWaits(run)) token = run.At(static_cast<std::size_t>(number)).triggerToken;
            return !token.empty();
        });
        auto answered = runs::Runs::Answered::NotExist;
        for (int tries = 0; tries < 200 && answered == runs::Runs::Answered::NotExist;
             ++tries, std::this_thread::sleep_for(5ms))
            answered = services_->runs.Answer(token, text).answered;
        EXPECT_EQ(answered, runs::Runs::Answered::Yes) << node;
        const runs::RunPtr run = services_->runs.Owned().Find(uid_);
        for (int tries = 0; run && tries < 2000; ++tries, std::this_thread::sleep_for(5ms)) {
            const std::lock_guard lock(run->mutex);
            const int number = run->NewestAt(run->Definition().Find(node), index);
            if (runs::IsFinal(run->At(static_cast<std::size_t>(number)).status) && OnlyWaits(*run)) return;
        }
    }

    void Happen(const std::string& event) {
        std::istringstream words(event);
        std::string node, text;
        int number = 0;
        words >> node >> number >> text;
        if (event == "restart") {
            services_.reset();
            services_ = std::make_unique<TestServices>(home_);
        } else if (!text.empty()) {
            Answer(node, number, text);
        } else {
            WaitUntil(event, [&](const runs::Run& run) {
                return OnlyWaits(run) && run.NextIndex(run.Definition().Find(node)) == number;
            });
        }
    }

    const storage::TestDatabase home_;
    std::unique_ptr<TestServices> services_ = std::make_unique<TestServices>(home_);
    std::string uid_;
};

TEST_F(JoinsTest, StartAsDrawn) {
    for (const JoinCase& one : kCases) {
        SCOPED_TRACE(one.drawing);
        const workflows::WorkflowData document = Drawing(one.drawing, one.things).document;
        uid_ = services_->runs.CreateExecution(StartOf(document, runs::kStandard));
        for (const char* event : one.events) Happen(event);
        ASSERT_TRUE(services_->closings.WaitFor(uid_));
        const runs::RunPtr run = services_->runs.Reader().Load("p", uid_);
        const std::lock_guard lock(run->mutex);
        for (const auto& [node, times] : one.expected)
            EXPECT_EQ(std::ranges::count(run->Instances(), run->Definition().Find(node), &runs::Instance::node), times)
                << node;
    }
}

TEST_F(JoinsTest, HundredsInARowTakeNoLonger) {
    std::string drawing;
    for (int at = 300; at > 0; --at) drawing += fmt::format("joinN{} > joinN{}, ", at - 1, at);
    const workflows::WorkflowData document = Drawing(drawing + "begin > joinN0", "").document;
    const std::clock_t begin = std::clock();
    uid_ = services_->runs.CreateExecution(StartOf(document, runs::kStandard));
    ASSERT_TRUE(services_->closings.WaitFor(uid_));
    EXPECT_LT(std::clock() - begin, 2 * base::kSlowdown * CLOCKS_PER_SEC);
}

}  // namespace
}  // namespace server
