// How long it takes to look through the traces of many runs of agents, and what tracing costs a run.
//     build/bench_traces [traces, 100,000 unless told otherwise]
// On SQLite, or through scripts/with-mariadb on MySQL.
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <thread>

#include "agents/hosts/host_services.h"
#include "agents/sessions/agent_sessions.h"
#include "agents/traces/agent_traces.h"
#include "agents/traces/trace_figures.h"
#include "agents/tracing/trace_hook.h"
#include "base/log/log.h"
#include "server/tests/test_services.h"

namespace {

using Clock = std::chrono::steady_clock;

// Fill writes this project into each trace and Look filters by it, so the filter on the project
// alone leaves all the filled rows to search.
const std::string kProject = "0b4f9d0c-6c1c-4c43-93cc-3cbd3b6ff2b1";
// Of five traces in a row the first belongs to a workflow and has no session, so a full session
// has four: traces 6 to 9 make up session 1.
constexpr int kTracesOfSession = 5;
// Both the length of the run in Work and the divisor that turns its time into a time for one turn.
constexpr int kTurns = 300;
const std::vector<std::string> kTools = {"read", "write", "edit", "bash", "web_search", "create_workflow"};

// The steady clock never goes back, so a change of the system time can't bend a measurement.
double Milliseconds(const std::function<void()>& work) {
    const auto start = Clock::now();
    work();
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

// Runs the work ten times. The first run is shown by itself, since caches may still be cold; of
// the other nine the median is shown, times[4] after sorting, so that one slow round doesn't
// count. The printed result is that of the first run.
void Show(std::string_view name, const std::function<std::string()>& work) {
    std::string result;
    const double first = Milliseconds([&] { result = work(); });
    std::vector<double> times;
    for (int round = 0; round < 9; ++round) times.push_back(Milliseconds(work));
    std::ranges::sort(times);
    fmt::print("{:32} {:8.1f} ms, at first {:8.1f} ms   {}\n", name, times[times.size() / 2], first, result);
}

// Spread over the last 30 days. One in five belongs to a run of a workflow, one in twenty has failed.
void Fill(storage::Database& database, int count) {
    // One call of Write takes up to 2,000 traces with their spans, so 100,000 traces need 50
    // calls. The std::min below cuts the last batch short, and a count of 0 writes nothing.
    constexpr int kAtOnce = 2000;
    // Taken once for all batches, so that the time spent on writing doesn't shift the later
    // traces.
    const base::Time now = base::Now();
    for (int from = 0; from < count; from += kAtOnce)
        database.Write([&](storage::Connection& connection) {
            for (int at = from; at < std::min(from + kAtOnce, count); ++at) {
                const bool is_workflow = at % 5 == 0;
                // A multiple of 20 is also one of 5, so all the failed traces are those of
                // workflows.
                const bool has_failed = at % 20 == 0;
                const std::string session = is_workflow ? "" : std::to_string(at / kTracesOfSession);
                // The first chat trace of a session writes the row of the session too, just before
                // itself: trace 6 inserts session 1, and 7 to 9 only refer to it.
                if (at % kTracesOfSession == 1) {
                    agents::AgentSession row{.uid = session, .user = "u", .project = kProject, .title = "Letters"};
                    connection.Insert(row);
                }
                // Padded with zeros to 18 digits, so that the uids sort as text in the order of
                // their numbers.
                agents::AgentTrace trace{.uid = fmt::format("{:018}", at), .sessionId = session};
                trace.source = is_workflow ? "workflow" : "chat";
                trace.agentName = "Clerk";
                trace.prompt = fmt::format("Please sort the letters of customer {} and tell me what is urgent", at);
                if (is_workflow) trace.executionUid = std::to_string(300'000'000'000'000'000 + at);
                trace.user = "u";
                trace.project = kProject;
                trace.model = "a-large-model";
                trace.status = has_failed ? "error" : "done";
                trace.stopReason = has_failed ? "max_turns" : "completion";
                trace.turns = trace.llmCalls = at % 12;
                trace.toolCalls = at % 10;
                trace.promptTokens = 20'000 + at;
                // 30 days are 43,200 minutes. Multiplying before dividing keeps the steps even,
                // and 43,200 times 100,000 needs the 64 bits. Trace 0 starts 30 days ago; the last
                // of 100,000 starts now, as 43,200 / 100,000 is 0.
                trace.startedAt = now - std::chrono::minutes(std::int64_t{30} * 24 * 60 * (count - at) / count);
                trace.durationMs = at * 7919 % 100'000;
                trace.finishedAt = trace.startedAt + std::chrono::milliseconds(trace.durationMs);
                // None to three neighbours from kTools, wrapping at its end, so no name comes
                // twice. Trace 7 gets "write", "edit" and "bash", each with [1, 1].
                json::Object tools;
                for (int tool = 0; tool < at % 4; ++tool)
                    tools.emplace(kTools[(at + tool) % kTools.size()], json::Array{at % 7 + 1, at % 3});
                // A trace without tools has an empty text here, not "{}".
                trace.tools = tools.empty() ? "" : json::Text(tools);
                connection.Insert(trace);
                // Spans 1, 3 and 5 are calls of the model, 2 and 4 those of tools. 100,000 traces
                // thus bring 500,000 spans, each with a result of 300 bytes.
                for (int seq = 1; seq <= 5; ++seq) {
                    agents::AgentTraceSpan span{.uid = fmt::format("{}-{}", at, seq), .traceUid = trace.uid};
                    span.seq = seq;
                    span.type = seq % 2 == 0 ? "tool" : "llm";
                    span.toolKey = span.name = kTools[at % kTools.size()];
                    span.result = std::string(300, 'x');
                    connection.Insert(span);
                }
            }
        });
}

// Every query here is limited to kProject and goes through Show, which prints how many rows came
// back and the total beside the times. A change in those numbers means that the times are no
// longer for the same work.
void Look(agents::AgentTraces& traces) {
    const auto list = [&](std::string_view name, agents::AgentTraceFilter filter) {
        filter.project = kProject;
        Show(name, [&, filter] {
            const auto page = traces.ListAgentTraces(filter);
            return fmt::format("{} of {}", page.list.size(), page.total);
        });
    };
    list("list", {});
    // The number of rows in front of "of" tells whether a page this far down still has any; with a
    // small count of traces it may be 0.
    list("list, page 4,000", {.page = 4000});
    list("list, failed", {.status = "error"});
    list("list, since yesterday", {.startFrom = base::Now() - std::chrono::hours(24)});
    // The phrase stands in the prompts of trace 4711 and of 47110 to 47119, so in 11 of 100,000.
    list("list, a word", {.keyword = "customer 4711"});
    list("list, with a tool", {.toolKey = "bash"});
    Show("conversations", [&] {
        const auto page = traces.ListAgentTraceSessions({.project = kProject});
        return fmt::format("{} of {}", page.list.size(), page.total);
    });
    Show("figures", [&] { return fmt::format("{} traces", traces.CountTraces({.project = kProject}).stats.total); });
    Show("figures, failed", [&] {
        return fmt::format("{} traces", traces.CountTraces({.project = kProject, .status = "error"}).stats.total);
    });
}

// The loop alone, with a model and a tool that answer at once and 2 KB in each turn. Returns milliseconds for each
// turn.
double Work(agents::TraceRecorder* recorder) {
    agents::Tools tools;
    tools.Register({.name = "look", .display = "", .description = "", .params = {}, .run = [](auto&, const auto&) {
                        return agents::ToolResult{.observation = std::string(2000, 'x')};
                    }});
    agents::Profile profile;
    profile.tools = {"look"};
    // The model calls the tool 299 times and answers the 300th time with text. The limit is one
    // above that, so it is the answer that ends the run and not the limit.
    profile.maxTurns = kTurns + 1;
    profile.textEndsTurn = true;
    // Counts the answers and also gives each tool call an id of its own, "1" to "299".
    int turn = 0;
    const auto answer = [&] {
        if (++turn == kTurns) return ai::Completion{.text = "done", .toolCalls = {}, .stopReason = "stop"};
        return ai::Completion{
            .text = "", .toolCalls = {{std::to_string(turn), "look", {}}}, .stopReason = "tool_calls"};
    };
    // Stays empty without a recorder. The model refers to it and the agent's list of hooks points
    // into it, so it must live until the run is over.
    std::optional<agents::TraceHook> hook;
    if (recorder) hook.emplace(*recorder);
    const agents::LLMCaller model = [&](const agents::Messages& asked, const std::vector<ai::ToolSchema>& offered,
                                        const std::stop_token&) {
        // Without a hook the answer is returned directly, and with one the same answer passes
        // through Record. The difference between the two figures is therefore what tracing costs.
        if (!hook) return answer();
        return hook->Record("", "m", asked, offered, [&](base::Time&, std::string&) { return answer(); });
    };
    agents::ToolContext context;
    const agents::Agent agent{.profile = profile,
                              .tools = tools,
                              .context = context,
                              .model = model,
                              .summaries = model,
                              .hooks = hook ? std::vector<agents::Hook*>{&*hook} : std::vector<agents::Hook*>{}};
    // Only the run and its end are timed, not the setup above. End and Finish belong to the traced
    // figure, spread over the turns.
    return Milliseconds([&] {
               const agents::RunResult result = agent.Run({{"system", "s"}, {"user", "u"}}, {});
               if (hook) hook->End(result);
               if (recorder) recorder->Finish(result);
           }) /
           kTurns;
}

}  // namespace

int main(int count, char** arguments) {
    // Text that isn't a number gives 0, and then Fill writes nothing.
    const int wanted = count > 1 ? std::atoi(arguments[1]) : 100'000;
    base::log::Open({.file = "/dev/null"});
    // Declared before the services that use it, so it is destroyed after them.
    const storage::TestDatabase home(storage::TestDatabase::HasMysql() ? storage::TestDatabase::Kind::Mysql
                                                                       : storage::TestDatabase::Kind::Sqlite);
    server::TestServices services(home);
    const double filling = Milliseconds([&] { Fill(services.assembly.databases->Main(), wanted); });
    fmt::print("{} traces written in {:.0f} s\n", wanted, filling / 1000);
    agents::AgentTraces& traces = services.assembly.agents.traces;
    Look(traces);

    const agents::TraceRecorder::Services& recording = services.assembly.agents.hostServices.traces;
    // Outlives the recorders, which go at the end of their rounds. After the loop it holds the uid
    // of the last trace, the one that is awaited and deleted below.
    std::string uid;
    for (int round = 0; round < 3; ++round) {
        const double plain = Work(nullptr);
        std::optional<agents::TraceRecorder> recorder;
        agents::AgentTrace trace;
        trace.project = kProject;
        // Constructing the recorder is what is timed, hence the emplace inside the lambda.
        const double beginning = Milliseconds([&] { recorder.emplace(recording, trace); });
        uid = recorder->Uid();
        const double traced = Work(&*recorder);
        fmt::print("a turn of {}: {:.3f} ms, traced {:.3f} ms; the trace begins in {:.2f} ms\n", kTurns, plain, traced,
                   beginning);
    }
    // A trace that can't be found counts as still running.
    const auto has_ended = [&] {
        const auto trace = traces.GetAgentTraceByUid(uid, "");
        return trace && trace->status != agents::AgentTrace::kRunning;
    };
    // Starts after the last round and looks every 10 ms, so the figure is no finer than that.
    const double writing = Milliseconds([&] {
        while (!has_ended()) std::this_thread::sleep_for(std::chrono::milliseconds(10));
    });
    // Counted in a statement of its own: the arguments of one call have no fixed order of
    // evaluation, so inside the print the deletion could come first.
    const std::size_t calls = traces.ListAgentTraceLLMSpanUids(uid).size();
    fmt::print("written {:.0f} ms after the end, with {} calls; deleted in {:.0f} ms\n", writing, calls,
               Milliseconds([&] { traces.DeleteAgentTraceCascade(uid); }));
}
