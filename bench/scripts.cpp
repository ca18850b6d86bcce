// What it costs to run a script of three lines, beside the bare start of its interpreter by the shell.
//     build/bench_scripts
// Both take turns, since other work on the machine slows them alike; the quickest tenth tells most.
#include <fmt/format.h>

#include <algorithm>
#include <chrono>
#include <cstdio>
#include <functional>
#include <vector>

#include "scripts/interpreter.h"
#include "scripts/runner.h"
#include "scripts/schema.h"
#include "storage/test_database.h"

namespace {

using Clock = std::chrono::steady_clock;

class Times {
public:
    void Take(const std::function<void()>& work) {
        const auto start = Clock::now();
        work();
        all_.push_back(std::chrono::duration<double, std::milli>(Clock::now() - start).count());
    }
    std::string Text() {
        std::ranges::sort(all_);
        return fmt::format("{:8.2f} ms, median {:8.2f} ms", all_[all_.size() / 10], all_[all_.size() / 2]);
    }

private:
    std::vector<double> all_;
};

void Shell(const std::string& command) {
    char line[100];
    FILE* output = ::popen(command.c_str(), "r");
    while (std::fgets(line, sizeof line, output)) {
    }
    ::pclose(output);
}

}  // namespace

int main(int count, char** arguments) {
    scripts::ServeAsInterpreter(std::span<const char* const>(arguments, static_cast<std::size_t>(count)).subspan(1));
    const storage::TestDatabase home;
    storage::Databases databases(home.Open());
    databases.Main().Prepare(scripts::Tables());
    const config::CmdFlag flag;
    scripts::Runner runner(databases, flag, home.Folder());

    const struct {
        const char* name;
        scripts::Language language;
        const char* code;
        const char* bare;
    } programs[] = {
        {"shell", scripts::Language::Shell, "a=1\nb=2\necho $((a + b))", "exec sh -c 'a=1; b=2; echo $((a + b))'"},
        {"python3", scripts::Language::Python, "a = 1\nb = 2\nprint(a + b)", "exec python3 -c 'print(1 + 2)'"},
        {"javascript", scripts::Language::JavaScript, "const a = 1;\nconst b = 2;\nconsole.log(a + b);",
         "exec node -e 'console.log(1 + 2)'"},
    };
    for (const auto& program : programs) {
        Times ours;
        Times bare;
        for (int round = 0; round < 100; ++round) {
            ours.Take([&] { runner.Run({.language = program.language, .code = program.code}, {}); });
            bare.Take([&] { Shell(program.bare); });
        }
        fmt::print("{:14} {}   bare {}\n", program.name, ours.Text(), bare.Text());
    }

    const struct {
        const char* name;
        scripts::Embedded language;
        scripts::Job job;
    } embedded[] = {
        {"javascript_vm",
         scripts::Embedded::JavaScript,
         {.code = "function main_handler({ argv0 }) {\n  return argv0 + 1;\n}", .parameters = {{"argv0", "1"}}}},
        {"lua_vm",
         scripts::Embedded::Lua,
         {.code = "function main_handler(p)\n  return p.argv0 + 1\nend", .parameters = {{"argv0", "1"}}}},
        {"condition", scripts::Embedded::Lua, {.code = "1 + 1 == 2", .isCondition = true}},
    };
    for (const auto& one : embedded) {
        Times times;
        for (int round = 0; round < 1000; ++round)
            times.Take([&] { runner.Evaluate(one.language, one.job, std::chrono::seconds(9), "", {}); });
        fmt::print("{:14} {}\n", one.name, times.Text());
    }
}
