/*
 * Turns a user's Go code into a program and calls it. Build looks for the program by its digest,
 * and Compile makes it when it is missing, from the code between two generated files. The program
 * reads its parameters from a JSON file, calls Run in an init function and writes a JSON result to
 * the standard output. Run then joins that result with what the error stream has caught. Threads
 * that want the same program wait for one another at a lock named after its path.
 */
#include "scripts/go_plugins.h"

#include <fcntl.h>
#include <fmt/format.h>
#include <re2/re2.h>
#include <sys/stat.h>
#include <unistd.h>

#include <boost/algorithm/string/replace.hpp>

#include "base/crypto/crypto.h"
#include "base/error.h"
#include "base/json/json.h"
#include "base/log/log.h"
#include "base/reason.h"
#include "scripts/runner.h"
#include "scripts/scratch.h"
#include "state/locks.h"

namespace scripts {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using Clock = std::chrono::steady_clock;

// Both attempts to compile share it.
constexpr auto kBuildLimit = 2min;
// Counted from the last use, because Touch renews the time of a program whenever Build finds it.
constexpr auto kKeptUnused = std::chrono::weeks(4);
// RemoveUnused deletes nothing without this prefix, so whatever else lies in the folder stays.
constexpr std::string_view kPrefix = "go-plugin-";

// The program consists of these files around the code. Their names are long because they share its package, and the
// lines beginning with "//line" name the file in messages.

// Comes first: what the code prints becomes the log, and only its result goes to the standard output.
constexpr std::string_view kBegin = R"(//line /plugin.go:1
package main

import (
	quenriftOs "os"
	quenriftSyscall "syscall"
)

var quenriftRun func(params []string) (string, error) = Run

var quenriftResult = func() *quenriftOs.File {
	result, err := quenriftSyscall.Dup(1)
	if err == nil {
		err = quenriftSyscall.Dup3(2, 1, 0)
	}
	if err != nil {
		panic(err)
	}
	quenriftSyscall.CloseOnExec(result)
	return quenriftOs.NewFile(uintptr(result), "result")
}()
)";

// Comes last, and doesn't use the function main, which the code may have.
constexpr std::string_view kCall = R"(//line /plugin.go:1
package main

import (
	quenriftJson "encoding/json"
	quenriftOs "os"
)

func init() {
	var params []string
	file := quenriftOs.Getenv("QUENRIFT_PARAMS")
	quenriftOs.Unsetenv("QUENRIFT_PARAMS")
	text, err := quenriftOs.ReadFile(file)
	if err == nil {
		err = quenriftJson.Unmarshal(text, &params)
	}
	if err != nil {
		panic(err)
	}
	quenriftOs.Remove(file)
	result := map[string]string{}
	result["output"], err = quenriftRun(params)
	if err != nil {
		result["error"] = err.Error()
		if result["error"] == "" {
			result["error"] = "Run has returned an error without a text"
		}
	}
	if err := quenriftJson.NewEncoder(quenriftResult).Encode(result); err != nil {
		panic(err)
	}
	quenriftOs.Exit(0)
}
)";

// A program can't be linked without main. This one never runs, since the init function in kCall
// ends the process first.
constexpr std::string_view kMain = "package main\n\nfunc main() {}\n";

// In a compiler's messages.
constexpr std::string_view kHasMain = "main redeclared in this block";

[[noreturn]] void Fail(std::string text) {
    // With a path, since the compiler would complete a bare name.
    boost::replace_all(text, "/script.go:", "script.go:");
    throw base::Error(base::codes::kInternal, ErrorText(text));
}

// Chooses the clearest account of a failed build. A missing or unfitting Run shows up in the
// generated file, where the user can't look, so it gets a message of its own.
[[noreturn]] void FailToBuild(std::string messages) {
    static const RE2 heading(R"((?m)^# command-line-arguments\n)");
    static const RE2 in_code(R"((?m)^\S*script\.go:\d)");
    // Go may name the two packages in either order, so there is a group for each.
    static const RE2 other_package(R"(found packages (?:main \(.*?\) and (\w+)|(\w+) \(.*?\) and main) \()");
    static const RE2 lacks_run(R"((?m)^\S*plugin\.go:\d+.*\bRun\b)");
    RE2::Replace(&messages, heading, "");
    // An error in the user's own lines comes first, as it may be the reason why Run is missing.
    if (!RE2::PartialMatch(messages, in_code) && RE2::PartialMatch(messages, lacks_run))
        base::ThrowInternal("plugin: symbol Run not found in plugin: " + messages, base::Because("no_run"));
    std::string first;
    std::string second;
    // Only one group takes part in a match and the other stays empty, so printing both gives one
    // name: "found packages main (x.go) and tools (y.go)" leaves "tools" and "".
    if (RE2::PartialMatch(messages, other_package, &first, &second))
        messages =
            fmt::format("the code belongs to the package {}{}: it must begin with \"package main\"", first, second);
    Fail(messages);
}

// Otherwise a crash of the machine could leave an empty program under the final name.
bool Flush(const fs::path& path) {
    const base::File file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NOFOLLOW));
    return file.IsOpen() && ::fsync(file.Number()) == 0;
}

// Errors are passed over: a folder that can't be read ends the loop, and a file that can't be
// deleted stays for the next build.
void RemoveUnused(const fs::path& folder) {
    std::error_code gone;
    for (fs::directory_iterator entry(folder, gone), end; entry != end; entry.increment(gone)) {
        struct stat status {};
        if (entry->path().filename().native().starts_with(kPrefix) && ::lstat(entry->path().c_str(), &status) == 0 &&
            std::chrono::system_clock::from_time_t(status.st_mtime) < std::chrono::system_clock::now() - kKeptUnused)
            ::unlink(entry->path().c_str());
    }
}

// Notes that the program is used. False when there is none.
bool Touch(const fs::path& program) {
    // Without times given, both become the present. One call thus tests for the program and renews
    // it, with no gap in which RemoveUnused could take it for an old one.
    return ::utimensat(AT_FDCWD, program.c_str(), nullptr, AT_SYMLINK_NOFOLLOW) == 0;
}

}  // namespace

void GoPlugins::RegisterOrUpdateGoPlugin(const std::string& project, const std::string& code,
                                         const std::stop_token& stop) {
    Build(project, code, stop);
}

fs::path GoPlugins::Build(const std::string& project, const std::string& code, const std::stop_token& stop) {
    Command command = runner_.CommandFor(project, {"go", "build"});
    const fs::path folder = command.ownFolders.back();
    // The digest covers the generated files too, so a change to them leads to new programs instead
    // of reusing those with the old beginning or end.
    const fs::path program =
        folder / fmt::format("{}{}", kPrefix, base::MD5(fmt::format("{}{}{}", kBegin, kCall, code)));
    if (Touch(program)) return program;
    const state::LockHandle turn = locks_.WaitForLock(program, stop);
    if (!turn) base::ThrowInternal(std::string(kCanceled), {});
    // Another thread may have built it while this one waited for its turn.
    if (Touch(program)) return program;
    RemoveUnused(folder);
    Compile(std::move(command), code, program, stop);
    return program;
}

void GoPlugins::Compile(Command command, const std::string& code, const fs::path& program,
                        const std::stop_token& stop) {
    // Asked only here, so a program that exists already is called without it.
    runner_.Require(Language::Go);
    // Lies in the folder of the finished program, as a rename can't cross file systems.
    Scratch scratch(command.ownFolders.back(), "plugin", command.user);
    Runner::UseGoFolders(command, scratch);
    const std::string built = scratch.AddFile(".out", "");
    // The order counts: Go initializes variables and calls init functions file by file. The first
    // file must redirect the output before the code can print, and the last must call Run after
    // the code's own init functions.
    for (const std::string& argument :
         {std::string("-o"), built, scratch.AddFile(".go", kBegin),
          scratch.AddFile(".go", "//line /script.go:1\n" + code), scratch.AddFile(".go", kCall)})
        command.arguments.push_back(argument);
    Command with_main = command;
    with_main.arguments.push_back(scratch.AddFile(".go", kMain));

    const auto deadline = Clock::now() + kBuildLimit;
    Ended ended = runner_.RunCommand(with_main, deadline, stop);
    // The code has its own main, so the one added here is left out.
    if (ended.errors.find(kHasMain) != std::string::npos) ended = runner_.RunCommand(command, deadline, stop);
    if (!ended.Succeeded()) FailToBuild(ended.errors.empty() ? ended.Failure() : std::move(ended.errors));
    // The rename comes last and in one step, so nobody finds a half-written program under the
    // final name.
    if (!Flush(built) || ::rename(built.c_str(), program.c_str()) != 0)
        base::ThrowInternal("can't keep the plug-in's program", {});
    base::log::Info("built the Go plug-in {}", program.native());
}

GoPluginResult GoPlugins::Run(const std::string& project, const std::string& code,
                              const std::vector<std::string>& params, std::chrono::seconds limit,
                              const std::stop_token& stop) {
    // Build ends before the deadline below is set, which keeps compiling out of the limit.
    Command command = runner_.CommandFor(project, {Build(project, code, stop)});
    Scratch scratch(command.ownFolders.back(), "plugin", command.user);
    // In a file, because Linux bounds the length of a single variable. The program deletes it
    // before it calls Run.
    command.variables["QUENRIFT_PARAMS"] = scratch.AddFile(".json", json::Text(json::ToValue(params)));
    const Ended ended = runner_.RunCommand(command, Clock::now() + limit, stop);
    if (!ended.Succeeded()) Fail(ended.errors.empty() ? ended.Failure() : ended.errors);
    // A call that returns always writes JSON, even for an empty text. Success without output means
    // that the code has left by itself, as with os.Exit(0).
    if (ended.output.empty()) Fail("the code has ended the program before Run returned");
    auto result = json::To<GoPluginResult>(json::Parse(ended.output));
    result.log = ended.errors;
    works_ = works_ || result.error.empty();
    return result;
}

}  // namespace scripts
