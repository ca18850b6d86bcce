// What it costs to run a script of three lines, beside the bare start of its interpreter with the same lines.
//     build/bench_scripts
// Both take turns, since other work on the machine slows them alike; the quickest tenth tells most.
#include <fcntl.h>
#include <fmt/format.h>
#include <spawn.h>
#include <sys/wait.h>

#include <algorithm>
#include <chrono>
#include <functional>
#include <vector>

#include "base/files/files.h"
#include "scripts/interpreters/interpreter.h"
#include "scripts/runner.h"
#include "scripts/schema.h"
#include "storage/test_database.h"

namespace {

using Clock = std::chrono::steady_clock;

// Collects durations in the order they are taken and sorts them only for the text.
class Times {
public:
    void Take(const std::function<void()>& work) {
        const auto start = Clock::now();
        work();
        all_.push_back(std::chrono::duration<double, std::milli>(Clock::now() - start).count());
    }
    std::string Text() {
        std::ranges::sort(all_);
        // Of 100 times these are the ones at index 10 and 50, of 1000 those at 100 and 500. At
        // least one must have been taken.
        return fmt::format("{:8.2f} ms, median {:8.2f} ms", all_[all_.size() / 10], all_[all_.size() / 2]);
    }

private:
    std::vector<double> all_;
};

// Takes its texts by value because the argument list wants pointers to characters that may be
// changed, and these stay valid until the child has been waited for.
void StartBare(std::string program, std::string file) {
    char* const arguments[] = {program.data(), file.data(), nullptr};
    // Sends the child's output to /dev/null, so that it doesn't mix with the printed figures.
    posix_spawn_file_actions_t quiet;
    ::posix_spawn_file_actions_init(&quiet);
    ::posix_spawn_file_actions_addopen(&quiet, STDOUT_FILENO, "/dev/null", O_WRONLY, 0);
    pid_t child = 0;
    // Looks for the program in PATH and returns 0 once it has started. Waiting for its end puts
    // the child's whole life into the measured time and leaves no zombie behind; if the start
    // fails, there is no child to wait for.
    if (::posix_spawnp(&child, arguments[0], &quiet, nullptr, arguments, environ) == 0) ::waitpid(child, nullptr, 0);
    ::posix_spawn_file_actions_destroy(&quiet);
}

}  // namespace

int main(int count, char** arguments) {
    // Gets the arguments without the program's own name, before any database is made. A usual call
    // comes back from here and goes on to measure.
    scripts::ServeAsInterpreter(std::span<const char* const>(arguments, static_cast<std::size_t>(count)).subspan(1));
    const storage::TestDatabase home;
    storage::Databases databases(home.Open());
    // The runner gets these databases, so the tables for scripts are created before it is.
    databases.Main().Prepare(scripts::Tables());
    const config::CmdFlag flag;
    scripts::Runner runner(databases, flag, home.Folder());

    const struct {
        const char* name;
        scripts::Language language;
        const char* code;
    } programs[] = {
        {"sh", scripts::Language::Shell, "a=1\nb=2\necho $((a + b))"},
        {"python3", scripts::Language::Python, "a = 1\nb = 2\nprint(a + b)"},
        {"php", scripts::Language::Php, "<?php $a = 1;\n$b = 2;\necho $a + $b;"},
        {"node", scripts::Language::JavaScript, "const a = 1;\nconst b = 2;\nconsole.log(a + b);"},
    };
    for (const auto& program : programs) {
        // Each language overwrites the same file. It holds the very code the runner gets, so the
        // two figures differ only by what the runner adds or saves.
        const std::string file = home.Folder() / "bare";
        base::WriteFileSafely(file, program.code, 0600);
        Times ours;
        Times bare;
        // A slow spell of the machine falls on neighbouring rounds of both and so hardly shifts
        // the comparison.
        for (int round = 0; round < 100; ++round) {
            ours.Take([&] { runner.Run({.language = program.language, .code = program.code}, {}); });
            bare.Take([&] { StartBare(program.name, file); });
        }
        fmt::print("{:14} {}   bare {}\n", program.name, ours.Text(), bare.Text());
    }

    // The parameter "1" reaches these scripts as argv0. The second Lua script differs by its use
    // of io, which shows what a script that needs this library costs.
    const struct {
        const char* name;
        scripts::Language language;
        const char* code;
    } embedded[] = {
        {"javascript_vm", scripts::Language::JavaScriptVm,
         "function main_handler({ argv0 }) {\n  return argv0 + 1;\n}"},
        {"lua_vm", scripts::Language::Lua, "function main_handler(p)\n  return p.argv0 + os.time()\nend"},
        {"lua_vm with io", scripts::Language::Lua, "function main_handler(p)\n  return io.type(p.argv0)\nend"},
    };
    const auto measure = [](const char* name, const std::function<void()>& work) {
        Times times;
        // Ten times as many rounds as above, with nothing to take turns with.
        for (int round = 0; round < 1000; ++round) times.Take(work);
        fmt::print("{:14} {}\n", name, times.Text());
    };
    for (const auto& one : embedded)
        measure(one.name, [&] { runner.Run({.language = one.language, .code = one.code, .params = {"1"}}, {}); });
    // A bare condition without parameters, measured the same way as the scripts.
    measure("condition", [&] { runner.Holds("1 + 1 == 2", {}); });
}
