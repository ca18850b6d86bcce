/*
 * Runs Uploads against a real database and real files, once for each kind of database that the
 * suite is given. The tests add files through Uploads, sometimes change the folder or the tables
 * behind its back, and then read the content back through the rows. They check above all that an
 * id leads to its own content and no other, and that files stay as long as something names them.
 */
#include "workspace/files/uploads.h"

#include <gtest/gtest.h>

#include <thread>

#include "accounts/projects/env_var.h"
#include "accounts/test_accounts.h"
#include "base/crypto/crypto.h"
#include "runs/records/execution.h"
#include "runs/schema.h"
#include "workflows/custom_apps/custom_app.h"
#include "workflows/schema.h"
#include "workflows/workflow.h"
#include "workspace/schema.h"
#include "workspace/snippet.h"

namespace workspace {
namespace {

// The members are destroyed in reverse order, so uploads_ goes before the databases and files that
// it refers to, and home_ goes last. Keep that order when adding one.
class UploadsTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    void SetUp() override {
        // A skip in SetUp also skips the body of the test, so the pointers below may stay null.
        if (GetParam() == storage::TestDatabase::Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_ = std::make_unique<storage::TestDatabase>(GetParam());
        databases_ = std::make_unique<storage::Databases>(home_->Open());
        // IsNamed also searches tables of accounts, workflows and runs, so these must exist even
        // where a test uses none of them.
        for (const auto& tables : {Tables(), accounts::Tables(), workflows::Tables(), runs::Tables()})
            databases_->Main().Prepare(tables);
        files_ = std::make_unique<ProjectFiles>(home_->Folder(), *locks_);
        uploads_ = std::make_unique<Uploads>(*databases_, *files_);
    }

    std::string Read(const UploadFile& upload) {
        const auto found = uploads_->Open(upload);
        return found.file.ReadAt(0, found.size).value();
    }

    std::unique_ptr<storage::TestDatabase> home_;
    std::unique_ptr<storage::Databases> databases_;
    std::unique_ptr<state::Locks> locks_ = state::MemoryLocks();
    std::unique_ptr<ProjectFiles> files_;
    std::unique_ptr<Uploads> uploads_;
};

TEST_P(UploadsTest, AreFoundWhateverTheirNames) {
    // 264 bytes, more than the 200 that Keep accepts for a file's name.
    const std::string long_name = std::string(260, 'x') + ".txt";
    // Two contents for each name: the second has to find a place of its own although the name is
    // the same.
    for (const std::string& name : {std::string("a.txt"), std::string("a..b"), long_name, std::string("größe\x01")})
        for (const std::string& content : {name + "1", name + "2"}) {
            const std::string id = uploads_->Add("p", "ann", name, content);
            const auto found = uploads_->GetUploadFiles(id, "p");
            ASSERT_EQ(found.size(), 1u) << name;
            EXPECT_EQ(Read(found[0]), content) << name;
        }
}

TEST_P(UploadsTest, NeverAnswerWithOtherContent) {
    const auto add = [&](const std::string& name, const std::string& content) {
        return uploads_->GetUploadFiles(uploads_->Add("p", "ann", name, content), "p").front();
    };
    // The name begins with the id that "second" will get. It is turned away and the file lies
    // under the id of "other". Had it kept its name, adding "second" below would overwrite it, as
    // "a.txt" is in use and the id is the way out.
    const UploadFile like_an_id = add(base::MD5("second") + ".txt", "other");
    add("a.txt", "first");
    EXPECT_EQ(Read(add("a.txt", "second")), "second");
    EXPECT_EQ(Read(like_an_id), "other");

    // The row of the deleted file still points to "knowledge/b.txt". The new content must not go
    // there, or the old id would open it.
    const UploadFile deleted = add("b.txt", "first b");
    files_->DeleteFile("p", {"knowledge/b.txt"});
    EXPECT_EQ(Read(add("b.txt", "second b")), "second b");
    EXPECT_THROW(uploads_->Open(deleted), base::Error);
}

TEST_P(UploadsTest, LeaveNothingOnceRemoved) {
    // The upload has the same content as this file but may not share it, or Remove would delete
    // what somebody made.
    files_->CreateFile("p", "knowledge/own.txt", "own");
    uploads_->Remove("p", uploads_->Add("p", "ann", "own.txt", "own"));
    EXPECT_EQ(files_->GetFileList("p", "knowledge").total, 1u) << "somebody's own file is gone";
    // Cleared away so that the folder can be checked for being empty at the end.
    files_->DeleteFile("p", {"knowledge/own.txt"});

    uploads_->Add("p", "ann", "a.txt", "first");
    // "a.txt" is in use by "first", so this one lies under its id.
    const std::string id = uploads_->Add("p", "ann", "a.txt", "second");
    uploads_->Remove("p", base::MD5("first"));
    uploads_->Add("q", "ann", "a.txt", "second");
    // It stays under its id all the same, because Keep finds the known file before it tries the
    // name.
    EXPECT_EQ(uploads_->Add("p", "ann", "a.txt", "second"), id);  // its name is free by now
    uploads_->Remove("p", id);
    EXPECT_TRUE(files_->GetFileList("p", "knowledge").first.empty());
    EXPECT_EQ(uploads_->GetUploadFiles(id, "p").size(), 1u) << "another project has it, too";
}

TEST_P(UploadsTest, StayWhileAWorkflowOrAnOpenRunNamesThem) {
    const std::string in_workflow = uploads_->Add("p", "ann", "logo.png", "logo");
    const std::string in_run = uploads_->Add("p", "ann", "offer.pdf", "offer");
    const std::string in_old_run = uploads_->Add("p", "ann", "old.pdf", "old");
    databases_->Main().Write([&](storage::Connection& connection) {
        workflows::Workflow workflow{.project = "p", .apps = R"([{"picture": ")" + in_workflow + R"("}])"};
        connection.Insert(workflow);
        // "doing" is an open status and "done" is not, so just the first of the two runs holds its
        // file.
        for (const auto& [file, status] : {std::pair(in_run, "doing"), std::pair(in_old_run, "done")}) {
            runs::Execution run{.uid = file, .project = "p", .status = status, .triggerData = "/download/" + file};
            connection.Insert(run);
        }
    });
    // Remove reports nothing when it leaves a file, so the checks below look at the rows.
    for (const std::string& id : {in_workflow, in_run, in_old_run}) uploads_->Remove("p", id);
    EXPECT_EQ(Read(uploads_->GetUploadFiles(in_workflow, "p").at(0)), "logo");
    EXPECT_EQ(Read(uploads_->GetUploadFiles(in_run, "p").at(0)), "offer");
    EXPECT_TRUE(uploads_->GetUploadFiles(in_old_run, "p").empty());
}

// A workflow, a snippet, a custom node and whoever asks for a variable read four files by their paths.
TEST_P(UploadsTest, KeepThePathsByWhichTheyAreRead) {
    // These texts contain paths and not ids. Replace may therefore put new content at the path,
    // while Remove has to leave the file there.
    databases_->Main().Write([&](storage::Connection& connection) {
        workflows::Workflow workflow{.project = "p", .apps = "[{\"code\": \"open('knowledge/prices.txt')\"}]"};
        connection.Insert(workflow);
        CodeSnippet snippet{.project = "p", .code = "open('knowledge/terms.txt')"};
        connection.Insert(snippet);
        workflows::CustomApp node{.uid = "u", .project = "p", .code = "open('knowledge/taxes.txt')"};
        connection.Insert(node);
        accounts::EnvVariable variable{.project = "p", .key = "FEES", .type = "string", .value = "knowledge/fees.txt"};
        connection.Insert(variable);
    });
    const auto read = [&](const char* path) {
        const auto found = files_->Open("p", path);
        return found.file.ReadAt(0, found.size).value();
    };
    for (const auto& [name, path] :
         {std::pair("prices.txt", "knowledge/prices.txt"), std::pair("terms.txt", "knowledge/terms.txt"),
          std::pair("taxes.txt", "knowledge/taxes.txt"), std::pair("fees.txt", "knowledge/fees.txt"),
          std::pair("other.txt", "knowledge/other.txt")}) {
        // The first content takes the path itself. Those that follow find it in use, lie under
        // their ids at first, and are moved to the path by Replace.
        std::string id = uploads_->Add("p", "ann", name, std::string("0") + name);
        for (const char* number : {"1", "2"}) {
            const std::string next = uploads_->Add("p", "ann", name, std::string(number) + name);
            uploads_->Replace("p", id, next);
            EXPECT_EQ(read(path), std::string(number) + name);
            EXPECT_EQ(Read(uploads_->GetUploadFiles(next, "p").at(0)), std::string(number) + name);
            id = next;
        }
        // A .pdf can't take the place of a .txt, so Replace falls back to Remove. That leaves the
        // four files that are named and deletes "other.txt", for which the next line then finds
        // nothing to do.
        uploads_->Replace("p", id, uploads_->Add("p", "ann", "a.pdf", "another kind"));
        uploads_->Remove("p", id);
    }
    EXPECT_EQ(read("knowledge/prices.txt"), "2prices.txt");
    EXPECT_EQ(read("knowledge/terms.txt"), "2terms.txt");
    EXPECT_EQ(read("knowledge/taxes.txt"), "2taxes.txt");
    EXPECT_EQ(read("knowledge/fees.txt"), "2fees.txt");
    // The four named files and "a.pdf", which is stored once because its content is the same in
    // each round.
    EXPECT_EQ(files_->GetFileList("p", "knowledge").total, 5u);
}

// Two people have sent different files of one name.
TEST_P(UploadsTest, LeaveNamesWithAFileIdToItsContent) {
    uploads_->Add("p", "ann", "a.txt", "first");
    const std::string second = uploads_->Add("p", "ann", "a.txt", "second");
    const std::string third = uploads_->Add("p", "ann", "a.txt", "third");
    // The file of "second" lies under its own id, so "third" isn't moved there. Otherwise the next
    // Add of "second" would write over it.
    uploads_->Replace("p", second, third);
    uploads_->Add("p", "ann", "a.txt", "second");
    EXPECT_EQ(Read(uploads_->GetUploadFiles(third, "p").at(0)), "third");
}

TEST_P(UploadsTest, KeepOneRowForEachProjectAlsoAtOnce) {
    std::vector<std::jthread> people;
    // Four people for each project send the same file, so their updates and inserts can meet
    // between one statement and the next.
    for (int person = 0; person < 8; ++person)
        people.emplace_back([&, person] { uploads_->Add(person % 2 ? "p" : "q", "ann", "a.txt", "same"); });
    // Destroying a jthread joins it, so everybody has finished before the rows are read.
    people.clear();
    const std::string id = base::MD5("same");
    for (const char* project : {"p", "q"}) {
        const auto found = uploads_->GetUploadFiles(id, project);
        // One row for "p" and one for "q", with that of the project asked for in front.
        ASSERT_EQ(found.size(), 2u);
        EXPECT_EQ(found[0].project, project);
        EXPECT_EQ(Read(found[0]), "same");
    }
}

// Tests written with TEST_P run only once their suite is instantiated with parameters.
ON_EACH_DATABASE(UploadsTest);

}  // namespace
}  // namespace workspace
