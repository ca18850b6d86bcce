/*
 * Checks that tables follow their descriptions as these change, on SQLite and, where there is one,
 * on MySQL. The main test prepares a database with Before, fills it, prepares it with After, and
 * then looks at the old rows and at which inserts are still refused. Another lets several threads
 * prepare one database together. TableTest needs no database: it checks that unfit descriptions
 * are refused as they are made.
 */
#include <fmt/format.h>
#include <gtest/gtest.h>

#include <chrono>

#include "storage/test_database.h"

namespace storage {
namespace {

// The descriptions of one table in two versions of the program.
Table Before() {
    // The unique index needs the length of name. The column old and the index pet_order have no
    // counterpart in After.
    return MakeTable({.table = "pet",
                      .lengths = {{"name", 20}, {"owner", 20}},
                      .indexes = {Unique("pet_uniq", {"name"}), {"pet_order", {"name"}}}},
                     {{.name = "id", .type = Type::Integer}, {.name = "name"}, {.name = "owner"}, {.name = "old"}});
}
Table After() {
    // Here pet_uniq keeps its name but covers other columns, so comparing names alone wouldn't
    // show the change. A plain index may cover story without a length. The new columns include
    // every column type.
    return MakeTable({.table = "pet",
                      .lengths = {{"name", 40}, {"owner", 20}},
                      .indexed = {"owner", "story"},
                      .indexes = {Unique("pet_uniq", {"owner", "name"}), Unique("pet_owner_uniq", {"owner"})}},
                     {{.name = "id", .type = Type::Integer},
                      {.name = "name"},
                      {.name = "owner"},
                      {.name = "story"},
                      {.name = "is_tame", .type = Type::Boolean},
                      {.name = "legs", .type = Type::Integer},
                      {.name = "weight", .type = Type::Real},
                      {.name = "born_at", .type = Type::Time}});
}

class SchemaTest : public testing::TestWithParam<TestDatabase::Kind> {
protected:
    void SetUp() override {
        if (GetParam() == TestDatabase::Kind::Mysql && !TestDatabase::HasMysql()) GTEST_SKIP() << TestDatabase::kHowTo;
        home_ = std::make_unique<TestDatabase>(GetParam());
        database_ = home_->Open();
    }

    // Names neither the id nor any column that only one version has, so it works before and after
    // the change. The columns left out must get a value by themselves.
    void Add(const std::string& name, const std::string& owner) {
        database_->Write([&](Connection& connection) {
            connection.Execute("insert into pet (name, owner) values (?, ?)", name, owner);
        });
    }

    // Declared first so that it is destroyed last, after the database opened from it.
    std::unique_ptr<TestDatabase> home_;
    std::unique_ptr<Database> database_;
};

TEST_P(SchemaTest, GrowsWithTheProgramAndKeepsTheRows) {
    database_->Prepare({Before()});
    Add("rex", "ann");
    Add("tom", "ann");
    // At this stage the name alone must be unique, so another owner doesn't help.
    EXPECT_THROW(Add("rex", "bob"), DuplicateKey);

    // The second round stands for a restart: the table already has its new form, and Prepare must
    // accept that too.
    for (int start = 0; start < 2; ++start) database_->Prepare({After()});
    // Passes only if the index on name alone is gone, because ann's rex is still there.
    Add("rex", "bob");
    EXPECT_THROW(Add("rex", "bob"), DuplicateKey) << "the replaced index holds";
    // These 34 characters exceed the old length of 20 and fit the new one of 40.
    Add("a name of more than twenty letters", "bob");  // two pets of one owner: that index had to be left out

    database_->Read([](Connection& connection) {
        const auto rows =
            connection.Run("select " + std::string("story, is_tame, legs, weight, born_at, old from pet"), {});
        int count = 0;
        // The first two rows are older than the new columns and the last two were added without
        // them; both kinds must read as empty or zero.
        for (; rows->Next(); ++count) {
            EXPECT_EQ(rows->Text(0), "");
            EXPECT_EQ(rows->Integer(1), 0);
            EXPECT_EQ(rows->Integer(2), 0);
            EXPECT_EQ(rows->Real(3), 0);
            EXPECT_EQ(rows->Time(4), base::Time{});
            EXPECT_EQ(rows->Text(5), "") << "columns that are no longer described stay";
        }
        // Two rows from before the change and two from after it; the refused inserts left none.
        EXPECT_EQ(count, 4);
    });
}

TEST_P(SchemaTest, ServersThatStartTogetherDontDisturbEachOther) {
    std::vector<std::thread> threads;
    // Each thread opens the same database for itself, so all four may find the table missing and
    // try to create it.
    for (int at = 0; at < 4; ++at) threads.emplace_back([&] { EXPECT_NO_THROW(home_->Open()->Prepare({Before()})); });
    for (auto& thread : threads) thread.join();
    // Shows that the table the threads left behind can be used.
    Add("rex", "ann");
}

TEST(TableTest, RefusesDescriptionsThatDontFit) {
    const std::vector<Column> columns = {{.name = "id", .type = Type::Integer}, {.name = "name"}, {.name = "text"}};
    // Two layouts misspell a column, one has a unique text without a length, and in the last each
    // length would fit alone but 500 + 500 exceeds 768.
    const Layout wrong[] = {
        {.table = "t", .indexed = {"nmae"}},
        {.table = "t", .lengths = {{"nmae", 10}}},
        {.table = "t", .indexes = {Unique("without_a_length", {"name"})}},
        {.table = "t", .lengths = {{"name", 500}, {"text", 500}}, .indexes = {Unique("too_long", {"name", "text"})}},
    };
    for (const Layout& layout : wrong) EXPECT_THROW(MakeTable(layout, columns), std::logic_error);

    // Each table is valid by itself, so MakeTable accepts both and only the comparison across
    // tables throws.
    const Table one = MakeTable({.table = "one", .indexes = {{"same", {"name"}}}}, columns);
    const Table two = MakeTable({.table = "two", .indexes = {{"same", {"name"}}}}, columns);
    EXPECT_THROW(CheckIndexNames({one, two}), std::logic_error);
}

INSTANTIATE_TEST_SUITE_P(Sqlite, SchemaTest, testing::Values(TestDatabase::Kind::Sqlite));
INSTANTIATE_TEST_SUITE_P(Mysql, SchemaTest, testing::Values(TestDatabase::Kind::Mysql));

}  // namespace
}  // namespace storage
