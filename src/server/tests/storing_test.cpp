/*
 * Runs small workflows whose texts MySQL may refuse, for their size or their bytes, and checks how
 * the runs end and that what is read back is whole. Wanted joins two nodes into a workflow, Start
 * hands it to the services, and End waits for the closing and loads the run from the database. The
 * sizes used place the limit between 14 MiB, which is stored, and 18 MiB, which is refused.
 */
#include <gtest/gtest.h>

#include <future>
#include <thread>

#include "base/test_torture.h"
#include "server/tests/test_services.h"

// What MySQL refuses, SQLite takes: a run must end all the same.
namespace server {
namespace {

using namespace std::chrono_literals;

class Storing : public testing::Test {
protected:
    void SetUp() override {
        if (!storage::TestDatabase::HasMysql()) GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_.emplace(storage::TestDatabase::Kind::Mysql);
        services_.emplace(*home_);
    }

    static workflows::AppData Node(std::string inst_id, std::string kind, json::Object parameters = {}) {
        return {.instId = std::move(inst_id),
                .name = "a node",
                .template_ = std::move(kind),
                .positions = {0, 0},
                .parameters = std::move(parameters)};
    }

    static runs::StartRequest Wanted(workflows::AppData first, workflows::AppData second, std::string data,
                                     std::string_view engine) {
        // Reads the id of `second` before it is moved into the document below.
        first.connections = {second.instId};
        const workflows::WorkflowData document{
            .name = "storing", .storeInDb = true, .apps = {std::move(first), std::move(second)}};
        return StartOf(document, engine, std::move(data));
    }

    std::string Start(workflows::AppData first, workflows::AppData second, std::string data = "") {
        return services_->runs.CreateExecution(
            Wanted(std::move(first), std::move(second), std::move(data), runs::kStandard));
    }

    runs::RunPtr End(const std::string& uid) {
        EXPECT_TRUE(services_->closings.WaitFor(uid, 60s * base::kSlowdown));
        // A closed run must no longer be owned, or it would stay in memory. The run given back is
        // thus read from what was stored.
        EXPECT_EQ(services_->runs.Owned().Count(), 0U);
        return services_->runs.Reader().Load("p", uid);
    }

    std::optional<storage::TestDatabase> home_;
    std::optional<TestServices> services_;
};

constexpr std::string_view kCantBeStored = "what the run brought can't be stored";

TEST_F(Storing, ARunThatIsTooLargeForTheDatabaseEndsAsFailed) {
    // The 6 MiB are accepted as data, but the output repeats them three times, which makes 18 MiB
    // in one value.
    const auto run = End(Start(
        Node("start", "async-api"),
        Node("out", "workflow-output", {{"workflow_output", "{{start.output.0}}{{start.output.0}}{{start.output.0}}"}}),
        std::string(std::size_t(6) << 20, 'x')));
    ASSERT_TRUE(run);
    EXPECT_EQ(run->status, runs::Status::Error);
    EXPECT_TRUE(run->error.starts_with(kCantBeStored)) << run->error;
    EXPECT_EQ(run->Instances().size(), 2U);
}

// The 10 MiB are both a parameter and the output of `out`. Stored twice they would come to 20 MiB,
// more than the 18 that are refused above.
TEST_F(Storing, ALargeTextThatIsHandedOnIsStoredOnce) {
    const std::string text(std::size_t(10) << 20, 'x');
    const auto run = End(Start(Node("start", "async-api"),
                               Node("out", "workflow-output", {{"workflow_output", "{{start.output.0}}"}}), text));
    ASSERT_TRUE(run);
    EXPECT_EQ(run->status, runs::Status::Done) << run->error;
    // A comparison inside EXPECT_TRUE, as EXPECT_EQ would print both texts when they differ.
    EXPECT_TRUE(*run->Instances().back().output == json::Value(text));
    EXPECT_TRUE(run->Instances().back().parameters->at("workflow_output") == json::Value(text));
}

TEST_F(Storing, ALargeAnswerInJsonIsStoredOnce) {
    json::Array rows;
    for (int row = 0; row < 100; ++row) rows.push_back(json::Object{{"text", std::string(100'000, 'x')}});
    const json::Value answer(std::move(rows));
    const std::string compact = json::Text(answer);
    // The same JSON value with one more space. Writing the output anew gives `compact`, so the
    // parameter can't be had back from the output alone.
    const std::string spaced = "[ " + compact.substr(1);
    for (const std::string& text : {compact, spaced}) {
        // What the caller sent is stored elsewhere, and this doesn't stand there as a whole.
        const json::Object halves{{"a", text.substr(0, 5'000'000)}, {"b", text.substr(5'000'000)}};
        const auto run =
            End(Start(Node("start", "async-api"),
                      Node("out", "workflow-output", {{"workflow_output", "{{start.output.0.a}}{{start.output.0.b}}"}}),
                      json::Text(halves)));
        ASSERT_TRUE(run);
        EXPECT_EQ(run->status, runs::Status::Done) << run->error.substr(0, 200);
        // The joined text is JSON, so the output is the parsed array, while the parameter stays
        // the text to the last character.
        EXPECT_TRUE(*run->Instances().back().output == answer);
        EXPECT_TRUE(run->Instances().back().parameters->at("workflow_output") == json::Value(text));
    }
}

// A cluster is upgraded process by process, and a process of an older version may go on with the run.
TEST_F(Storing, TheRowsOfAnOpenRunHoldWholeTexts) {
    const json::Value answer(json::Array{std::string(100'000, 'x')});
    const std::string compact = json::Text(answer);
    for (const std::string& text : {compact, " " + compact}) {
        auto start = Node("start", "async-api");
        auto out = Node("out", "workflow-output", {{"workflow_output", "{{start.output.0.a}}{{start.output.0.b}}"}});
        start.connections = {"out"};
        // The callback isn't answered, so the run is still open when its row is read.
        out.connections = {"wait"};
        // `compact` has 100,004 characters, brackets and quotes included, so `a` gets 50,000 and
        // `b` 50,004.
        const json::Object halves{{"a", text.substr(0, 50'000)}, {"b", text.substr(50'000)}};
        const std::string uid = services_->runs.CreateExecution(StartOf(
            {.name = "storing", .apps = {start, out, Node("wait", "callback")}}, runs::kStandard, json::Text(halves)));
        std::optional<runs::AppInst> row;
        for (int tries = 0; tries < 1000 && !row; ++tries) {
            std::this_thread::sleep_for(5ms);
            // Reads the table itself and not through Reader, so that nothing can complete the
            // texts on the way.
            row = services_->assembly.databases->Main().Read([&](storage::Connection& connection) {
                return connection.Find<runs::AppInst>("where execution_uid=? and node_id='out' and status='done'", uid);
            });
        }
        ASSERT_TRUE(row);
        auto stored = json::To<workflows::AppRuntimeData>(json::Parse(row->apps).at("runtime"));
        EXPECT_TRUE(stored.output == json::Array{answer});
        EXPECT_TRUE(stored.parameters["workflow_output"] == json::Value(text));
    }
}

// The caller's data and the output of `a` are two values of 14 MiB. Together they are over the
// limit, but each one fits.
TEST_F(Storing, OnlyWhatIsTooLargeByItselfIsRefused) {
    const auto run = End(Start(Node("a", "async-api"), Node("b", "do-nothing"), std::string(14 << 20, 'x')));
    ASSERT_TRUE(run);
    EXPECT_EQ(run->status, runs::Status::Done) << run->error;
}

TEST_F(Storing, ACallThatBringsTooMuchIsAnswered) {
    for (const std::string_view engine : {runs::kStandard, runs::kFast}) {
        std::promise<void> answered;
        const std::string uid = services_->runs.Call(
            Wanted(Node("a", "async-api"), Node("b", "do-nothing"), std::string(20'000'000, 'x'), engine),
            [&](const runs::Result&) { answered.set_value(); });
        // Waits with a limit, so a missing answer fails the test and doesn't hang it.
        EXPECT_EQ(answered.get_future().wait_for(20s), std::future_status::ready) << engine;
        const auto run = End(uid);
        ASSERT_TRUE(run) << engine;
        EXPECT_TRUE(run->error.starts_with(kCantBeStored)) << run->error;
        if (engine == runs::kFast) continue;  // it has no rows
        // The data came in at `a`, so it is that node which has failed.
        const runs::Instance& start = run->Instances().front();
        EXPECT_EQ(start.status, runs::Status::Error) << "its output is gone";
        ASSERT_TRUE(start.reason);
        EXPECT_EQ(start.reason->code, "too_large_to_store");
    }
}

TEST_F(Storing, ANodeWithoutAPossibleRowFailsItsRun) {
    const std::string uid = Start(Node("start", "start-trigger"), Node(std::string(200, 'x'), "do-nothing"));
    // Whoever asks meanwhile hears nothing else than what is stored in the end.
    runs::Status told = runs::Status::Todo;
    // Asks without a pause, to catch a status that is told for a short time only. The loop ends at
    // the first final one, so a Done before the Error would fail the check.
    while (!runs::IsFinal(told))
        told = runs::ToStatus(services_->runs.Reader().GetExecutionById("p", uid)->execution.status);
    EXPECT_EQ(told, runs::Status::Error);
    const auto run = End(uid);
    ASSERT_TRUE(run);
    EXPECT_EQ(run->status, runs::Status::Error);
    EXPECT_TRUE(run->error.starts_with(kCantBeStored)) << run->error;
}

TEST_F(Storing, NamesMayBeLong) {
    auto node = Node("b", "do-nothing");
    // Far longer than the id of 200 characters that is refused above, yet a name or a description
    // doesn't fail the run.
    node.name = node.desc = std::string(1000, 'x');
    const auto run = End(Start(Node("a", "start-trigger"), node));
    ASSERT_TRUE(run);
    EXPECT_EQ(run->status, runs::Status::Done) << run->error;
}

TEST_F(Storing, AnswersMayBeAnyBytes) {
    const std::string uid = Start(Node("a", "start-trigger"), Node("b", "callback"));
    auto answered = runs::Runs::Answered::NotExist;
    // Until `b` waits there is no token that Answer knows, so NotExist means to try again.
    for (int tries = 0; tries < 1000 && answered == runs::Runs::Answered::NotExist; ++tries) {
        std::this_thread::sleep_for(5ms);
        std::string token;
        {
            const auto run = services_->runs.Owned().Find(uid);
            // The token is copied under the lock, which is let go before Answer is called.
            const std::lock_guard lock(run->mutex);
            token = run->Instances().back().triggerToken;
        }
        // These two bytes can't occur in UTF-8.
        answered = services_->runs.Answer(token, "\xff\xfe").answered;
    }
    EXPECT_EQ(answered, runs::Runs::Answered::Yes);
    const auto run = End(uid);
    ASSERT_TRUE(run);
    EXPECT_EQ(run->status, runs::Status::Done) << run->error;
}

}  // namespace
}  // namespace server
