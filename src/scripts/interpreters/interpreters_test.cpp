/*
 * Tests the pool with real worker processes, which are copies of this program. A test sends
 * scripts through the fixture and compares the value or the error as text. Every test has a pool
 * of its own, but within a test a worker that is still fit serves the next script too, and the
 * cases about leftovers depend on that. Other tests end workers by time, memory, a stop or a
 * signal, and then check that the pool still answers.
 */
#include "scripts/interpreters/interpreters.h"

#include <gtest/gtest.h>

#include <csignal>
#include <set>
#include <thread>

#include "scripts/interpreters/interpreter.h"
#include "scripts/interpreters/lua.h"
#include "scripts/processes/proc.h"
#include "scripts/processes/program_copy.h"
#include "scripts/test_interpreter.h"

namespace scripts {
namespace {

using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;
using Why = Ended::Why;

// This is 200 MiB, the figure that the message about memory quotes below. `Interpreters::Run`
// gives the script's own limit as half of it, 100 MiB.
constexpr std::int64_t kMemory = std::int64_t(200) << 20;

class InterpretersTest : public testing::Test {
protected:
    // The quote and the newline in `argv1` show that parameters survive the way through JSON. The
    // limit is generous by default, so only tests about time pass a short one.
    Evaluated Run(Role language, std::string code, std::chrono::milliseconds limit = 20s) {
        return interpreters_.Run({CopyOfProgram(language)},
                                 {.code = std::move(code), .parameters = {{"argv0", "x"}, {"argv1", "y\"\n"}}},
                                 Clock::now() + limit, {});
    }
    // Puts a value and an error into one string, so that a table of cases needs one expectation.
    // The value is JSON text: the number 5 reads 5, but the string n5 keeps its quotes.
    std::string Text(Role language, std::string code) {
        const Returned returned = Run(language, std::move(code)).returned;
        return returned.error.empty() ? json::Text(returned.value) : "error: " + returned.error;
    }

    // Must be declared before `interpreters_`, which refers to it and so has to be destroyed
    // first.
    Processes processes_{kMemory};
    Interpreters interpreters_{processes_, kMemory};
};

// The order of the cases matters: one sets the locale and the next expects "C" again, and one sets
// `leak`, which a later one expects to be nil. Booleans, nil and tables come back as strings,
// while 10/2 is the number 5.
TEST_F(InterpretersTest, RunLua) {
    struct {
        const char* code;
        const char* expected;
    } const cases[] = {
        {"function main_handler(a) return a.argv0 .. a.argv1 end", R"("xy\"\n")"},
        {"function main_handler() return 10/2 end", "5"},
        {"function main_handler() return 'n' .. 10/2 end", R"("n5")"},
        {"function main_handler() return true end", R"("true")"},
        {"function main_handler() end", R"("nil")"},
        {"function main_handler() return {b={1,2,{}}, a='x'} end", R"("{\"a\":\"x\",\"b\":[1,2,{}]}")"},
        {"function main_handler() local t = {}; t.t = t; return t end",
         "error: main_handler returned a table that is nested too deeply, or holds itself"},
        {"function main_handler() return os.setlocale('C.UTF-8', 'numeric') end", R"("C.UTF-8")"},
        {"function main_handler() return os.setlocale() end", R"("C")"},
        {"x = 1", "error: the code has no function main_handler"},
        {"function main_handler() os.exit(0) end",
         "error: script:1: os.exit can't be used here: return from main_handler"},
        {"function main_handler() error('told') end", "error: script:1: told"},
        {"function main_handler() local f = io.popen('kill -9 $PPID'); f:read('*a'); return 1 end",
         "error: the script has ended its interpreter"},
        {"function main_handler(a) return type(io.open('/etc/passwd')) .. tostring(leak) end", R"("userdatanil")"},
        {"leak = 1; function main_handler() return os.time() > 0 end", R"("true")"},
        {"function main_handler() return type(os.time) .. type(os.getenv) .. type(debug.sethook) end",
         R"("functionfunctionnil")"},
        // Only its three standard files, and the folder that ls reads: not the socket on which other scripts arrive.
        {"function main_handler() return io.popen('ls /proc/self/fd | wc -w'):read('*n') end", "4"},
        {"function main_handler() return type(string.rep) .. type(leak) end", R"("functionnil")"},
    };
    for (const auto& [code, expected] : cases) EXPECT_EQ(Text(Role::Lua, code), expected) << code;
}

// Runs in the test's own process, without a pool. The script asks for 1e9 bytes with a limit of 1
// MiB, so the text has to come from Lua itself.
TEST_F(InterpretersTest, TellLuaThatThereIsNoMemoryLeft) {
    EXPECT_EQ(RunLua({.code = "function main_handler() return ('x'):rep(1e9) end", .memory = 1 << 20}).error,
              "not enough memory");
}

// Each script draws first and then seeds with 1. If that seed reached the next script, or if all
// began with the same one, fewer than three different numbers would come out.
TEST_F(InterpretersTest, GiveEachLuaScriptItsOwnRandomNumbers) {
    std::set<std::string> drawn;
    for (int round = 0; round < 3; ++round)
        drawn.insert(Text(Role::Lua, "n = math.random() math.randomseed(1) function main_handler() return n end"));
    EXPECT_EQ(drawn.size(), 3U);
}

// The sleeper has a new session and an empty environment, so neither of them leads back to the
// script. `exec` keeps the process number that the shell has printed, and a process that has ended
// has no resident memory. The worker finds the child that is left and calls itself spent, so it
// isn't given back.
TEST_F(InterpretersTest, EndWhatLuaLeavesBehind) {
    const std::string left = Text(Role::Lua, R"(function main_handler()
        return io.popen("setsid env -i sh -c 'echo $$; exec sleep 1000' &"):read('*n') end)");
    EXPECT_EQ(ResidentMemory(std::stoi(left)), 0);
}

TEST_F(InterpretersTest, ReplaceOneThatWasChangedOrKilled) {
    const auto process_after = [&](const std::string& code) {
        return std::stoi(
            Text(Role::Lua, code + " function main_handler() return io.open('/proc/self/stat'):read('*n') end"));
    };
    // A command that has ended leaves the worker fit, so the next script meets the same process.
    // The first number in /proc/self/stat is the process number.
    const pid_t first = process_after("os.execute('true')");
    // Loading a library is noticed only after the script has run. The answer therefore still comes
    // from the first process, and the script after it gets another.
    EXPECT_EQ(process_after("package.loadlib('libanl.so.1', 'none')"), first);
    const pid_t waiting = process_after("");
    EXPECT_NE(waiting, first);

    // As a child of this process, the killed worker stays listed until somebody waits for it, so
    // the loop below can see that it has ended.
    ASSERT_EQ(InfoOf(waiting).value().parent, ::getpid());
    ::kill(waiting, SIGKILL);
    while (!InfoOf(waiting).value().hasEnded) std::this_thread::sleep_for(1ms);
    // `Take` has to find the dead worker in the list, drop it and start another.
    EXPECT_EQ(Text(Role::Lua, "function main_handler() return 1 end"), "1");
}

// The handler's second argument is null, hence `b`. The string "[1]" stays a string. Half of a
// surrogate pair has no UTF-8 form and arrives as the replacement character, while a backslash
// followed by "ud" in the text is left alone. The two cases with `left` follow each other to show
// that globals don't outlive their script.
TEST_F(InterpretersTest, RunJavaScript) {
    struct {
        const char* code;
        const char* expected;
    } const cases[] = {
        {"const main_handler = (a, b) => ({...a, b})", R"({"argv0":"x","argv1":"y\"\n","b":null})"},
        {"function main_handler() { return 3 }", "3"},
        {"function main_handler() { return '[1]' }", R"("[1]")"},
        {"function main_handler() { return undefined }", "null"},
        {"async function main_handler(a) { await null; return `${a.argv0}!` }", R"("x!")"},
        {"function main_handler() { return new Promise(() => {}) }",
         "error: main_handler returned a promise that nothing settles"},
        {"function main_handler() { throw new TypeError('told') }", "error: TypeError: told (line 1)"},
        {"let x = 1", "error: ReferenceError: Can't find variable: main_handler"},
        {"\nasync function main_handler() {\n  null.x }",
         "error: TypeError: null is not an object (evaluating 'null.x') (line 3)"},
        {"let a;\nlet a;", "error: SyntaxError: Cannot declare a let variable twice: 'a'. (line 2)"},
        {"globalThis.left = 1; function main_handler() { return 1 }", "1"},
        {"function main_handler() { return typeof left }", R"("undefined")"},
        {"function main_handler() { return 'ü€😀' }", R"("ü€😀")"},
        {R"(function main_handler() { return '😀'[0] + 'rest\\ud' })", R"("�rest\\ud")"},
        {"function main_handler() { return { a: '😀'[1] } }", R"({"a":"�"})"},
    };
    for (const auto& [code, expected] : cases) EXPECT_EQ(Text(Role::JavaScript, code), expected) << code;
}

TEST_F(InterpretersTest, EndWhatNeverReturns) {
    // The second one catches whatever error is raised inside its inner loop and goes on, and the
    // third waits for another program, so only ending the worker helps.
    const char* const lua[] = {"while true do end", "while true do pcall(function() while true do end end) end",
                               "os.execute('sleep 1000')"};
    // In the second one `main_handler` itself would return, but the queue of promise work never
    // gets empty.
    const char* const javascript[] = {"for (;;);",
                                      "const f = async () => { for (;;) await null }; f(); function main_handler() {}"};
    for (const char* code : lua) EXPECT_EQ(Run(Role::Lua, code, 200ms).why, Why::TimedOut) << code;
    for (const char* code : javascript) EXPECT_EQ(Run(Role::JavaScript, code, 200ms).why, Why::TimedOut) << code;
    // Filling the arrays makes their memory resident. At 1e6 bytes each, about 210 of them reach
    // the limit, long before the 20 seconds are over.
    EXPECT_EQ(Run(Role::JavaScript, "const a = []; for (;;) a.push(new Uint8Array(1e6).fill(1))").returned.error,
              "the script takes more than 200 MiB of memory");

    std::stop_source source;
    // Stops the run after 100 ms, far from its deadline, so the reason can't be mistaken for a
    // timeout.
    const std::jthread stopper([&] {
        std::this_thread::sleep_for(100ms);
        source.request_stop();
    });
    EXPECT_EQ(
        interpreters_
            .Run({CopyOfProgram(Role::Lua)}, {.code = "while true do end"}, Clock::now() + 20s, source.get_token())
            .why,
        Why::Stopped);
    // The next ones find everything in order.
    EXPECT_EQ(Text(Role::Lua, "function main_handler() return 1 end"), "1");
    EXPECT_EQ(Text(Role::JavaScript, "function main_handler() { return 1 }"), "1");
}

// No two rounds share a number, since `round` stays below 100: caller 3 in round 7 expects 307. An
// answer that reached the wrong caller would show. Rounds 0, 10 and 20 also time out a worker, so
// that workers are replaced while others are in use. The threads are joined when the vector is
// destroyed.
TEST_F(InterpretersTest, ServeManyAtOnce) {
    std::vector<std::jthread> callers;
    for (int caller = 0; caller < 12; ++caller)
        callers.emplace_back([this, caller] {
            for (int round = 0; round < 30; ++round) {
                const std::string number = std::to_string(caller * 100 + round);
                EXPECT_EQ(Text(Role::Lua, "function main_handler() return " + number + " end"), number);
                EXPECT_EQ(Text(Role::JavaScript, "const main_handler = () => " + number), number);
                if (round % 10 != 0) continue;
                EXPECT_EQ(Run(Role::Lua, "while true do end", 60ms).why, Why::TimedOut);
            }
        });
}

// A condition is a bare expression, not a function, and its result is a real boolean, without the
// quotes that `main_handler` returning true gets.
TEST_F(InterpretersTest, KeepConditionsInside) {
    const auto holds = [&](std::string code) {
        const Returned returned =
            interpreters_
                .Run({CopyOfProgram(Role::Lua)}, {.code = std::move(code), .isCondition = true}, Clock::now() + 20s, {})
                .returned;
        return returned.error.empty() ? json::Text(returned.value) : "error: " + returned.error;
    };
    // Only nil and false are false in Lua.
    EXPECT_EQ(holds("0"), "true");
    EXPECT_EQ(holds("nil"), "false");
    EXPECT_EQ(holds("('abc'):find('b') and os.time() > 0 and math.max(1, 2) == 2"), "true");
    // `or` gives the first value that isn't nil or false, so this is false only if every one of
    // these names is missing.
    EXPECT_EQ(holds("io or load or loadstring or dofile or loadfile or require or package or debug or os.execute"),
              "false");
    EXPECT_TRUE(holds("1 +").starts_with("error: condition:"));
}

}  // namespace
}  // namespace scripts
