/*
 * Checks that snippets agree between database rows and files, once per kind of database. The tests
 * change rows through Snippets, change files or row times behind its back, and then call
 * SyncCodeSnippet or CodeToRun to see which side wins. Files under "space/<project>/snippet"
 * belong to rows, while files under "snippet/<project>" are dropped in from outside and gain a row
 * with the next sync. SnippetUses, bound to a workflow saver, supplies the uses that forbid
 * deleting or renaming a snippet.
 */
#include "workspace/snippets.h"

#include <gtest/gtest.h>

#include <fstream>
#include <thread>

#include "accounts/test_accounts.h"
#include "base/files/files.h"
#include "workflows/document/test_types.h"
#include "workflows/schema.h"
#include "workflows/workflow_saver.h"
#include "workspace/schema.h"

namespace workspace {
namespace {

namespace fs = std::filesystem;
using accounts::Each;
using accounts::FailureOf;
using namespace std::chrono_literals;

// SetUp builds each member from earlier ones, and the order of declaration makes them go in
// reverse. Tests replace snippets_ to play a restarted server or one with another folder.
class SnippetsTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    void SetUp() override {
        // The skip leaves SetUp at once, so the pointers stay null; googletest then doesn't run
        // the test's body.
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_ = std::make_unique<storage::TestDatabase>(GetParam());
        databases_ = std::make_unique<storage::Databases>(home_->Open());
        // Use() stores workflows, so their tables are needed beside those of the workspace.
        databases_->Main().Prepare(workflows::Tables());
        databases_->Main().Prepare(Tables());
        uses_ = std::make_unique<SnippetUses>(*databases_);
        snippets_ = std::make_unique<Snippets>(*databases_, *state_.locks, *uses_, home_->Folder());
    }

    std::int64_t Add(const std::string& name, const std::string& code = "1") {
        return snippets_->AddSnippet("p", "ann", name, "python3", code);
    }
    // Throws when project "p" has no such snippet, which fails the test.
    std::string FileOf(std::int64_t id) { return snippets_->GetSnippet(id, "p").value().filepath; }
    static std::string Read(const std::string& file) { return base::ReadFile(file).value_or("no file"); }
    // As an editor would save it, so many seconds from now.
    static void Save(const fs::path& file, const std::string& code, std::chrono::seconds later = 0s) {
        fs::create_directories(file.parent_path());
        std::ofstream(file) << code;
        // The unnamed stream above is closed at the end of its statement, so no late write can
        // replace the time set here. A negative number of seconds makes the file older than the
        // rows.
        fs::last_write_time(file, fs::file_time_type::clock::now() + later);
    }
    // A workflow with one node that runs this file as it lies there.
    workflows::Workflow Use(const std::string& file, std::int64_t id = 0) {
        workflows::Workflows stored(*databases_);
        workflows::WorkflowSaver saver(*databases_, state_, stored, workflows::TestTypes());
        // Has to come before the save: through this binding uses_ learns which files the workflow
        // runs.
        saver.Bind(*uses_);
        workflows::WorkflowData document{.workflowId = id, .name = "w"};
        document.apps.push_back(
            {.instId = "an-id-as-long-as-those-that-programs-make", .name = "a", .template_ = "start-trigger"});
        document.apps[0].parameters = {{"snippet", file}, {"snippet_operation", "reference"}};
        // With an id, the new document replaces the workflow's old one, and so the old use of a
        // file ends.
        return id == 0 ? saver.CreateWorkflow("en", "p", "ann", document)
                       : saver.ModifyWorkflow("en", "p", "ann", document);
    }

    std::unique_ptr<storage::TestDatabase> home_;
    std::unique_ptr<storage::Databases> databases_;
    state::Bundle state_;
    std::unique_ptr<SnippetUses> uses_;
    std::unique_ptr<Snippets> snippets_;
};
ON_EACH_DATABASE(SnippetsTest);

TEST_P(SnippetsTest, ACopyOfTheFolderLeavesTheOriginalAlone) {
    const auto id = Add("a.py", "first");
    // This one has no row until the sync below gives it one.
    Save(home_->Folder() / "snippet/p/dropped.py", "dropped");
    snippets_->SyncCodeSnippet();
    const std::string original = FileOf(id);
    const fs::path copy = home_->Folder() / "copy";
    const std::string file = copy / "space/p/snippet/a.py";
    snippets_ = std::make_unique<Snippets>(*databases_, *state_.locks, *uses_, copy);

    // The test has put nothing into the copy so far, so both files must be written from the rows.
    snippets_->SyncCodeSnippet();
    EXPECT_EQ(Read(copy / "snippet/p/dropped.py"), "dropped");
    snippets_->UpdateSnippet(id, "a.py", "python3", "second", "p");
    EXPECT_EQ(Read(file), "second");
    // Five seconds ahead makes the file later than the row that was just updated, and CodeToRun
    // has to notice that without a sync.
    Save(file, "third", 5s);
    EXPECT_EQ(snippets_->CodeToRun("p", original), "third");  // as stored documents name it

    const std::string repeated = "internalError: repeated filename, please use other filename";
    EXPECT_EQ(FailureOf([&] { Add("a.py"); }), repeated);
    // The inner Add succeeds; only the renaming to a name that is taken fails.
    EXPECT_EQ(FailureOf([&] { snippets_->UpdateSnippet(Add("b.py"), "a.py", "python3", "", "p"); }), repeated);
    snippets_->DeleteSnippet("p", {id});
    EXPECT_EQ(Read(file), "no file");
    // Neither the update nor the deletion reached the first folder, although the rows were made
    // there.
    EXPECT_EQ(Read(original), "first");
}

TEST_P(SnippetsTest, LieInRowsAndFiles) {
    const auto id = Add("a.py", "first");
    const std::string old_file = FileOf(id);
    EXPECT_EQ(old_file, home_->Folder() / "space/p/snippet/a.py");
    EXPECT_EQ(Read(old_file), "first");

    snippets_->UpdateSnippet(id, "b.py", "python3", "second", "p");
    EXPECT_FALSE(fs::exists(old_file));
    EXPECT_EQ(Read(FileOf(id)), "second");
    EXPECT_EQ(snippets_->GetSnippet(id, "q"), std::nullopt);
    // The first 21 characters are exactly "requestError.notExist"; what follows them doesn't
    // matter here.
    EXPECT_EQ(FailureOf([&] { snippets_->UpdateSnippet(id, "b.py", "", "", "q"); }).substr(0, 21),
              "requestError.notExist");

    // Deleting from the wrong project is no failure, but it must leave the row alone.
    snippets_->DeleteSnippet("q", {id});
    EXPECT_TRUE(snippets_->GetSnippet(id, "p"));
    const std::string file = FileOf(id);
    // No snippet has the id 99. It must not keep the other one from being deleted.
    snippets_->DeleteSnippet("p", {id, 99});
    EXPECT_FALSE(fs::exists(file));
}

TEST_P(SnippetsTest, RefuseNamesThatAreTakenOrImpossible) {
    Add("a.py", "a");
    const auto other = Add("b.py");
    const std::string repeated = "internalError: repeated filename, please use other filename";
    EXPECT_EQ(FailureOf([&] { Add("a.py"); }), repeated);
    EXPECT_EQ(FailureOf([&] { snippets_->UpdateSnippet(other, "a.py", "", "", "p"); }), repeated);
    EXPECT_EQ(Read(home_->Folder() / "space/p/snippet/a.py"), "a");
    // Names are unique within a project only, so "q" may have its own "a.py".
    EXPECT_GT(snippets_->AddSnippet("q", "ann", "a.py", "", ""), 0);
    // Nothing, the folder itself, its parent, both kinds of separators and a control character:
    // none of them may become part of a path.
    for (const char* name : {"", ".", "..", "../x", "a/b", "a\\b", "a\n"})
        EXPECT_EQ(FailureOf([&] { Add(name); }), "requestError.illegalParams: requestError.illegalParams") << name;
    EXPECT_EQ(FailureOf([&] { Add(std::string(250, 'a')); }), "requestError.invalidParams: the file name is too long");
    // Only "a.py" and "b.py" count: the refused names left no rows, and the one in "q" belongs
    // elsewhere.
    EXPECT_EQ(snippets_->GetCodeSnippets("p", "", "", 0, 0).total, 2);
}

TEST_P(SnippetsTest, StayWhileWorkflowsRunThem) {
    const auto id = Add("a.py");
    const auto other = Add("b.py");
    const auto workflow = Use(FileOf(id));
    const std::string refusal =
        "requestError.invalidParams: workflowIds [" + std::to_string(workflow.id) + "] is using snippet:[1] a.py";
    EXPECT_EQ(FailureOf([&] { snippets_->DeleteSnippet("p", {id}); }), refusal);
    // A new name would move the file away from the path that the workflow's document holds. New
    // code under the same name, as below, is allowed.
    EXPECT_EQ(FailureOf([&] { snippets_->UpdateSnippet(id, "c.py", "", "", "p"); }), refusal);
    snippets_->UpdateSnippet(id, "a.py", "python3", "better", "p");
    EXPECT_EQ(Read(FileOf(id)), "better");

    // The next save uses another one.
    Use(FileOf(other), workflow.id);
    // The workflow has let go of "a.py", so this passes, while "b.py" is now the one that can't be
    // deleted.
    snippets_->DeleteSnippet("p", {id});
    EXPECT_NE(FailureOf([&] { snippets_->DeleteSnippet("p", {other}); }), "");
}

TEST_P(SnippetsTest, FollowWhicheverWasChangedLater) {
    const auto edited = Add("edited.py");
    const auto old = Add("old.py", "row");
    const auto lost = Add("lost.py", "row");
    // The three cases: a file later than its row wins, a file earlier than its row is overwritten,
    // and a missing file is written again.
    Save(FileOf(edited), "by hand", 5s);
    Save(FileOf(old), "by hand", -5s);
    fs::remove_all(FileOf(lost));
    Save(home_->Folder() / "snippet/q/new.js", "dropped");
    snippets_->SyncCodeSnippet();
    // A second run must change nothing, neither take back a result of the first nor add "new.js"
    // twice.
    snippets_->SyncCodeSnippet();
    EXPECT_EQ(snippets_->GetSnippet(edited, "p")->code, "by hand");
    EXPECT_EQ(Read(FileOf(old)), "row");
    EXPECT_EQ(Read(FileOf(lost)), "row");
    // The search ignores case, and the language was derived from the ending ".js".
    const auto page = snippets_->GetCodeSnippets("q", "NEW", "javascript", 0, 0);
    ASSERT_EQ(page.total, 1);
    EXPECT_EQ(page.list[0].code, "dropped");
    // Nobody is known to have added a dropped file, so its row gets a fixed user.
    EXPECT_EQ(page.list[0].user, "quenrift");
}

TEST_P(SnippetsTest, FilesThatAreBehindNeverWinWhateverTheClocksSay) {
    const auto id = Add("a.py", "first");
    const fs::path dropped = home_->Folder() / "snippet/p/dropped.py";
    Save(dropped, "dropped");
    snippets_->SyncCodeSnippet();
    // There is no condition, so this changes the time of every snippet's row.
    const auto set_row_time = [&](base::Time time) {
        databases_->Main().Write(
            [&](storage::Connection& connection) { connection.Execute("update code_snippet set update_at=?", time); });
    };

    // Another process, with a folder of its own and a clock that is behind.
    Snippets other(*databases_, *state_.locks, *uses_, home_->Folder() / "other");
    // Changes the row only; the first folder still holds "first" and the dropped file.
    other.UpdateSnippet(id, "a.py", "python3", "second", "p");
    other.DeleteSnippet("p", {other.GetSnippetByFilepath("p", dropped).value().id});
    // By time alone the stale files would now win: "first" would come back, and so would the
    // deleted snippet.
    set_row_time(base::Now() - 1h);
    // A new object remembers nothing, so what it knows must come from the database and the folder.
    snippets_ = std::make_unique<Snippets>(*databases_, *state_.locks, *uses_, home_->Folder());
    snippets_->SyncCodeSnippet();
    EXPECT_EQ(Read(FileOf(id)), "second");
    EXPECT_EQ(Each(snippets_->GetCodeSnippets("p", "", "", 0, 0).list, &CodeSnippet::code),
              std::vector<std::string>{"second"});

    // A clock that is ahead undoes no edit.
    set_row_time(base::Now() + 1h);
    // The file is 5 seconds ahead and its row an hour, so comparing these two times would lose the
    // edit.
    Save(FileOf(id), "by hand", 5s);
    Save(dropped, "dropped", 5s);
    snippets_->SyncCodeSnippet();
    EXPECT_EQ(other.CodeToRun("p", FileOf(id)), "by hand");
    // Saving a dropped file again counts as a new drop, even with the same content and after its
    // snippet was deleted.
    EXPECT_TRUE(other.GetSnippetByFilepath("p", dropped));
}

TEST_P(SnippetsTest, FollowNoLinksToOtherFiles) {
    const fs::path secret = home_->Folder() / "conf/app.conf";
    // Later than any row here, so the time can't be what keeps its content out.
    Save(secret, "secret", 5s);
    const auto id = Add("a.py", "row");
    fs::remove(FileOf(id));
    fs::create_symlink(secret, FileOf(id));
    fs::create_directories(home_->Folder() / "snippet/p");
    fs::create_symlink(secret, home_->Folder() / "snippet/p/b.py");
    snippets_->SyncCodeSnippet();
    const auto page = snippets_->GetCodeSnippets("p", "", "", 0, 0);
    // The link in the drop folder gave no row, and the one in place of "a.py" didn't change the
    // row's code.
    ASSERT_EQ(page.total, 1);
    EXPECT_EQ(page.list[0].code, "row");

    fs::remove_all(home_->Folder() / "space/p/snippet");
    // Now the whole folder is a link, through which adding "app.conf" would overwrite the target.
    fs::create_symlink(secret.parent_path(), home_->Folder() / "space/p/snippet");
    EXPECT_NE(FailureOf([&] { Add("app.conf"); }), "");
    EXPECT_EQ(Read(secret), "secret");
}

TEST_P(SnippetsTest, KeepChangesThatAreMadeDuringTheSync) {
    {
        // The destructor requests the stop and joins at the end of this block, so the checks below
        // run without a sync beside them.
        const std::jthread sync([&](const std::stop_token& stop) {
            for (; !stop.stop_requested(); std::this_thread::sleep_for(100us)) snippets_->SyncCodeSnippet();
        });
        // Each round adds, renames and, except for round 0, deletes. A sync that acts on what it
        // read earlier could bring back "3.old" or "3.new"; only "0.new" may remain.
        for (int round = 0; round < 12; ++round) {
            const std::string name = std::to_string(round);
            const auto id = Add(name + ".old", "old");
            snippets_->UpdateSnippet(id, name + ".new", "python3", "new", "p");
            if (round > 0) snippets_->DeleteSnippet("p", {id});
        }
    }
    const fs::path folder = home_->Folder() / "space/p/snippet";
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 1);
    EXPECT_EQ(Read(folder / "0.new"), "new");
}

TEST_P(SnippetsTest, RunOnlyTheProjectsOwn) {
    const std::string file = FileOf(Add("a.py", "row"));
    fs::remove(file);
    // With the file gone the row's code is used, and the file is written again for the run.
    EXPECT_EQ(snippets_->CodeToRun("p", file), "row");
    EXPECT_EQ(Read(file), "row");
    const std::string refusal = "requestError.invalidParams: the project has no snippet a.py: choose one of its own";
    // The file exists at that path, but it is a snippet of "p", so "q" may not run it.
    EXPECT_EQ(FailureOf([&] { snippets_->CodeToRun("q", file); }), refusal);
}

}  // namespace
}  // namespace workspace
