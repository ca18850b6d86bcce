/*
 * Tests the traces against each database the fixture is given: what filters select and what
 * figures come of it, how interrupted traces are ended, what maintenance deletes and keeps, how a
 * call too big for the database is stored, and how exports are limited. Most tests plant rows
 * directly, with start times in the past, instead of running agents. They then call the methods of
 * AgentTraces or one step of TraceMaintenance, without its duty, so that nothing depends on
 * waiting.
 */
#include <random>

#include "accounts/test_accounts.h"
#include "agents/schema.h"
#include "agents/sessions/agent_messages.h"
#include "agents/sessions/agent_sessions.h"
#include "agents/traces/agent_traces.h"
#include "agents/traces/trace_export.h"
#include "agents/traces/trace_figures.h"
#include "agents/traces/trace_maintenance.h"
#include "agents/tracing/trace_recorder.h"
#include "base/files/paths.h"
#include "runs/records/execution.h"
#include "runs/schema.h"

namespace agents {
namespace {

using Texts = std::vector<std::string>;
using namespace std::chrono_literals;

// Gives each test the tables of agents and runs, and short ways to plant traces and spans.
class TracesTest : public accounts::AccountsTest {
protected:
    void SetUp() override {
        AccountsTest::SetUp();
        // A skip in the base's SetUp doesn't leave this one, and the tables can't be made then.
        if (IsSkipped()) return;
        databases_->Main().Prepare(Tables());
        databases_->Main().Prepare(runs::Tables());
    }

    template <class Row>
    void Store(Row row) {
        databases_->Main().Write([&](storage::Connection& connection) { connection.Insert(row); });
    }
    // Fills in project "p" and the present time where a test doesn't care.
    void StoreTrace(AgentTrace trace) {
        if (trace.project.empty()) trace.project = "p";
        if (trace.startedAt == base::Time()) trace.startedAt = base::Now();
        Store(trace);
    }
    void StoreSpan(const std::string& trace, const std::string& uid, const std::string& parent, const std::string& type,
                   const std::string& tool = "") {
        AgentTraceSpan span{.uid = uid, .traceUid = trace, .parentUid = parent};
        span.type = type;
        span.toolKey = tool;
        span.startedAt = base::Now();
        // Only model calls carry tokens, so a sum of them also shows how many calls were counted.
        span.tokensIn = type == "llm" ? 10 : 0;
        Store(span);
    }
    AgentTraces Traces() { return AgentTraces(*databases_); }
    Texts Listed(AgentTraceFilter filter = {}) {
        if (filter.project.empty()) filter.project = "p";
        const auto page = Traces().ListAgentTraces(filter);
        // Holds as long as all matches fit on one page, which is 20 unless the filter says
        // otherwise.
        EXPECT_EQ(page.total, std::ssize(page.list));
        return accounts::Each(page.list, &AgentTrace::uid);
    }
    // A trace that isn't found comes back with an empty uid.
    AgentTrace Get(const std::string& uid) { return Traces().GetAgentTraceByUid(uid, "p").value_or(AgentTrace()); }

    base::UidGenerator uids_{1};
    const std::unique_ptr<state::Locks> locks_ = state::MemoryLocks();
    const config::CmdFlag settings_;
};
ON_EACH_DATABASE(TracesTest);

// Traces 1 to 4 are what the project should show. 5 belongs to a deleted conversation and 6 to
// another project, and neither may appear in any result.
TEST_P(TracesTest, FiltersHoldForListsConversationsAndFigures) {
    AgentSessions sessions(*databases_, uids_);
    const std::string letters = sessions.CreateAgentSessionWithSource({.project = "p", .title = "Letters"}).uid;
    const std::string deleted = sessions.CreateAgentSessionWithSource({.project = "p"}).uid;
    const base::Time now = base::Now();
    StoreTrace({.uid = "1",
                .sessionId = letters,
                .agentName = "Clerk",
                .status = "done",
                .promptTokens = 5,
                .startedAt = now - 4h,
                .durationMs = 10,
                .tools = R"({"bash":[3,1],"read":[1,0]})"});
    // The stop reason is a blank, to be reported as "unknown", and the prompt has a "%" of its
    // own.
    StoreTrace({.uid = "2",
                .sessionId = letters,
                .prompt = "Sort 100% of it",
                .status = "error",
                .stopReason = " ",
                .startedAt = now - 3h,
                .durationMs = 20});
    StoreTrace({.uid = "3",
                .source = "workflow",
                .executionUid = "run",
                .status = "done",
                .startedAt = now - 2h,
                .durationMs = 30,
                .tools = R"({"bash":[1,0]})"});
    // Has no status set, so it counts as running, and no text of its tools.
    StoreTrace({.uid = "4",
                .source = "workflow",
                .executionUid = "run",
                .nodeKey = "n",
                .startedAt = now - 1h,
                .durationMs = 40});
    // The only sign of "edit", so finding it shows that the spans of running traces are used.
    StoreSpan("4", "4a", "", "tool", "edit");
    StoreTrace({.uid = "5", .sessionId = deleted});
    StoreTrace({.uid = "6", .project = "other"});
    // Marks the conversation directly, which leaves its trace in the table: it's the condition
    // that has to hide it.
    databases_->Main().Write([&](storage::Connection& connection) {
        connection.Update<AgentSession>("status=? where uid=?", AgentSession::kDeleted, deleted);
    });

    // The newest comes first.
    EXPECT_EQ(Listed(), (Texts{"4", "3", "2", "1"}));
    EXPECT_EQ(Listed({.status = "done"}), (Texts{"3", "1"}));
    EXPECT_EQ(Listed({.keyword = "CLERK"}), Texts{"1"});
    // The "%" stands for any letters, here "100%", and case doesn't matter.
    EXPECT_EQ(Listed({.keyword = "sort % of"}), Texts{"2"});
    EXPECT_EQ(Listed({.toolKey = "bash"}), (Texts{"3", "1"}));
    EXPECT_EQ(Listed({.toolKey = "edit"}), Texts{"4"});
    // Part of a tool's name is not enough.
    EXPECT_EQ(Listed({.toolKey = "bas"}), Texts());
    // Both ends equal the start of a trace, so this shows that they are inclusive.
    EXPECT_EQ(Listed({.startFrom = now - 3h, .startTo = now - 2h}), (Texts{"3", "2"}));
    // Unlike the list, the traces of a run come oldest first.
    EXPECT_EQ(accounts::Each(Traces().ListAgentTracesByExecution("run", "", "p"), &AgentTrace::uid), (Texts{"3", "4"}));
    // A run without traces is left out rather than counted as 0.
    EXPECT_EQ(Traces().CountAgentTracesByExecutions("p", {"run", "none"}),
              (std::map<std::string, std::int64_t>{{"run", 2}}));

    // The two traces of the run make one group and those of the conversation another. The group
    // whose latest trace is newer comes first, here the run's with one from an hour ago.
    const auto groups = Traces().ListAgentTraceSessions({.project = "p"});
    ASSERT_EQ(groups.total, 2);
    EXPECT_EQ(groups.list[0].key, "execution:run");
    EXPECT_EQ(groups.list[0].lastStartedAt, now - 1h);
    EXPECT_EQ(std::tuple(groups.list[1].title, groups.list[1].runs, groups.list[1].errors, groups.list[1].tokens),
              std::tuple("Letters", 2, 1, 5));

    const TraceFigures figures = Traces().CountTraces({.project = "p"});
    const AgentTraceStatsResult& stats = figures.stats;
    // The durations are 10, 20, 30 and 40: their average is 100 / 4 = 25, the median by nearest
    // rank is the second, and the 95th percentile the fourth.
    EXPECT_EQ(std::tuple(stats.total, stats.avgDurationMs, stats.p50DurationMs, stats.p95DurationMs),
              std::tuple(4, 25, 20, 40));
    // "bash" has 3 + 1 calls from two finished traces. "edit" and "read" have one each and stand
    // in the order of their names.
    EXPECT_EQ(json::Text(json::ToValue(figures.topTools)),
              R"([{"toolKey":"bash","name":"bash","calls":4,"fails":1},{"toolKey":"edit","name":"edit","calls":1,)"
              R"("fails":0},{"toolKey":"read","name":"read","calls":1,"fails":0}])");
    EXPECT_EQ(json::Text(json::ToValue(figures.errorReasons)), R"([{"reason":"unknown","count":1}])");
    // Trace 2 is still counted, though the filter asks for others.
    EXPECT_EQ(Traces().CountTraces({.project = "p", .status = "done"}).errorReasons.size(), 1u);
    // The averages are (10 + 20) / 2 and (30 + 40) / 2. The trace that still runs counts towards
    // its source but isn't done.
    EXPECT_EQ(json::Text(json::ToValue(figures.sourceStats)),
              R"([{"source":"chat","count":2,"doneCount":1,"avgDurationMs":15},)"
              R"({"source":"workflow","count":2,"doneCount":1,"avgDurationMs":35}])");
}

// The interrupted trace has a turn with a model call and a tool, and the tool started a subagent
// with a turn and a model call of its own. None of the spans was closed.
TEST_P(TracesTest, AnInterruptedTraceEndsWithWhatItHadDone) {
    StoreTrace({.uid = "cut off", .startedAt = base::Now() - 24h});
    StoreSpan("cut off", "turn", "", "turn");
    StoreSpan("cut off", "llm", "turn", "llm");
    StoreSpan("cut off", "tool", "turn", "tool", "agent_1");
    StoreSpan("cut off", "sub", "tool", "subagent");
    StoreSpan("cut off", "its turn", "sub", "turn");
    StoreSpan("cut off", "its llm", "its turn", "llm");
    StoreTrace({.uid = "alive"});
    // Held to the end of the test, as a living run would. Without it, this trace would be ended
    // like the other.
    const auto held = locks_->TryLock(TraceRecorder::LockOf("alive"));

    AgentTraces traces = Traces();
    TraceMaintenance(settings_, *databases_, *locks_, traces, home_->Folder()).EndInterrupted();
    EXPECT_EQ(Get("alive").status, "running");
    const AgentTrace trace = Get("cut off");
    // Only the outer turn counts as a turn, but the model calls of both levels count, with 2 * 10
    // tokens. The tool that never returned is one call and one fail.
    EXPECT_EQ(std::tuple(trace.status, trace.stopReason, trace.turns, trace.llmCalls, trace.toolCalls,
                         trace.promptTokens, trace.tools),
              std::tuple("error", "interrupted", 1, 2, 1, 20, R"({"agent_1":[1,1]})"));
    // The duration reaches from the start to the moment of ending, 86,400,000 ms, give or take a
    // minute for the test itself.
    EXPECT_NEAR(static_cast<double>(trace.durationMs), 24 * 3600e3, 60e3);
    for (const AgentTraceSpan& span : traces.ListAgentTraceSpans("cut off")) EXPECT_EQ(span.error, "unclosed");
}

// Each trace stands for one reason to go or stay: too old, current, deleted with its conversation,
// or of a conversation that has no row.
TEST_P(TracesTest, OldTracesAndThoseOfDeletedConversationsGo) {
    AgentSessions sessions(*databases_, uids_);
    AgentMessages messages(*databases_, uids_);
    const std::string kept = sessions.CreateAgentSessionWithSource({.project = "p"}).uid;
    const std::string deleted = sessions.CreateAgentSessionWithSource({.project = "p"}).uid;
    // The second message belongs to a conversation that was never stored.
    for (const std::string& session : {kept, std::string("lost")}) messages.Add({.sessionId = session, .role = "user"});
    // One day past the limit of 30.
    StoreTrace({.uid = "old", .sessionId = kept, .startedAt = base::Now() - 31 * 24h});
    StoreTrace({.uid = "new", .sessionId = kept});
    StoreTrace({.uid = "deleted", .sessionId = deleted});
    StoreTrace({.uid = "lost", .sessionId = "lost"});
    // The last uid has a span but no trace, as when a run writes a step after its trace was
    // deleted.
    for (const std::string uid : {"old", "new", "deleted", "never stored"}) StoreSpan(uid, uid, "", "turn");

    sessions.DeleteAgentSession(deleted);
    // Deleting a conversation takes its traces at once, before any maintenance.
    EXPECT_EQ(Get("deleted").uid, "");
    AgentTraces traces = Traces();
    // An empty token never asks to stop, so the whole deletion runs.
    TraceMaintenance(settings_, *databases_, *locks_, traces, home_->Folder()).DeleteOld({});
    EXPECT_EQ(Listed(), Texts{"new"});
    EXPECT_EQ(traces.ListAgentTraceSpans("new").size(), 1u);
    for (const std::string uid : {"old", "deleted", "never stored"})
        EXPECT_TRUE(traces.ListAgentTraceSpans(uid).empty());
    // The conversation keeps its message although one of its traces was too old.
    EXPECT_EQ(messages.GetAllAgentMessages(kept).size(), 1u);
    EXPECT_TRUE(messages.GetAllAgentMessages("lost").empty());
}

// "Fast" runs are those that left no row. Their words have to go after the 7 days of their
// project, while other traces keep theirs.
TEST_P(TracesTest, WordsOfFastRunsGoWhenOthersOfTheirProjectDo) {
    runs::Retention(*databases_).AddOrUpdateLogConfig("p", {.days = "7", .enabled = true});
    // Run "1" is the only one with a row.
    Store(runs::Execution{.uid = "1", .project = "p"});
    // Each trace gets a prompt, a step and an exported file, so that each of the three can be
    // checked.
    const auto add = [&](const std::string& uid, const std::string& run, int days, const std::string& project = "p") {
        StoreTrace({.uid = uid,
                    .prompt = "planted",
                    .executionUid = run,
                    .project = project,
                    .startedAt = base::Now() - days * 24h});
        StoreSpan(uid, uid, "", "turn");
        ExportTraceFile(home_->Folder() / "space" / project, {}, {}, {.uid = uid});
    };
    // In turn: a run that has a row, one without a row past the 7 days, one still within them, a
    // trace without a run, and one in a project for which no days were set.
    add("stored", "1", 8);
    add("fast", "2", 8);
    add("new", "3", 6);
    add("chat", "", 8);
    add("kept", "4", 8, "q");
    const auto export_of = [&](const std::string& uid) {
        return home_->Folder() / "space" / (uid == "kept" ? "q" : "p") / "agent_traces" /
               ("agent-trace-" + uid + ".json");
    };
    // Makes just the file 8 days old. Exports go by the age of the file, so this one goes while
    // the words of its trace stay.
    std::filesystem::last_write_time(export_of("new"), std::filesystem::file_time_type::clock::now() - 8 * 24h);

    AgentTraces traces = Traces();
    TraceMaintenance(settings_, *databases_, *locks_, traces, home_->Folder()).DeleteOld({});
    // Only "fast" loses its words, and its export with them.
    const std::tuple<const char*, bool, bool> left[] = {// the words, the export
                                                        {"stored", true, true},
                                                        {"fast", false, false},
                                                        {"new", true, false},
                                                        {"chat", true, true},
                                                        {"kept", true, true}};
    for (const auto& [uid, words, file] : left) {
        const std::string prompt =
            traces.GetAgentTraceByUid(uid, uid == std::string("kept") ? "q" : "p").value().prompt;
        // Steps and prompt go together, so a trace has either both or neither.
        EXPECT_EQ(std::tuple(prompt == "planted", traces.ListAgentTraceSpans(uid).size(), exists(export_of(uid))),
                  std::tuple(words, words ? 1u : 0u, file))
            << uid;
    }
}

TEST_P(TracesTest, ACallThatIsTooLongForTheDatabaseKeepsItsFigures) {
    if (GetParam() != storage::TestDatabase::Kind::Mysql) GTEST_SKIP() << "SQLite takes it";
    // Just below our own limit. It can't be compressed, and MariaDB takes no statement above 16 MB.
    std::mt19937 random;
    std::string noise(16'600'000, ' ');
    // Draws from the 94 visible ASCII characters and draws again for those that may be escaped in
    // JSON, which would make the text longer. The generator has its default seed, so the noise is
    // the same in each run.
    for (char& letter : noise) do
            letter = static_cast<char>('!' + random() % 94);
        while (std::string_view("<>&\"\\").find(letter) != std::string_view::npos);
    std::string uid;
    {
        // The end of this block destroys the recorder and then the writer, which stores all that
        // is queued. The reads below need that.
        TraceWriter writer(*databases_);
        const TraceRecorder::Services services{*locks_, writer, uids_};
        TraceRecorder recorder(services, {.project = "p"});
        uid = recorder.Uid();
        const auto answer = [](base::Time&, std::string&) { return ai::Completion{.text = "yes", .toolCalls = {}}; };
        TracedRequests requests;
        recorder.Record("", 1, requests.Add("", "m", {{"user", noise}}, {}), answer);
        // A second, short call shows that a refused write doesn't take others with it.
        recorder.Record("", 2, requests.Add("", "m", {{"user", "short"}}, {}), answer);
        recorder.Finish(RunResult{.stopReason = "completion"});
    }
    const auto spans = Traces().ListAgentTraceSpans(uid);
    ASSERT_EQ(spans.size(), 2u);
    const auto call = Traces().GetAgentTraceLLMCallBySpan(spans[0].uid);
    ASSERT_TRUE(call);
    // Counts the whole request, which is more than the noise alone.
    EXPECT_GT(call->requestBytes, std::ssize(noise));
    // The row is there with its figures, but the text itself was given up and marked as truncated.
    EXPECT_TRUE(call->requestJson.empty() && call->truncated);
    EXPECT_TRUE(Traces().GetAgentTraceLLMCallBySpan(spans[1].uid)->requestJson.find("short") != std::string::npos);
    EXPECT_EQ(Get(uid).status, "done");
}

// Checks the form of an exported file, the limit on what its calls may hold, and the number of
// files a folder keeps.
TEST_P(TracesTest, AnExportHasRoomForSoMuch) {
    const std::string space = home_->Folder() / "space";
    // The first 15 hold 600,000 letters together. The next would make it 640,000 and is left out,
    // but the last, with 13,000, still fits: one omission doesn't end the export.
    std::vector<TraceExportPayload> payloads(17);
    for (std::size_t at = 0; at < payloads.size(); ++at) {
        payloads[at].spanUid = std::to_string(at);
        payloads[at].request = std::string(at == 16 ? 13'000 : 40'000, 'x');
    }
    // The slash and the blank can't stay in the file's name and become underscores.
    AgentTrace trace{.uid = "a/b c"};
    AgentTraceSpan span{.uid = "<s>"};
    const TraceExportFile file = ExportTraceFile(space, {span}, payloads, trace);
    EXPECT_EQ(file.relPath, "agent_traces/agent-trace-a_b_c.json");
    const std::string text = base::Folder(space).Read(file.relPath).value().bytes;
    EXPECT_EQ(std::ssize(text), file.size);
    // The text is indented by two spaces a level, for people to read.
    EXPECT_TRUE(text.find("\n  \"trace\": {\n    \"id\": 0,") != std::string::npos) << text.substr(0, 200);
    const json::Value document = json::Parse(text);
    EXPECT_EQ(document.at("spans").at(0).at("uid"), "<s>");
    // A time that was never set is written as null.
    EXPECT_TRUE(document.at("trace").at("finishedAt").is_null());
    EXPECT_FALSE(document.at("trace").as_object().contains("tools"));
    const json::Array& calls = document.at("llmCalls").as_array();
    EXPECT_FALSE(calls[14].as_object().contains("omitted"));
    EXPECT_TRUE(calls[15].as_object().contains("omitted"));
    EXPECT_EQ(calls[16].at("request").as_string().size(), 13'000u);
    // What was left out is named by its span, here "15".
    EXPECT_EQ(json::Text(document.at("notes")), R"(["payload of span 15 omitted: export budget reached"])");

    // The folder keeps the latest ones, and whatever else people put there.
    base::Folder(space).Write("agent_traces/mine.json", "{}", 0644);
    std::int64_t pruned = 0;
    for (int more = 0; more < 25; ++more) {
        trace.uid = std::to_string(more);
        pruned += ExportTraceFile(space, {}, {}, trace).pruned;
    }
    // With the first export there are 26, of which the latest 20 stay.
    EXPECT_EQ(pruned, 6);
    // The 20 exports and mine.json, which is neither counted nor removed.
    EXPECT_EQ(base::Folder(space).List("agent_traces").value().size(), 21u);
}

}  // namespace
}  // namespace agents
