/*
 * Draws random workflows with a prediction of their outcome, runs them on four threads while
 * disturbing them, and compares the result. Plan builds the document and, in the same pass, the
 * expected starts of each node, the output and the status. Torture::Run starts the plans through
 * Start, drives each run with ApplyRandomEvent until it has ended, and waits until no run is held
 * any more. Only then does it look for open questions, let Check compare standard runs with their
 * plans, and look at the closings.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <atomic>
#include <random>
#include <set>
#include <thread>

#include "accounts/user.h"
#include "base/test_torture.h"
#include "server/tests/test_services.h"
#include "workspace/approvals/approvals.h"
#include "workspace/bundle.h"
#include "workspace/forms/form_tasks.h"

// Random workflows under random treatment: stops, doubled and stale queue entries, early, doubled and late answers, and
// restarts. Each run must close exactly once, with the right status, and each node must start exactly as often as a
// simple model says.
namespace server {
namespace {

using namespace std::chrono_literals;
using Random = std::mt19937;

// The bounds of the distribution are inclusive, so Draw(random, 3) gives 0, 1 or 2. `below` must
// be at least 1, as 0 - 1 would wrap to the largest number.
std::size_t Draw(Random& random, std::size_t below) {
    return std::uniform_int_distribution<std::size_t>(0, below - 1)(random);
}

// A kind of node that waits for people, and how they answer what a run asks them.
struct Asking {
    std::string kind;
    json::Object parameters;
    std::vector<std::string> deadEnds;  // outlets that no answer leads to
    // Called again and again for the same run, also when it has asked nothing yet or has ended.
    void (*answer)(Assembly&, const std::string& uid);
    // Counts over the whole database, not for one run, so it is only meaningful once all runs have
    // ended.
    std::string pending;  // counts what is still open in the end
};

// All who are asked vote, though the first vote decides.
void Vote(Assembly& assembly, const std::string& uid) {
    // The tasks are read first and voted on afterwards, so another vote, a stop or the end of the
    // run may come between. The name keeps out the questions that a plan leaves unanswered on
    // purpose.
    const auto tasks = assembly.databases->Main().Read([&](storage::Connection& connection) {
        return connection.Select<workspace::ApprovalOperation>(
            "where status=0 and approval_id in (select id from approval where execution_uid=? and name='answered')",
            uid);
    });
    for (const workspace::ApprovalOperation& task : tasks) {
        try {
            assembly.workspace.approvals.SubmitApproval(task.id, task.user, 1, "");
        } catch (const base::Error&) {
            // It was decided or withdrawn before.
        }
    }
}

constexpr std::string_view kForm = "form";

// All who are asked submit the form, though the first submission is enough.
void Submit(Assembly& assembly, const std::string& uid) {
    const auto tasks = assembly.databases->Main().Read([&](storage::Connection& connection) {
        return connection.Select<workspace::FormInstOperation>("where execution_uid=? and name='answered' and status=0",
                                                               uid);
    });
    workspace::FormTasks& forms = assembly.workspace.formTasks;
    // Lives for one call and thus finds two successful submissions of one form instance only if
    // both were made here.
    std::set<std::int64_t> submitted;
    for (const workspace::FormInstOperation& own : tasks) {
        const auto task = forms.GetTask({own.user, own.project}, uid, own.nodeId, own.id);
        // No task or a refused submission is normal here: another submission counted first or the
        // question was withdrawn.
        if (!task || !forms.Submit(*task, "{}")) continue;
        EXPECT_TRUE(submitted.insert(own.formInstId).second) << "two were told that their submission counts";
    }
}

// The list is built on the first call and shared from then on. The language makes this
// initialisation safe for the four threads that may get here at once.
const std::vector<Asking>& AllAsking() {
    const json::Array people{"ann", "bob"};
    static const std::vector<Asking> all = {
        {"approval",
         {{"members", people}, {"attr", "Any"}},
         {"false", "timeout_branch"},
         Vote,
         "select count(*) from approval_operation where status=0"},
        {"form-task",
         {{"form", kForm}, {"members", people}, {"attr", "ANY"}},
         {},
         Submit,
         "select count(*) from form_inst_operation where status=0"},
    };
    return all;
}

// Draws a workflow and tells, piece by piece, what will come of it.
class Plan {
public:
    // Nodes are added in the order in which their fate is known: the body comes before the output
    // node, since only its `reaches` tells whether that node starts.
    Plan(Random& random, bool is_fast, std::int64_t child) : random_(random), is_fast_(is_fast), child_(child) {
        const std::size_t start = Add("start-trigger", true);
        const Piece body = Make(3, true);
        const std::size_t end = Add("workflow-output", body.reaches, {{"workflow_output", "reached"}});
        Connect(start, body.first);
        Connect(body.last, end);
        output = body.reaches ? "reached" : "";
        // One plan in three handles errors. This has to follow Make, because `fails_` is final
        // only when the whole body has been drawn. Nothing connects to the error trigger; the
        // failure itself must start it.
        if (Draw(random_, 3) == 0) Connect(Add("error-trigger", fails_), Add("do-nothing", fails_));
        document.name = "torture";
        document.engine = is_fast ? runs::kFast : runs::kStandard;
    }

    // A stop node that is reached outranks a failure, whichever is drawn first.
    runs::Status Status() const {
        return stops_ ? runs::Status::Stop : fails_ ? runs::Status::Error : runs::Status::Done;
    }

    workflows::WorkflowData document;
    // Has the same indexes as document.apps. A node that must not start has 0, and one in a loop
    // has one start for each pass.
    std::vector<std::size_t> starts;  // of each node
    std::string output;

private:
    // Nodes that hang together: what leads here connects to `first`, and `last` to what follows.
    struct Piece {
        std::size_t first;
        std::size_t last;
        // If false, `last` is still connected to what follows, and the nodes behind it are planned
        // with 0 starts.
        bool reaches;  // a run that begins it comes out at its end
    };

    // Both vectors grow together, so the returned index fits either. The id comes from the size
    // before the insertion: the first node is "n0", the next "n1".
    std::size_t Add(std::string kind, bool runs, json::Object parameters = {}, std::size_t times = 1) {
        const std::string id = "n" + std::to_string(document.apps.size());
        document.apps.push_back({.instId = id,
                                 .name = id,
                                 .template_ = std::move(kind),
                                 .positions = {0, 0},
                                 .parameters = std::move(parameters)});
        starts.push_back(runs ? times : 0);
        return starts.size() - 1;
    }
    // The reference points into a vector that Add may reallocate, so fetch it anew after each Add
    // instead of keeping it.
    workflows::AppData& At(std::size_t node) { return document.apps[node]; }
    const std::string& Id(std::size_t node) { return document.apps[node].instId; }
    void Connect(std::size_t from, std::size_t to) { At(from).connections.push_back(Id(to)); }

    Piece Single(std::size_t node, bool reaches) { return {node, node, reaches}; }

    // The condition is value < limit, so "1" and "2" take the true outlet, and "1" and "0" the
    // false one. `value` may also be a template that is filled in during the run.
    std::size_t AddIf(bool runs, const std::string& value, const std::string& limit, std::size_t times = 1) {
        return Add("IF", runs,
                   {{"condition_list",
                     json::Array{{{"type", "Number"}, {"value1", value}, {"operation", "lt"}, {"value2", limit}}}},
                    {"relation", "and"}},
                   times);
    }
    // Each target is named twice: as the outlet's parameter and among the connections.
    void Choose(std::size_t node, std::size_t yes, std::size_t no) {
        At(node).parameters["true"] = Id(yes);
        At(node).parameters["false"] = Id(no);
        Connect(node, yes);
        Connect(node, no);
    }

    // `runs` tells whether a run gets here at all. Each level of nesting lowers the depth by one,
    // and at 0 only simple pieces are left, which ends the recursion. Two of six draws give a
    // sequence.
    Piece Make(int depth, bool runs) {
        if (depth == 0) return Simple(runs);
        switch (Draw(random_, 6)) {
            case 0: return Branch(depth, runs);
            case 1: return Fork(depth, runs, "do-nothing");
            case 2: return Fork(depth, runs, "aggregation-condition");
            case 3: return Caught(depth, runs);
            default: {
                Piece all = Make(depth - 1, runs);
                // Adds one or two pieces to the first. Each is planned with the `reaches` of the
                // one before it, so everything behind a failure or a stop is expected to have no
                // starts.
                for (std::size_t more = 1 + Draw(random_, 2); more > 0; --more) {
                    const Piece next = Make(depth - 1, all.reaches);
                    Connect(all.last, next.first);
                    all = {all.first, next.last, next.reaches};
                }
                return all;
            }
        }
    }

    Piece Simple(bool runs) {
        // A fast plan draws 0 to 6 and so gets none of the cases from 7 on, which wait or start a
        // child. The numbers without a case, 5, 6 and 12, give a plain node.
        switch (Draw(random_, is_fast_ ? 7 : 13)) {
            case 0: {
                // One to four passes. Each pass of the loop counts as a start of its own.
                const std::size_t times = 1 + Draw(random_, 4);
                const std::size_t node = Add("do-nothing", runs, {}, times);
                At(node).loopHandler = {.loopType = "for", .maxIteration = static_cast<std::int64_t>(times)};
                return Single(node, runs);
            }
            case 1: return Failing(runs, "ignore");
            case 2: return Failing(runs, Draw(random_, 2) ? "throw" : "retry");
            case 3: return Cycle(runs);
            case 4: {
                // Three times out of four this becomes a plain node, so a stop comes up once in 28
                // draws on fast and once in 52 on standard.
                if (Draw(random_, 4) != 0) break;
                // Only a stop that is reached counts. The model still expects parallel branches to
                // run to their ends, so a stop node must not cut them off.
                stops_ |= runs;
                const std::size_t stop = Add("stop", runs);
                const std::size_t never = Add("do-nothing", false);
                Connect(stop, never);
                return {stop, never, false};
            }
            case 7: return Single(Add("callback", runs), runs);
            case 8: return Single(Add("interval", runs, {{"interval", 0}}), runs);
            case 9: return Race(runs);
            case 10: {
                // Two draws in three are synchronous. The plan is the same for both: the run goes
                // on behind the node.
                const char* operation = Draw(random_, 3) ? "sync" : "async";
                return Single(Add("workflow-execute", runs,
                                  {{"child_workflow_id", child_}, {"operation", operation}, {"data", "x"}}),
                              runs);
            }
            case 11: return Asked(runs, true);
            default: break;
        }
        return Single(Add("do-nothing", runs), runs);
    }

    // The question starts in either case, but what follows it only if it is answered. The name is
    // what Vote, Submit and ApplyRandomEvent go by when they choose what to answer.
    Piece Asked(bool runs, bool is_answered) {
        const Asking& asking = AllAsking()[Draw(random_, AllAsking().size())];
        const std::size_t question = Add(asking.kind, runs, asking.parameters);
        const std::size_t next = Add("do-nothing", runs && is_answered);
        const char* name = is_answered ? "answered" : "unanswered";
        At(question).name = name;
        At(question).parameters["title"] = name;
        At(question).parameters["true"] = Id(next);
        Connect(question, next);
        // Each of these outlets gets a node with 0 planned starts, so a run that takes the wrong
        // way out is noticed by its counts.
        for (const std::string& outlet : asking.deadEnds) {
            const std::size_t never = Add("do-nothing", false);
            At(question).parameters[outlet] = Id(never);
            Connect(question, never);
        }
        return {question, next, runs && is_answered};
    }

    Piece Failing(bool runs, const std::string& policy) {
        const std::size_t node = Add("throw-exception", runs, {{"name", "planned"}});
        // Even with "retry" the plan has one start, so the repeated tries must not show up as
        // further instances.
        At(node).errorHandler = {.operation = policy, .retryCount = 2};
        if (policy == "ignore") return Single(node, runs);
        // A failure in a branch that isn't taken leaves the planned status alone.
        fails_ |= runs;
        return Single(node, false);
    }

    Piece Cycle(bool runs) {
        const std::size_t times = 2 + Draw(random_, 3);
        const std::size_t work = Add("do-nothing", runs, {}, times);
        // The template must grow by one with each pass of `work`. With times = 3, the condition
        // holds after the first two passes and leads back, and after the third 3 < 3 fails and
        // leads to `out`.
        const std::size_t again = AddIf(runs, "{{" + Id(work) + ".output.#}}", std::to_string(times), times);
        const std::size_t out = Add("do-nothing", runs);
        Choose(again, work, out);
        // Half of the cycles go straight back to the condition, the others through a fork and a
        // join inside the loop.
        if (Draw(random_, 2) == 0) {
            Connect(work, again);
            return {work, out, runs};
        }
        const std::size_t fork = Add("parallel", runs, {}, times);
        // Has to start once in each pass, not once for each branch, and must not count arrivals
        // from an earlier pass.
        const std::size_t join = Add("aggregation-condition", runs, {{"relation", "all"}}, times);
        Connect(work, fork);
        for (std::size_t more = 2 + Draw(random_, 2); more > 0; --more) {
            const bool asks = !is_fast_ && Draw(random_, 3) == 0;
            const std::size_t branch = Add(asks ? "callback" : "do-nothing", runs, {}, times);
            Connect(fork, branch);
            Connect(branch, join);
        }
        Connect(join, again);
        return {work, out, runs};
    }

    // One of the two can't finish before the other: nobody answers it.
    Piece Race(bool runs) {
        const std::size_t gateway = Add("event-gateway", runs);
        // Both kinds of loser do start. Their `last` is the node behind the question or the
        // callback itself, and neither leads on to the join.
        const Piece loser = Draw(random_, 2) ? Asked(runs, false) : Single(Add("callback", runs), false);
        const Piece winner = Single(Add("do-nothing", runs), runs);
        const std::size_t join = Add("do-nothing", runs);
        // Asked has set this name already, but a callback needs it too, or else ApplyRandomEvent
        // would answer its token and the loser could win.
        At(loser.first).name = "unanswered";
        for (const Piece& branch : {loser, winner}) {
            Connect(gateway, branch.first);
            Connect(branch.last, join);
        }
        return {gateway, join, runs};
    }

    Piece Branch(int depth, bool runs) {
        const bool yes = Draw(random_, 2) == 0;
        // 1 < 2 takes the left side, 1 < 0 the right one. The other side is built all the same,
        // with 0 planned starts.
        const std::size_t choice = AddIf(runs, "1", yes ? "2" : "0");
        const Piece left = Make(depth - 1, runs && yes);
        const Piece right = Make(depth - 1, runs && !yes);
        Choose(choice, left.first, right.first);
        const bool reaches = left.reaches || right.reaches;
        const std::size_t join = Add("do-nothing", reaches);
        Connect(left.last, join);
        Connect(right.last, join);
        return {choice, join, reaches};
    }

    Piece Fork(int depth, bool runs, const std::string& joined_by) {
        const std::size_t fork = Add("parallel", runs);
        std::vector<Piece> branches;
        for (std::size_t more = 2 + Draw(random_, 2); more > 0; --more) {
            branches.push_back(Make(depth - 1, runs));
            Connect(fork, branches.back().first);
        }
        // A plain join starts once as soon as any branch comes through, however many do, while an
        // aggregation needs all of them. If one of two branches fails, the first is planned with 1
        // start and the second with 0.
        const bool reaches = joined_by == "do-nothing" ? std::ranges::any_of(branches, &Piece::reaches)
                                                       : std::ranges::all_of(branches, &Piece::reaches);
        const std::size_t join = Add(joined_by, reaches, {{"relation", "all"}});
        for (const Piece& branch : branches) Connect(branch.last, join);
        return {fork, join, reaches};
    }

    // Leaves `fails_` alone, since a caught error must not fail the run.
    Piece Caught(int depth, bool runs) {
        const std::size_t bad = Add("throw-exception", runs, {{"name", "caught"}});
        const Piece rescue = Make(depth - 1, runs);
        At(bad).parameters["exception_branch"] = Id(rescue.first);
        At(bad).errorHandler.operation = "catch";
        const std::size_t join = Add("do-nothing", rescue.reaches);
        // The rescue is named only by the parameter, while this connection bypasses it. The error
        // must not take it: if the rescue doesn't come through, the join is planned with 0 starts.
        Connect(bad, join);
        Connect(rescue.last, join);
        return {bad, join, rescue.reaches};
    }

    // Used only while the constructor runs. The plan outlives the generator of the thread that
    // drew it, so later calls must not draw.
    Random& random_;
    const bool is_fast_;
    const std::int64_t child_;
    bool fails_ = false;
    bool stops_ = false;
};

class Torture : public testing::Test {
protected:
    struct Started {
        std::string uid;
        Plan plan;
        // Alone it doesn't prove that the stop took effect, as the run may have ended just before.
        // Check therefore looks at the status too.
        bool stopped = false;  // from outside
    };

    // The names and the form's uid must match what AllAsking puts into the nodes.
    void SetUp() override {
        services_->assembly.databases->Main().Write([](storage::Connection& connection) {
            for (const std::string name : {"ann", "bob"}) {
                accounts::User user{.name = name, .enabled = true};
                connection.Insert(user);
            }
            workspace::Form form{.name = "form", .project = "p", .uid = std::string(kForm), .jsonStr = "{}"};
            connection.Insert(form);
        });
    }

    void Open() {
        // Without this the new services would be built before the assignment destroys the old
        // ones, and both would work on the database at once. The new ones also count closings from
        // zero.
        services_.reset();
        services_ = std::make_unique<TestServices>(home_);
    }

    // The smallest child there can be: its start is its only node.
    std::int64_t StoreChild(std::string engine) {
        workflows::WorkflowData child{.name = "child", .engine = std::move(engine)};
        child.apps.push_back({.instId = "a", .name = "a", .template_ = "start-trigger", .positions = {0, 0}});
        auto row = workflows::MakeWorkflow("p", "u", std::move(child), services_->types);
        row.enabled = true;
        return services_->workflows.Store(std::move(row), "", "u").id;
    }

    Started Start(Random& random, bool is_fast, std::int64_t child) {
        Plan plan(random, is_fast, child);
        // The request holds the document as text of its own, so the plan can be moved away
        // afterwards.
        std::string uid = services_->runs.CreateExecution(StartOf(plan.document, plan.document.engine));
        return {std::move(uid), std::move(plan)};
    }

    // Applies a random outside event to an open run; false once it has ended.
    bool ApplyRandomEvent(Started& started, Random& random, bool stops) {
        // Comes before any look at the state of the run, so people also answer too early and too
        // late.
        for (const Asking& asking : AllAsking()) asking.answer(services_->assembly, started.uid);
        const runs::RunPtr run = services_->runs.Owned().Find(started.uid);
        // After a restart it may not be in memory yet.
        if (!run) {
            // A run that isn't in memory is judged by its stored status. True makes the caller try
            // again later; an unknown or ended run gives false.
            const auto stored = services_->runs.Reader().GetExecutionById("p", started.uid);
            return stored && !runs::IsFinal(runs::ToStatus(stored->execution.status));
        }
        std::vector<std::string> tokens;
        std::size_t any = 0;
        {
            // Only copies are taken under the lock. The run goes on as soon as it is released, so
            // the tokens and the index may be outdated when they are used below.
            const std::lock_guard lock(run->mutex);
            if (runs::IsFinal(run->status)) return false;
            for (const runs::Instance& instance : run->Instances())
                if (!instance.triggerToken.empty() && run->NodeOf(instance).app->name != "unanswered")
                    tokens.push_back(instance.triggerToken);
            // Relies on an open run having at least one instance, since Draw needs a bound above
            // 0.
            any = Draw(random, run->Instances().size());
        }
        // The instance may be finished, running or waiting. Neither the extra queue entry nor the
        // wake-up may change what Check counts.
        services_->assembly.engine.Post(run, any);
        services_->runs.Owned().Wake(run, any);
        for (const std::string& token : tokens) {
            for (std::size_t times = 1 + Draw(random, 2); times > 0; --times) {
                if (services_->runs.Answer(token, "x").answered != runs::Runs::Answered::Yes) continue;
                // All four threads share the map. It also outlasts a restart, so a token that is
                // accepted once before and once after it is found.
                const std::lock_guard lock(mutex_);
                EXPECT_EQ(++answers_[token], 1) << "two callers were told that their answer counts";
            }
        }
        // One call in 40 stops the run. The call must succeed even if the run has ended since its
        // status was read above.
        if (stops && Draw(random, 40) == 0) {
            started.stopped = true;
            EXPECT_TRUE(services_->runs.StopExecution("p", started.uid));
        }
        return true;
    }

    void Check(const Started& started) {
        const runs::RunPtr run = services_->runs.Reader().Load("p", started.uid);
        ASSERT_TRUE(run) << started.uid;
        const std::lock_guard lock(run->mutex);
        std::vector<std::size_t> starts(started.plan.starts.size());
        for (const runs::Instance& instance : run->Instances()) {
            // Counts instances, so a loop of three passes adds 3 to its node.
            ++starts[static_cast<std::size_t>(instance.node)];
            EXPECT_TRUE(runs::IsFinal(instance.status)) << run->NodeOf(instance).app->instId;
        }
        // A stop from outside can hit at any point, so the plan is only an upper limit then. If it
        // came too late, the run must match its plan exactly, like any other.
        if (started.stopped && run->status == runs::Status::Stop) {
            for (std::size_t node = 0; node < starts.size(); ++node)
                EXPECT_LE(starts[node], started.plan.starts[node]) << "n" << node;
        } else {
            EXPECT_EQ(Text(run->status), Text(started.plan.Status())) << run->error;
            EXPECT_EQ(run->output, started.plan.output);
            EXPECT_EQ(starts, started.plan.starts);
        }
        // Prints the document of the first run that fails and stays silent for the rest of the
        // test.
        if (HasFailure() && !std::exchange(shown_, true))
            ADD_FAILURE() << json::Text(json::ToValue(runs::Document(runs::Passes(*run)).document));
    }

    void Run(bool is_fast, bool stops, bool restarts) {
        std::mt19937 seeds = base::TortureRandom();
        const auto end = std::chrono::steady_clock::now() + (base::IsLongTorture() ? 5min : 0min);
        // Four rounds, or in a long torture as many as begin within five minutes. A failure ends
        // the test after its round.
        for (int round = 0; (round < 4 || std::chrono::steady_clock::now() < end) && !HasFailure(); ++round) {
            const auto seed = seeds();
            // Standard plans call a child that alternates between the engines from round to round.
            // Fast plans have no node that could use the 0.
            const std::int64_t child = is_fast ? 0 : StoreChild(round % 2 ? "fast" : "standard");
            constexpr std::size_t kThreads = 4;
            std::vector<std::vector<Started>> started(kThreads);
            const auto on_threads = [&](auto work) {
                // The threads are joined when this vector is destroyed, so on_threads returns only
                // after all work is done. The restart below depends on that.
                std::vector<std::jthread> threads;
                for (std::size_t thread = 0; thread < kThreads; ++thread)
                    threads.emplace_back([&, thread] {
                        // Each thread has its own generator and its own list, so neither needs a
                        // lock. The second phase begins again with the same seeds.
                        Random random(static_cast<unsigned>(seed + thread));
                        work(started[thread], random);
                    });
            };
            on_threads([&](auto& mine, Random& random) {
                for (int number = 0; number < 40; ++number) mine.push_back(Start(random, is_fast, child));
                // Pushes each run a little before the restart, so that it hits them in different
                // states.
                if (restarts)
                    for (Started& one : mine) ApplyRandomEvent(one, random, stops);
            });
            if (restarts) Open();
            on_threads([&](auto& mine, Random& random) {
                // One limit for all 40 runs of the thread, not for each of them.
                const auto deadline = std::chrono::steady_clock::now() + 60s;
                for (Started& one : mine)
                    while (ApplyRandomEvent(one, random, stops)) {
                        std::this_thread::sleep_for(200us);
                        if (std::chrono::steady_clock::now() < deadline) continue;
                        ADD_FAILURE() << one.uid << " never ended";
                        break;
                    }
            });
            // Waits up to 5 seconds until no run is held. Children that were started
            // asynchronously aren't in `started`, so only this count covers them.
            for (int tries = 0; tries < 1000 && services_->runs.Owned().Count() > 0; ++tries)
                std::this_thread::sleep_for(5ms);
            EXPECT_EQ(services_->runs.Owned().Count(), 0U);
            // Votes and forms that a stop or a lost race made pointless must have been withdrawn,
            // not just left behind.
            for (const Asking& asking : AllAsking())
                EXPECT_EQ(services_->assembly.databases->Main().Read([&](storage::Connection& connection) {
                    return connection.Value<std::int64_t>(asking.pending);
                }),
                          0)
                    << asking.kind;
            if (!is_fast)
                for (const auto& mine : started)
                    for (const Started& one : mine) Check(one);
            // Only runs that closed since the services were last opened have an entry, so this
            // finds doubled closings, not missing ones.
            const std::lock_guard lock(services_->closings.mutex);
            for (const auto& [uid, times] : services_->closings.times) EXPECT_EQ(times, 1) << uid;
        }
    }

    // Declared before the services so that it is destroyed after them. It keeps the data across
    // Open.
    const storage::TestDatabase home_;
    std::unique_ptr<TestServices> services_ = std::make_unique<TestServices>(home_);
    std::mutex mutex_;
    std::map<std::string, int> answers_;
    bool shown_ = false;
};

TEST_F(Torture, EachRunEndsOnceAsPlanned) { Run(false, false, false); }
TEST_F(Torture, AlsoWhenPeopleStopThem) { Run(false, true, false); }
TEST_F(Torture, AlsoAcrossRestarts) { Run(false, true, true); }
TEST_F(Torture, OnFastToo) { Run(true, true, false); }

}  // namespace
}  // namespace server
