/*
 * Runs Migrate against a real MySQL server, with SQL files that each test writes into the folder
 * of a temporary database. The tests look at the recorded versions and at the rows of the table
 * `note` to see which files ran, in what order and how often.
 */
#include "storage/mysql/migration.h"

#include <gtest/gtest.h>

#include <fstream>
#include <thread>

#include "storage/test_database.h"

namespace storage {
namespace {

using Texts = std::vector<std::string>;

class Migration : public testing::Test {
protected:
    void SetUp() override {
        // Skipping leaves home_ empty, and the test body then doesn't run.
        if (!TestDatabase::HasMysql()) GTEST_SKIP() << TestDatabase::kHowTo;
        home_.emplace(TestDatabase::Kind::Mysql);
    }

    void Put(const std::string& file, const std::string& sql) {
        std::filesystem::create_directory(home_->Folder() / "sql");
        // Opening the stream truncates the file, so a second Put replaces the text.
        std::ofstream(home_->Folder() / "sql" / file) << sql;
    }
    void Apply() { Migrate(TestDatabase::Address(), "default", home_->Folder() / "sql"); }
    Texts List(const std::string& sql) {
        return home_->Open()->Read([&](Connection& connection) { return connection.List<std::string>(sql); });
    }
    Texts Versions() { return List("select version from schema_version order by id"); }
    Texts Notes() { return List("select word from note order by id"); }

    const std::string create_ = "create table note (id int auto_increment primary key, word text);\n";
    std::optional<TestDatabase> home_;
};

TEST_F(Migration, AppliesOnlyNewerFilesInTextOrder) {
    // The folder "sql" doesn't exist yet: the version table is made all the same.
    Apply();
    EXPECT_EQ(Versions(), Texts());

    // The double quotes and the backslash work only in the server's default mode, not in that of
    // our sessions. The leading select has a result that must be read before the inserts can
    // follow.
    Put("v2.sql", R"(select 1; insert into note (word) values ("it\'s;"); insert into note (word) values ('b');)"
                  "\n");
    // Creates the table that v2.sql fills, so it has to run first.
    Put("v10.sql", create_);
    // A blank file is recorded without being run.
    Put("v21.sql", "\n");
    Put("readme.md", "no SQL");
    Apply();
    EXPECT_EQ(Versions(), (Texts{"v10.sql", "v2.sql", "v21.sql"}));

    // Sorts before the recorded v21.sql. It is no valid SQL, so running it would make Apply throw.
    Put("v11.sql", "too late to be read");
    Put("vnotes.txt", "insert into note (word) values ('c')");
    Apply();
    EXPECT_EQ(Versions(), (Texts{"v10.sql", "v2.sql", "v21.sql", "vnotes.txt"}));
    EXPECT_EQ(Notes(), (Texts{"it's;", "b", "c"}));
}

TEST_F(Migration, AFailingFileIsUndoneStopsTheRestAndRunsAgain) {
    Put("v1.sql", create_);
    // The first insert succeeds and must vanish with the failure of the second.
    Put("v2.sql", "insert into note (word) values ('a'); insert into missing values (1)");
    Put("v3.sql", "insert into note (word) values ('b')");
    try {
        Apply();
        ADD_FAILURE();
    } catch (const base::Error& error) {
        EXPECT_TRUE(std::string(error.what()).starts_with("[Migrate] default db =>exec v2.sql, err:mysql 1146"))
            << error.what();
    }
    // v1.sql was committed on its own and stays.
    EXPECT_EQ(Versions(), Texts{"v1.sql"});
    EXPECT_EQ(Notes(), Texts());

    Put("v2.sql", "insert into note (word) values ('a')");
    Apply();
    EXPECT_EQ(Notes(), (Texts{"a", "b"}));
}

TEST_F(Migration, ProcessesThatStartTogetherApplyAFileOnce) {
    // The sleep keeps the first process busy long enough for the others to arrive. Applying the
    // file a second time would fail, since the table exists.
    Put("v1.sql", "do sleep(0.2);" + create_ + "insert into note (word) values ('a')");
    {
        // The threads are joined at the end of this block, before the rows are read.
        std::vector<std::jthread> processes;
        for (int count = 0; count < 3; ++count) processes.emplace_back([this] { EXPECT_NO_THROW(Apply()); });
    }
    EXPECT_EQ(Notes(), Texts{"a"});
}

}  // namespace
}  // namespace storage
