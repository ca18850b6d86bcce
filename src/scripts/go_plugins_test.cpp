/*
 * Compiles and runs real Go programs through GoPlugins, with a runner on a temporary SQLite
 * database and locks in memory. The tests cover what a call returns and logs, how failures of the
 * compiler and of the running program are told apart, and when a program is reused. They need the
 * go tool and are skipped without it.
 */
#include "scripts/go_plugins.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "accounts/test_accounts.h"
#include "scripts/runner.h"
#include "scripts/schema.h"
#include "state/locks.h"

namespace scripts {
namespace {

namespace fs = std::filesystem;
using namespace std::chrono_literals;
using accounts::FailureOf;

class GoPluginsTest : public testing::Test {
protected:
    void SetUp() override {
        if (!runner_.IsInstalled(Language::Go)) GTEST_SKIP() << "the go tool isn't installed";
        databases_.Main().Prepare(Tables());
    }

    // The body of Run.
    GoPluginResult Call(const std::string& body, const std::vector<std::string>& params = {}) {
        return plugins_.Run("p", "package main\n\nfunc Run(params []string) (string, error) {\n" + body + "\n}\n",
                            params, 2s, {});
    }

    // The order matters: each member is built from those above it and is destroyed before them.
    config::CmdFlag flag_;
    storage::TestDatabase home_{storage::TestDatabase::Kind::Sqlite};
    storage::Databases databases_{home_.Open()};
    Runner runner_{databases_, flag_, home_.Folder()};
    const std::unique_ptr<state::Locks> locks_ = state::MemoryLocks();
    GoPlugins plugins_{runner_, *locks_};
};

TEST_F(GoPluginsTest, GivesWhatRunReturns) {
    // Prints while its variables are initialized, before any init function, to show that even this
    // goes to the log. Its main would panic if it ran.
    const std::string code = R"(package main

import (
	"errors"
	"fmt"
	"strings"
)

var _, _ = fmt.Println("early")

func main() { panic("nobody calls it") }

func Run(params []string) (string, error) {
	fmt.Print("called")
	if len(params) == 0 {
		return "partly", errors.New("no parameters")
	}
	return strings.Join(params, "|"), nil
})";
    EXPECT_FALSE(plugins_.GoPluginEnv());
    // An error returned by Run is a result, not an exception, and the output beside it is kept.
    const GoPluginResult failed = plugins_.Run("p", code, {}, 2s, {});
    EXPECT_EQ(failed.output, "partly");
    EXPECT_EQ(failed.error, "no parameters");
    EXPECT_FALSE(plugins_.GoPluginEnv());

    // Longer than a variable of the environment may be.
    const std::string big(1'000'000, 'x');
    const GoPluginResult good = plugins_.Run("p", code, {"-h", "ä\n\"", big}, 2s, {});
    EXPECT_EQ(good.output, "-h|ä\n\"|" + big);
    EXPECT_EQ(good.error, "");
    EXPECT_EQ(good.log, "early\ncalled");
    EXPECT_TRUE(plugins_.GoPluginEnv());
}

TEST_F(GoPluginsTest, SaysWhyACallFails) {
    // The last body closes Run early and leaves its final function open for the brace that Call
    // adds. Its function named syscall would also clash with a plain import of that package in the
    // generated files.
    const std::pair<std::string, const char*> cases[] = {
        {"return missing, nil", "script.go:4: undefined: missing"},
        {"var list []string\nreturn list[3], nil", "panic: runtime error: index out of range"},
        {"for {\n}", "execute command timeout"},
        {"return \"\", nil }\nfunc init() { syscall() }\nfunc syscall() { select {}", "all goroutines are asleep"},
    };
    for (const auto& [body, reason] : cases) {
        const std::string failure = FailureOf([&] { Call(body); });
        EXPECT_NE(failure.find(reason), std::string::npos) << failure;
    }
    // One lacks Run, the other has it with the wrong type. Both fail at the same generated line
    // and get the same message.
    for (const char* code : {"package main", "package main\nfunc Run() {}"}) {
        const std::string failure = FailureOf([&] { plugins_.Run("p", code, {}, 2s, {}); });
        EXPECT_NE(failure.find("symbol Run not found"), std::string::npos) << failure;
    }
    EXPECT_EQ(FailureOf([&] { plugins_.Run("p", "// Tools.\npackage tools\nfunc Run() {}", {}, 2s, {}); }),
              "internalError: the code belongs to the package tools: it must begin with \"package main\"");
    const std::string ended = FailureOf([&] {
        plugins_.Run("p",
                     "package main\nimport \"os\"\nfunc Run([]string) (string, error) { os.Exit(0); return \"\", nil }",
                     {}, 2s, {});
    });
    EXPECT_NE(ended.find("before Run returned"), std::string::npos) << ended;
}

TEST_F(GoPluginsTest, CompilesCodeOnce) {
    // Collects inode numbers, not names: a program built again would keep its name but be a new
    // file. Everything except Go's cache counts, so a forgotten scratch file would show as well.
    const auto programs = [&] {
        std::set<ino_t> found;
        for (const auto& entry : fs::directory_iterator(home_.Folder() / "scratch/p")) {
            struct stat status {};
            if (entry.path().filename() != "go-cache" && ::stat(entry.path().c_str(), &status) == 0)
                found.insert(status.st_ino);
        }
        return found;
    };
    EXPECT_EQ(Call("return \"a\", nil").output, "a");
    const std::set<ino_t> first = programs();
    EXPECT_EQ(first.size(), 1U);
    EXPECT_EQ(Call("return \"a\", nil").output, "a");
    EXPECT_EQ(programs(), first);
    EXPECT_EQ(Call("return \"b\", nil").output, "b");
    EXPECT_EQ(programs().size(), 2U);
}

}  // namespace
}  // namespace scripts
