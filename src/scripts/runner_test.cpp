/*
 * Runs real scripts through a `Runner` and compares what they print, what they may reach and what
 * they leave behind. A new server folder, database and runner are made before each test, which
 * then puts files below space/<project>, flips switches in the shared settings and lets a script
 * try things. Many scripts attempt what must be refused, so the proof lies in what is missing from
 * their output. Tests that depend on system users skip unless they run as root, and those that
 * depend on Landlock skip where the kernel lacks it.
 */
#include "scripts/runner.h"

#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include "accounts/test_accounts.h"
#include "base/files/files.h"
#include "base/files/paths.h"
#include "scripts/schema.h"

namespace scripts {
namespace {

using accounts::FailureOf;

class RunnerTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    void SetUp() override {
        // Skipping in SetUp also keeps the test's body from running, so no test meets the pointers
        // that are still null here.
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_ = std::make_unique<storage::TestDatabase>(GetParam());
        databases_ = std::make_unique<storage::Databases>(home_->Open());
        databases_->Main().Prepare(Tables());
        // The runner keeps a reference to `flag_`. Tests can therefore switch users on and off
        // between two runs without building another runner.
        runner_ = std::make_unique<Runner>(*databases_, flag_, home_->Folder());
    }

    // A failure of the script leaves here as an exception, which is what `FailureOf` catches. The
    // empty stop token never asks for a stop.
    std::string Printed(const Script& script) { return std::string(runner_->Run(script, {}).value.as_string()); }

    // Declared before the runner and so destroyed after it, as are the databases that it uses.
    config::CmdFlag flag_;
    std::unique_ptr<storage::TestDatabase> home_;
    std::unique_ptr<storage::Databases> databases_;
    std::unique_ptr<Runner> runner_;
};
ON_EACH_DATABASE(RunnerTest);

TEST_P(RunnerTest, GivesEachNameItsOwnUser) {
    EXPECT_EQ(GetValidLinuxUid("abc"), 3'017'643U);
    databases_->Main().Write([](storage::Connection& connection) {
        // The same number as above, as text. It makes the first choice for "abc" collide, so the
        // next candidate is the number of "abc_1".
        LinuxUserNamespace taken{.user = "other", .uid = "3017643", .seq = "0"};
        connection.Insert(taken);
    });
    EXPECT_EQ(Identities(*databases_).GetLinuxUserId("abc"), GetValidLinuxUid("abc_1"));
    // A new `Identities` has no memory of the previous one, and must still arrive at the same
    // number although the first call has come between.
    EXPECT_EQ(Identities(*databases_).GetLinuxUserId("abc"), GetValidLinuxUid("abc_1"));
}

// Below a folder that nobody but root may enter.
TEST_P(RunnerTest, RunsEachProjectUnderItsOwnUser) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root may switch users";
    ::chmod(home_->Folder().c_str(), 0700);
    const auto space = home_->Folder() / "space";
    // What the server, an earlier version and scripts of that time have made.
    base::Folder(space / "p").Write("shared", "of the server ", 0600);
    const std::uint32_t user = GetValidLinuxUid("p");
    // Earlier folders are named after the number of the system user and lie beside the one that is
    // named after the project.
    const base::Folder earlier(space / std::to_string(user));
    earlier.Make({}, 0700);
    ASSERT_EQ(::chown((space / std::to_string(user)).c_str(), user, user), 0);
    earlier.Write("earlier", "of before ", 0600);
    earlier.Write("go-cache/part", "", 0600);
    // The server's folder has a file of this name, too, so the move meets a clash and may lose
    // neither.
    earlier.Write("shared", "", 0600);
    databases_->Main().Write([&](storage::Connection& connection) {
        // This row ties the number to the project, and so tells whose folder space/<number> is.
        LinuxUserNamespace known{.user = "p", .uid = std::to_string(user), .seq = "0"};
        connection.Insert(known);
    });
    runner_->MoveEarlierFolders();
    flag_.enableScriptUser = true;
    EXPECT_TRUE(runner_->CanSwitchUsers());
    const auto run = [&](const char* project) {
        // `$1` is the path of a file that holds the parameter. Errors of the second `cat` are
        // dropped because "q" has neither `shared` nor `earlier`.
        return Printed({.language = Language::Shell,
                        .code = "id -u; cat $1; echo mine >mine; cat mine shared earlier 2>/dev/null; ls ~",
                        .params = {"text\n"},
                        .paramsAsFiles = true,
                        .project = project});
    };
    // After "mine" come "of the server " and "of before ", which end without a line break, so the
    // first name from `ls`, "earlier", follows on the same line. The server's `shared` has kept
    // its name, the earlier one is now shared.from-scripts1, and go-cache has not come along.
    EXPECT_EQ(run("p"), std::to_string(user) +
                            "\ntext\nmine\nof the server of before earlier\nmine\nshared\nshared.from-scripts1\n");
    EXPECT_EQ(run("q"), std::to_string(GetValidLinuxUid("q")) + "\ntext\nmine\nmine\n");
    // Whatever the server makes there from now on is the scripts', too.
    base::Folder(space / "p").Write("reports/new", "new", 0600);
    // Mode 0600 lets the owner alone read and append, and removing `reports` takes write access to
    // that folder. "new" has no line break, hence "newgone".
    EXPECT_EQ(Printed({.language = Language::Shell,
                       .code = "cat reports/new && echo more >>reports/new && rm -r reports && echo gone",
                       .project = "p"}),
              "newgone\n");

    // Lua is embedded, but what it starts must have the project's user and folder. Coming back to
    // "p" after "q" shows that no run keeps the user of the one before.
    for (const char* project : {"p", "q", "p"})
        EXPECT_EQ(Printed({.language = Language::Lua,
                           .code = "function main_handler() return io.popen('cat mine && id -u'):read('*a') end",
                           .project = project}),
                  "mine\n" + std::to_string(GetValidLinuxUid(project)) + "\n");
}

// Stored workflows name files by the whole paths of earlier folders, and ssh refuses a user without a name.
TEST_P(RunnerTest, KeepsEarlierPathsAndNamesTheUser) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root may switch users";
    flag_.enableScriptUser = true;
    const std::string user = std::to_string(GetValidLinuxUid("p"));
    const auto run = [&](const std::string& code) {
        return Printed({.language = Language::Shell, .code = code, .project = "p"});
    };
    const std::filesystem::path earlier = home_->Folder() / "space" / user;
    base::Folder(earlier).Write("data/old", "old\n", 0644);
    databases_->Main().Write([&](storage::Connection& connection) {
        LinuxUserNamespace known{.user = "p", .uid = user, .seq = "0"};
        connection.Insert(known);
    });
    runner_->MoveEarlierFolders();
    EXPECT_EQ(run("whoami"), "quenrift-" + user + "\n");
    EXPECT_EQ(run("cat " + (earlier / "data/old").string()), "old\n");
    // While scripts ran as root, they and the server have made files of root's.
    flag_.enableScriptUser = false;
    // `twice` is a second hard link to the same file. A handover to the project's user must
    // therefore also cope with files that have more than one name.
    run("echo root >roots && ln roots twice && chmod 600 roots");
    flag_.enableScriptUser = true;
    EXPECT_EQ(run("cat roots twice"), "root\nroot\n");
}

// Only what the project's scripts can read may be sent out of it.
TEST_P(RunnerTest, OpensFilesWithTheRightsOfTheProject) {
    if (::geteuid() != 0) GTEST_SKIP() << "only root may switch users";
    flag_.enableScriptUser = true;
    // Needed just for its folder, which lies apart from the server's.
    const storage::TestDatabase outside(storage::TestDatabase::Kind::Sqlite);
    base::WriteFileSafely(outside.Folder() / "roots", "text", 0600);
    // Opening a pipe to read would normally block until someone writes to it, so `OpenFile` has to
    // refuse it without getting stuck.
    Printed({.language = Language::Shell, .code = "echo text >mine; mkfifo pipe", .project = "p"});
    std::filesystem::create_symlink(outside.Folder() / "roots", home_->Folder() / "space/p/link");
    // What the server has made before the project had any script.
    base::Folder(home_->Folder() / "space/q").Write("chart", "text", 0600);
    EXPECT_TRUE(runner_->OpenFile("q", "chart"));
    EXPECT_TRUE(runner_->OpenFile("p", "mine"));
    // The same file by its path from the server's folder, and next by its whole path.
    EXPECT_TRUE(runner_->OpenFile("p", "space/p/mine"));
    EXPECT_TRUE(runner_->OpenFile("p", home_->Folder() / "space/p/mine"));
    // Outside the server's folder, but readable for everyone: the rights decide, not the place.
    EXPECT_TRUE(runner_->OpenFile("p", "/etc/hostname"));
    // A link to a file of root's with mode 0600, something that is no plain file, a file closed to
    // ordinary users, and a path that climbs from space/p to the server's folder.
    for (const char* closed : {"link", "pipe", "/etc/shadow", "../../conf/app.conf"})
        EXPECT_FALSE(runner_->OpenFile("p", closed)) << closed;
}

TEST_P(RunnerTest, LetsAgentsWorkOnTheProjectAsTheirPeopleMay) {
    if (LandlockVersion() == 0) GTEST_SKIP() << "this kernel has no Landlock";
    using Reach = Member::Reach;
    const std::filesystem::path space = std::filesystem::canonical(home_->Folder()) / "space/p";
    // Without users of their own, programs share the server's user, so file modes alone can't hold
    // them back. The second round needs root.
    for (const bool has_users : {false, true}) {
        if (has_users && ::geteuid() != 0) continue;
        flag_.enableScriptUser = has_users;
        const auto run = [&](Reach reach, const char* code) {
            const Command command =
                runner_->CommandForMember({.project = "p",
                                           .user = "ann",
                                           .folder = reach == Reach::Project ? space : space / "members/ann",
                                           .reach = reach,
                                           .readable = {space / "skills"},
                                           .closedFiles = {space / "mcp.json"}},
                                          {"sh", "-c", code});
            // No deadline. The exit status is ignored, since some of the commands are meant to
            // fail.
            return runner_->Processes().Run(command, std::chrono::steady_clock::time_point::max(), {}).output;
        };
        const base::Folder project(space);
        project.Make("members/ann", 0755);
        project.Write("shared", "shared ", 0644);
        project.Write("skills/one", "skill ", 0644);
        project.Write("mcp.json", "token ", 0600);
        // `closedFiles` names mcp.json alone, yet the content of this neighbour must stay hidden
        // as well.
        project.Write("mcp.json.new", "token ", 0600);
        // From members/ann, ../.. is the project's folder. Semicolons let the script go on after a
        // refusal, while the last chain needs every step to work, including a temporary file.
        constexpr const char* kTries =
            "cat ../../shared ../../skills/one; cat ../../mcp.json*; echo x >../../new; echo x >>../../shared; chmod 0 "
            "../../shared; echo mine >mine && cat mine && mktemp >/dev/null && ls ../..";
        // No "token " appears, though both names are listed, and no file `new` has been made.
        EXPECT_EQ(run(Reach::ReadingProject, kTries),
                  "shared skill mine\nmcp.json\nmcp.json.new\nmembers\nshared\nskills\n");
        // `shared` can't be read and the project's folder can't be listed, but `skills` is in
        // `readable`.
        EXPECT_EQ(run(Reach::Folder, kTries), "skill mine\n");
        // Also shows that the earlier attempts to append to `shared` have failed: it would
        // otherwise print "shared x".
        EXPECT_EQ(run(Reach::Project, "cat shared; echo new >new && cat new"), "shared new\n");
        // A link that leads out of the project.
        std::filesystem::remove_all(space / "members");
        std::filesystem::create_directory_symlink(home_->Folder(), space / "members");
        // The folder exists behind the link, so the refusal is due to where it lies and not to its
        // absence.
        std::filesystem::create_directory(home_->Folder() / "ann");
        EXPECT_NE(FailureOf([&] { run(Reach::ReadingProject, "true"); }).find("no folder of the project"),
                  std::string::npos);
        // Removes the link, not what it points to, and gives the next round a fresh project.
        std::filesystem::remove_all(space);
        std::filesystem::remove_all(home_->Folder() / "ann");
    }
}

// Another process of the same user, and files that only its modes protect.
TEST_P(RunnerTest, KeepsScriptsFromChangingTheServer) {
    if (LandlockVersion() == 0) GTEST_SKIP() << "this kernel has no Landlock";
    const std::string server = std::to_string(::getpid());
    const std::string file = home_->Folder() / "closed.db";
    base::WriteFileSafely(file, "", 0600);
    // Each would be echoed if it succeeded. They are put between single quotes below, so none may
    // contain one.
    const std::string tries[] = {
        "prlimit --pid " + server + " --nofile=20:20",
        "prlimit --locks=1:1 true",  // the mark of the script's own processes
        "renice -n 10 -p " + server,
        "ionice -c 3 -p " + server,
        "taskset -p 1 " + server,
        "chrt -i -p 0 " + server,
        "echo 1000 >/proc/" + server + "/oom_score_adj",
        "chmod 000 " + file,
        "touch -d 2001-01-01 " + file,
        "chmod 000 " + home_->Folder().string(),
    };
    std::string code;
    for (const std::string& line : tries) code += "(" + line + ") >/dev/null 2>&1 && echo '" + line + "'\n";
    // The end shows that a script may still lower its own limits and priority.
    EXPECT_EQ(
        Printed({.language = Language::Shell, .code = code + "ulimit -n 100 && nice -n 5 echo end", .project = "p"}),
        "end\n");
}

TEST_P(RunnerTest, LeavesNoFiles) {
    const Script script{.code = "import sys\nprint(open(sys.argv[1]).read(), sys.argv[0])",
                        .params = {"secret"},
                        .paramsAsFiles = true,
                        .project = "p",
                        .name = "../../run"};
    // The name tries to climb out of the scratch folder. Its six characters "../../" become six
    // underscores, which gives "______run#".
    const std::string printed = Printed(script);
    EXPECT_EQ(printed.find("secret " + (home_->Folder() / "scratch/p/______run#").string()), 0U) << printed;
    // Deeper than there may be open files.
    rlimit usual{};
    ::getrlimit(RLIMIT_NOFILE, &usual);
    // The script below nests 2000 folders, so a removal that held one open file for each level
    // would run out. The hard limit stays, so that the usual one can be restored.
    const rlimit few{1000, usual.rlim_max};
    ::setrlimit(RLIMIT_NOFILE, &few);
    // The script replaces its own file by a folder of the same name, so the cleanup finds a deep
    // tree where it had put a file.
    Printed({.code = R"(
import os, sys
os.remove(sys.argv[0])
for level in range(2000):
    os.mkdir(sys.argv[0] if level == 0 else "deep")
    os.chdir(sys.argv[0] if level == 0 else "deep"))",
             .project = "p",
             .name = "run"});
    ::setrlimit(RLIMIT_NOFILE, &usual);
    for (const auto& left : std::filesystem::recursive_directory_iterator(home_->Folder()))
        EXPECT_EQ(left.path().string().find("run#"), std::string::npos) << left;
}

TEST_P(RunnerTest, NeedsTheContainerEngineWhereScriptsRunInContainers) {
    ::setenv("DOCKER_HOST", "unix:///nowhere", 1);
    flag_.enableDocker = true;
    // A runner of its own, built while both the variable and the flag are set. The variable is
    // gone before the script runs, so the address must have been taken by then.
    Runner runner(*databases_, flag_, home_->Folder());
    ::unsetenv("DOCKER_HOST");
    // This would succeed on this machine, so the failure shows that nothing falls back to running
    // it here.
    const Script script{.language = Language::Shell, .code = "echo ran"};
    EXPECT_NE(FailureOf([&] { runner.Run(script, {}); }).find("engine at unix:///nowhere"), std::string::npos);
}

TEST_P(RunnerTest, HandsOverParametersOutsideTheCommandLine) {
    // Each prints its parameters and then its own command line, joined by "|". Python and
    // JavaScript do so only as the main program; the shell reads /proc/$$ because /proc/self would
    // be that of `cat`.
    const std::pair<Language, const char*> scripts[] = {
        {Language::Python,
         "import sys\nif __name__ == '__main__': print(*sys.argv[1:], open('/proc/self/cmdline').read(), sep='|')"},
        {Language::JavaScript,
         "if (require.main === module) console.log([...process.argv.slice(2), "
         "require('fs').readFileSync('/proc/self/cmdline')].join('|'))"},
        {Language::Php,
         "<?php echo implode('|', array_slice($argv, 1, $argc - 1)), '|', file_get_contents('/proc/self/cmdline');"},
        {Language::Shell, "printf '%s|' \"$@\"; cat /proc/$$/cmdline"},
    };
    for (const auto& [language, code] : scripts) {
        // Something that looks like an option, an empty text, characters that a shell would
        // interpret, and a secret.
        const std::string printed =
            Printed({.language = language, .code = code, .params = {"-h", "", "a  '$b\n", "s3cret"}});
        EXPECT_TRUE(printed.starts_with("-h||a  '$b\n|s3cret|")) << printed;
        // First and last occurrence are the same: the secret is among the parameters but not in
        // the command line that follows them.
        EXPECT_EQ(printed.find("s3cret"), printed.rfind("s3cret")) << printed;
    }
    const std::string failure = FailureOf([&] { Printed({.code = "1 / 0", .params = {"a"}}); });
    EXPECT_NE(failure.find("ZeroDivisionError"), std::string::npos);
    // Python calls code "<string>" when it has no file. People should not see how their code was
    // handed over.
    EXPECT_EQ(failure.find("<string>"), std::string::npos) << failure;
}

TEST_P(RunnerTest, TellsFailuresInFewWords) {
    const auto failure = [&](const char* code, std::string param = {}) {
        return FailureOf([&] { Printed({.language = Language::Shell, .code = code, .params = {param}}); });
    };
    // About 1.3 million bytes of errors must shrink to less than 20,000 while both the first and
    // the last line survive.
    const std::string long_one = failure("(echo first; seq 200000; echo last) >&2; exit 1");
    EXPECT_LT(long_one.size(), 20'000U);
    EXPECT_TRUE(long_one.starts_with("internalError: first\n") && long_one.ends_with("last\n"));
    EXPECT_NE(long_one.find("bytes left out"), std::string::npos);
#ifndef __SANITIZE_THREAD__  // it turns vfork into fork, and then the child can't tell why it didn't start
    // Linux refuses to start a program with a single argument or environment text this long, and
    // the message must tell the way out.
    EXPECT_NE(failure("true", std::string(3'000'000, 'x')).find("hand them over as files"), std::string::npos);
#endif
    // The explicit length keeps the zero byte; without it the text would end at "cut".
    EXPECT_NE(failure("true", std::string("cut\0off", 7)).find("holds a zero byte"), std::string::npos);
}

TEST_P(RunnerTest, NamesThePackageThatIsMissing) {
    // A copy, because setenv may invalidate what getenv points to. The old value must be put back,
    // as the environment belongs to the whole process.
    const std::string path = std::getenv("PATH");
    ::setenv("PATH", "/nowhere", 1);
    EXPECT_EQ(FailureOf([&] { runner_->Run({.language = Language::Php}, {}); }),
              "internalError: php is not installed on the server: install the Debian package php-cli");
    ::setenv("PATH", path.c_str(), 1);
}

}  // namespace
}  // namespace scripts
