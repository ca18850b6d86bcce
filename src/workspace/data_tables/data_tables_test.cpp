/*
 * Tests the data tables through their public calls, once in a file of one server and once in MySQL
 * as the processes of a cluster share them. The fixture gives each test a storage of its own, and
 * its helpers take and give texts, so that expectations can be written as JSON. Many of these rely
 * on ids that begin at 1 and on rows that come newest first. Open stands for a restart: it
 * replaces the DataTables and leaves the storage as it is. Where the two kinds differ, a test
 * skips one or asks IsShared.
 */
#include "workspace/data_tables/data_tables.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <boost/algorithm/string/replace.hpp>

#include <ctime>
#include <fstream>
#include <thread>

#include "accounts/test_accounts.h"
#include "base/reason.h"
#include "storage/test_database.h"
#include "workspace/data_tables/import.h"
#include "workspace/sheets/sheet.h"

namespace workspace {
namespace {

// As one server keeps them, and as the processes of a cluster do.
class DataTablesTest : public testing::TestWithParam<storage::TestDatabase::Kind> {
protected:
    // MySQL stands for the cluster, so this also tells which constructor is used.
    bool IsShared() const { return GetParam() == storage::TestDatabase::Kind::Mysql; }
    std::filesystem::path File() const { return home_->Folder() / "data_tables.db"; }
    // Each call gives another object on the same file, databases and locks, so that several of
    // them can act as the processes of one cluster.
    std::unique_ptr<DataTables> MakeTables() {
        return IsShared() ? std::make_unique<DataTables>(File(), *databases_, *locks_)
                          : std::make_unique<DataTables>(File());
    }
    // The new object knows nothing of the old one's memory, such as the steps to forget. It is
    // made before the old one goes, which does no harm because the constructor opens nothing.
    void Open() { tables_ = MakeTables(); }
    void SetUp() override {
        // Skipping here also skips the test itself, which would otherwise use a tables_ that is
        // still null.
        if (IsShared() && !storage::TestDatabase::HasMysql()) GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_.emplace(GetParam());
        if (IsShared()) databases_.emplace(home_->Open());
        Open();
    }

    // "name:type", "name:type!" for a unique one.
    std::string Create(std::initializer_list<std::string> columns) {
        std::vector<DataTableColumn> made;
        for (const std::string& column : columns) {
            const auto colon = column.find(':');
            const bool unique = column.ends_with('!');
            // In "mail:string!" the colon is at 4 and the size is 12, so the type has 12 - 4 - 1 -
            // 1 = 6 characters. The last 1 is `unique`, which cuts off the mark.
            made.push_back(
                {column.substr(0, colon), column.substr(colon + 1, column.size() - colon - 1 - unique), unique});
        }
        return tables_->CreateDataTable("p", "ann", "Table", made);
    }
    // Gives the id of the new row. The values have to be a JSON object.
    std::int64_t Add(const std::string& uid, const std::string& values) {
        return tables_->Write(
            "p", uid, [&](OpenDataTable& table) { return table.AddDataTableRow(json::Parse(values).as_object()); });
    }
    // Returns the columns that were left out.
    std::string Import(const std::string& uid, std::string_view csv, bool overwrite = false) {
        return json::Text(json::ToValue(tables_->Write("p", uid, [&](OpenDataTable& table) {
            return ImportDataTableRows(table, ReadCsv(csv), overwrite).columns;
        })));
    }
    // The filters go through ReadRowFilters, as those of callers do. The offset is 0, so a test
    // sees the newest rows first.
    OpenDataTable::RowPage Page(const std::string& uid, std::string_view filters = "[]", std::int64_t limit = 100) {
        return tables_->Read("p", uid, [&](OpenDataTable& table) {
            return table.GetDataTableRows(limit, 0, ReadRowFilters(json::Parse(filters)));
        });
    }
    // Each row without its times, newest first.
    std::string Rows(const std::string& uid, std::string_view filters = "[]") {
        OpenDataTable::RowPage page = Page(uid, filters);
        // Page stops at 100 rows while the total counts every match, so a larger result fails here
        // rather than being compared in part.
        EXPECT_EQ(page.total, std::ssize(page.rows));
        // stable_erase keeps the order of the other members, on which the expected texts depend;
        // erase would put the last member into the gap.
        for (json::Object& row : page.rows)
            for (const char* time : {"createdAt", "updatedAt"}) row.stable_erase(time);
        return json::Text(json::ToValue(page.rows));
    }
    // A project without this table makes value() throw, so a wrong uid can't pass for a table
    // without columns.
    std::string Columns(const std::string& uid) {
        return json::Text(json::ToValue(tables_->GetDataTable("p", uid).value().Columns()));
    }

    // Gives the message of a base::Error, or "" if the work succeeds. Exceptions of other kinds
    // pass through and fail the test.
    template <class Work>
    static std::string FailureOf(Work&& work) {
        try {
            work();
        } catch (const base::Error& error) {
            return error.what();
        }
        return "";
    }

    // Members are destroyed from the last to the first: tables_ goes before the locks and
    // databases that it points to, and home_ with the storage goes at the end.
    std::optional<storage::TestDatabase> home_;
    std::optional<storage::Databases> databases_;
    const std::unique_ptr<state::Locks> locks_ = state::MemoryLocks();
    std::unique_ptr<DataTables> tables_;
};
ON_EACH_DATABASE(DataTablesTest);

TEST_P(DataTablesTest, KeepsRowsOfEveryType) {
    const auto uid = Create({"name:string", "amount:number", "paid:boolean", "due:datetime"});
    Add(uid, R"({"name": "Ada", "amount": 1234567.5, "paid": true, "due": "2026-03-02 09:05+01:00"})");
    // "NAME" finds the column `name`, the number 7 becomes a text there, and the column that isn't
    // given stays null.
    Add(uid, R"({"amount": "20000000", "NAME": 7, "due": "2026-02-28"})");
    // Numbers and booleans come back as texts, without an exponent in 20000000. A time keeps the
    // offset that it was given, and one without an offset counts as UTC.
    EXPECT_EQ(Rows(uid), R"([{"id":2,"name":"7","amount":"20000000","paid":null,"due":"2026-02-28T00:00:00Z"},)"
                         R"({"id":1,"name":"Ada","amount":"1234567.5","paid":"1","due":"2026-03-02T09:05:00+01:00"}])");

    // From here on, another object reads what the first one has stored.
    Open();
    tables_->Write("p", uid, [](OpenDataTable& table) {
        EXPECT_TRUE(table.UpdateDataTableRow(1, {{"paid", false}}));
        // A row that isn't there is no error: the update says false, and the deletion below passes
        // over 3 and 4711.
        EXPECT_FALSE(table.UpdateDataTableRow(4711, {{"paid", false}}));
        table.DeleteDataTableRows({2, 3, 4711});
    });
    EXPECT_EQ(Rows(uid),
              R"([{"id":1,"name":"Ada","amount":"1234567.5","paid":"0","due":"2026-03-02T09:05:00+01:00"}])");
}

// Whoever adds a value finds the row by the same value.
TEST_P(DataTablesTest, AValueTakesTheFormOfItsColumnOrIsRefused) {
    // `value` and `shown` are pieces of JSON: null is a cell without a value, while two quotation
    // marks are an empty text.
    struct Case {
        std::string_view type;
        std::string_view value;
        std::string_view shown;  // "": refused
    };
    // A single value gets no help from its neighbours, so "1,5" is refused here although an import
    // can accept it. Spaces around a number go, and nothing but spaces means null. 1772442307
    // counts seconds and 1772442307000 milliseconds, and both are 09:05:07 on the same day. A day
    // that doesn't exist, such as 30 February, is refused rather than moved into March.
    constexpr Case kCases[] = {
        {"string", R"("")", R"("")"},
        {"string", "true", R"("1")"},
        {"string", "18446744073709551615", R"("18446744073709551615")"},
        {"string", "0.1", R"("0.1")"},
        {"string", "[1]", ""},
        {"number", R"("18.443384")", R"("18.443384")"},
        {"number", R"(" 5 ")", R"("5")"},
        {"number", R"(" ")", "null"},
        {"number", R"("abc")", ""},
        {"number", R"("1,5")", ""},
        {"boolean", R"("t")", R"("1")"},
        {"boolean", R"("No")", R"("0")"},
        {"boolean", R"("ДА")", R"("1")"},
        {"boolean", R"("Não")", R"("0")"},
        {"boolean", R"("否")", R"("0")"},
        {"boolean", "1", R"("1")"},
        {"boolean", R"("")", "null"},
        {"boolean", "7", ""},
        {"datetime", R"("2024-03-05 00:30:00+00")", R"("2024-03-05T00:30:00Z")"},
        {"datetime", R"("2024-03-05 00:30:00.120-0330")", R"("2024-03-05T00:30:00.12-03:30")"},
        {"datetime", R"("2026/3/2 9:05")", R"("2026-03-02T09:05:00Z")"},
        {"datetime", "1772442307", R"("2026-03-02T09:05:07Z")"},
        {"datetime", R"("1772442307000")", R"("2026-03-02T09:05:07Z")"},
        {"datetime", R"("")", "null"},
        {"datetime", R"("20260302")", ""},
        {"datetime", R"("2026-02-30")", ""},
        {"datetime", R"("2026-03-02 09:05+25:00")", ""},
        {"datetime", R"("soon")", ""},
    };
    for (const auto& [type, value, shown] : kCases) {
        const auto uid = Create({"c:" + std::string(type)});
        const std::string failure = FailureOf([&] { Add(uid, fmt::format(R"({{"c": {}}})", value)); });
        // The two must agree: a failure where a form is expected is as wrong as a success where a
        // refusal is.
        EXPECT_EQ(failure.empty(), !shown.empty()) << type << value << failure;
        EXPECT_EQ(Rows(uid), shown.empty() ? "[]" : fmt::format(R"([{{"id":1,"c":{}}}])", shown));
        // Booleans have no "equals", and a refused value has left no row to look for.
        if (type == "boolean" || shown.empty()) continue;
        // The value as it was given has to find its row: " 5 " finds the stored 5, and 1772442307
        // finds its time. A null cell equals nothing, so 0 rows are expected there.
        const std::string same = fmt::format(R"([{{"column":"c","operator":"equals","value":{}}}])", value);
        // In a condition, a switch counts as the text that it is.
        EXPECT_EQ(Page(uid, same).total, shown != "null" && value != "true") << type << value;
    }
}

TEST_P(DataTablesTest, NumbersKeepTheirDigitsOrAreRefused) {
    const auto uid = Create({"id_text:string", "amount:number"});
    // 9007199254740992 is 2 to the power of 53. Up to there a double holds every whole number;
    // 9007199254740993, which is refused below, has no double of its own.
    for (const char* kept :
         {"9007199254740992", "\"-9007199254740992\"", "\"527985408535962130.5\"", "\"527985408535962100\"", "1e300"})
        EXPECT_EQ(FailureOf([&] { Add(uid, fmt::format(R"({{"amount": {}}})", kept)); }), "") << kept;
    const std::string stored = Rows(uid);
    for (const char* lost : {"527985408535962130", "-9007199254740993", "\" 9007199254740993 \""}) {
        EXPECT_NE(FailureOf([&] { Add(uid, fmt::format(R"({{"amount": {}}})", lost)); }), "") << lost;
        const json::Object change{{"amount", json::Parse(lost)}};
        // An update writes into the same column, so it has to refuse what an insert refuses.
        EXPECT_NE(FailureOf([&] {
                      tables_->Write("p", uid, [&](OpenDataTable& table) { table.UpdateDataTableRow(1, change); });
                  }),
                  "")
            << lost;
    }
    // The import is the third way into the column.
    EXPECT_NE(FailureOf([&] { Import(uid, "amount\n527985408535962130\n"); }), "");
    // None of the refused values has left a row or changed the first one.
    EXPECT_EQ(Rows(uid), stored);
    // A text column takes the same number with its digits, so it is the place for long ids.
    Add(uid, R"({"id_text": 527985408535962130})");
    EXPECT_NE(Rows(uid).find(R"("527985408535962130")"), std::string::npos);
}

TEST_P(DataTablesTest, ARowsTimesNameTheirZone) {
    // Copied before setenv, which may invalidate what getenv has returned.
    const std::string zone = std::getenv("TZ") ? std::getenv("TZ") : "";
    // Kolkata is 5:30 ahead of UTC all year, so the expected offset doesn't depend on the day of
    // the test.
    setenv("TZ", "Asia/Kolkata", 1);
    tzset();
    const auto uid = Create({"a:string"});
    Add(uid, "{}");
    // The old zone is back before the page is read, so the offset that is found below must have
    // been stored with the row.
    setenv("TZ", zone.c_str(), 1);
    tzset();
    const std::string time(Page(uid).rows.at(0).at("createdAt").as_string());
    EXPECT_TRUE(time.ends_with("+05:30")) << time;
    // The right offset could still stand beside the wrong hour. A time less than a minute old
    // shows that the instant is right too.
    EXPECT_LT(base::Now() - base::TimeFromRfc3339(time), std::chrono::minutes(1)) << time;
    // Whatever the zone, conditions compare the instant.
    const std::string soon = base::Rfc3339(base::Now() + std::chrono::minutes(1));
    // Both ends are written in the zone of the process, not in the one that the row has, so a
    // comparison of texts would go wrong.
    const std::string recently = base::Rfc3339(base::Now() - std::chrono::minutes(1));
    const auto between = json::Array{
        json::Object{{"column", "createdAt"}, {"operator", "between"}, {"value", recently}, {"value2", soon}}};
    EXPECT_EQ(Page(uid, json::Text(between)).total, 1);
}

TEST_P(DataTablesTest, ConditionsFollowTheColumnsType) {
    const auto uid = Create({"name:string", "age:number", "here:boolean", "born:datetime"});
    Add(uid, R"({"name": "a_b", "age": 5, "here": true, "born": "2020-01-01 10:00"})");
    // This is 08:00 in UTC, and 22:00 on 31 December ten hours behind it. Conditions below meet it
    // in both forms, one of them a second earlier, at 21:59:59.
    Add(uid, R"({"name": "axb", "age": 20, "here": "false", "born": "2021-01-01T10:00:00+02:00"})");
    // An empty text stays one in `name` but becomes null in `age` and `born`. So "is_null" finds
    // only row 4 by its name, and rows 4 and 3 by their age.
    Add(uid, R"({"name": "", "age": "", "here": 0, "born": ""})");
    Add(uid, R"({})");
    // Each condition lacks its beginning, which the loop adds. "contains" ignores letter case and
    // takes "_" as a character, so "A_" finds a_b and not axb. "not_equals" passes over null
    // cells, while "is_false" counts them as false. A value that is no number finds nothing with
    // "equals", and neither does "between" without its second end. A condition on an unknown
    // column, or with an operator that the type lacks, is left out, so all four rows come.
    const std::pair<std::string_view, std::string_view> cases[] = {
        {R"("id","operator":"lte","value":"2")", "2 1"},
        {R"("name","operator":"contains","value":"A_")", "1"},
        {R"("name","operator":"equals","value":"axb")", "2"},
        // As a script prints it.
        {R"("name","operator":"equals","value":"axb\n")", "2"},
        {R"("name","operator":"not_equals","value":"axb\n")", "3 1"},
        {R"("name","operator":"contains","value":"x\n")", "2"},
        {R"("name","operator":"is_empty")", "4 3"},
        {R"("name","operator":"is_not_empty")", "2 1"},
        {R"("name","operator":"is_null")", "4"},
        {R"("age","operator":"equals","value":"5.0")", "1"},
        {R"("age","operator":"gt","value":18)", "2"},
        {R"("age","operator":"lt","value":"100")", "2 1"},
        {R"("age","operator":"lt","value":"")", ""},
        {R"("age","operator":"between","value":5,"value2":20)", "2 1"},
        {R"("age","operator":"between","value":5)", ""},
        {R"("age","operator":"is_null")", "4 3"},
        {R"("age","operator":"not_equals","value":5)", "2"},
        {R"("age","operator":"not_equals","value":"")", "2 1"},
        {R"("age","operator":"equals","value":"many")", ""},
        {R"("here","operator":"is_true")", "1"},
        {R"("here","operator":"is_false")", "4 3 2"},
        {R"("born","operator":"gt","value":"2020-06-01")", "2"},
        {R"("born","operator":"equals","value":"2021-01-01 08:00:00")", "2"},
        // A day is the whole of it.
        {R"("born","operator":"equals","value":"2020-01-01")", "1"},
        {R"("born","operator":"not_equals","value":"2020/1/1")", "2"},
        {R"("born","operator":"between","value":"2019-12-31","value2":"2020-01-01")", "1"},
        {R"("born","operator":"gt","value":"2020-01-01")", "2"},
        {R"("born","operator":"gte","value":"2020-01-01")", "2 1"},
        {R"("born","operator":"lt","value":"2020-01-01")", ""},
        {R"("born","operator":"lte","value":"2020-01-01")", "1"},
        {R"("born","operator":"equals","value":"2020-01-01 00:00")", ""},
        // As people ten hours behind UTC see them.
        {R"("born","operator":"gt","value":"2020-12-31 21:59:59-10:00","asShown":true)", "2"},
        {R"("born","operator":"lt","value":"2020-12-31 22:00:00-10:00","asShown":true)", "1"},
        {R"("born","operator":"between","value":"2020-01-01 09:00-10:00","value2":"2020-01-01 11:00-10:00","asShown":true)",
         "1"},
        {R"("born","operator":"not_equals","value":"never","asShown":true)", "2 1"},
        {R"("age","operator":"contains","value":"5")", "4 3 2 1"},
        {R"("here","operator":"equals","value":"1")", "4 3 2 1"},
        {R"("nobody","operator":"equals","value":"1")", "4 3 2 1"},
        {R"x("name\" or 1=1 --","operator":"equals","value":"1")x", "4 3 2 1"},
    };
    for (const auto& [condition, wanted] : cases) {
        std::string ids;
        // The ids are joined in the order of the page, so each case checks the order as well as
        // the choice.
        for (const json::Object& row : Page(uid, fmt::format(R"([{{"column":{}}}])", condition)).rows)
            ids += (ids.empty() ? "" : " ") + json::Text(row.at("id"));
        EXPECT_EQ(ids, wanted) << condition;
    }
    // Two conditions in one list: row 1 is five years old and here, so it meets both.
    EXPECT_EQ(Page(uid, R"([{"column":"age","operator":"lt","value":9},{"column":"here","operator":"is_true"}])").total,
              1);
}

// Where reading passes over a condition, CheckRowFilter says what is wrong with it. It needs only
// the columns and no database.
TEST_P(DataTablesTest, AConditionThatCannotBeAppliedIsNamed) {
    const std::vector<DataTableColumn> columns{{"name", "string"}, {"age", "number"}, {"here", "boolean"}};
    // The braces give column, operator, value and second value in this order. A filter without a
    // column is accepted, and so is one on createdAt, which every table has though `columns`
    // doesn't list it. An empty text for a number passes too.
    const std::pair<RowFilter, std::string_view> cases[] = {
        {{}, ""},
        {{"age", "gt", "5"}, ""},
        {{"age", "equals", ""}, ""},
        {{"createdAt", "between", "2026-03-02", "2026-03-03"}, ""},
        {{"nobody", "equals", "5"}, "the table has no column 'nobody'"},
        {{"name", "gt", "5"}, "column 'name' is of the type string, which has no operator 'gt'"},
        {{"here", "equals", "1"}, "column 'here' is of the type boolean, which has no operator 'equals'"},
        {{"age", ""}, "column 'age' is of the type number, which has no operator ''"},
        {{"age", "gt", "many"}, "column 'age': 'many' is no number"},
        {{"age", "between", "1", "many"}, "column 'age': 'many' is no number"},
    };
    for (const auto& [filter, wanted] : cases)
        EXPECT_EQ(FailureOf([&] { CheckRowFilter(filter, columns); }), wanted) << filter.column << filter.operator_;
}

// As a newer version may leave it.
TEST_P(DataTablesTest, AColumnOfAnUnknownTypeHasTexts) {
    // The creation accepts the unknown type, and Type() then gives String for it.
    const auto uid = Create({"shade:colour"});
    Add(uid, R"({"shade":"07 blue"})");
    Add(uid, R"({"shade":"red"})");
    // "contains" is an operator of texts, and the 0 in front of the 7 has stayed, which it
    // wouldn't in a number.
    EXPECT_EQ(Rows(uid, R"([{"column":"shade","operator":"contains","value":"7"}])"),
              R"([{"id":1,"shade":"07 blue"}])");
    // The stored list of columns changes with the new one. The type "colour" has to come through
    // that as it was, not as the "string" for which it is taken.
    tables_->Write("p", uid, [&](OpenDataTable& table) { table.AddDataTableColumn({"name", "string"}); });
    EXPECT_NE(Columns(uid).find(R"("type":"colour")"), std::string::npos);
}

TEST_P(DataTablesTest, ColumnsChangeWithTheirTableOrNotAtAll) {
    // The names differ in letter case alone. The message names the second one, as it was written.
    EXPECT_EQ(FailureOf([&] { Create({"price:number", "Price:number"}); }), "column 'Price' already exists");
    EXPECT_EQ(FailureOf([&] { Create({"Created_At:number"}); }), "column name 'Created_At' is reserved");
    // Neither of the refused tables may leave a description behind.
    EXPECT_EQ(tables_->GetDataTableList("p", "", 0, 0).total, 0);

    const auto uid = Create({"mail:string!", "age:number"});
    const auto add = [&](const std::string& name, bool unique) {
        tables_->Write("p", uid, [&](OpenDataTable& table) { table.AddDataTableColumn({name, "string", unique}); });
    };
    Add(uid, R"({"mail": "a@b"})");
    Add(uid, R"({"mail": "b@b"})");
    EXPECT_EQ(FailureOf([&] { Add(uid, R"({"mail": "a@b"})"); }),
              "column 'mail' is unique, and another row has this value already");
    EXPECT_EQ(FailureOf([&] { add("AGE", false); }), "column 'AGE' already exists");
    // Both rows get null in the new column. A unique column allows that, since nulls don't count
    // as equal.
    add("code", true);
    Add(uid, R"({"code": "x"})");
    EXPECT_NE(FailureOf([&] { Add(uid, R"({"code": "x"})"); }), "");

    // A unique column and a row go in one write. The other unique column must come out of it
    // unchanged, as the list below shows.
    tables_->Write("p", uid, [](OpenDataTable& table) {
        table.DeleteDataTableRows({3});
        table.DeleteDataTableColumn("mail");
    });
    EXPECT_EQ(Columns(uid), R"([{"name":"age","type":"number","unique":false},)"
                            R"({"name":"code","type":"string","unique":true}])");
    // Only "greater" is asked for, because a failed insert may use up an id in some databases.
    EXPECT_GT(Add(uid, "{}"), 3) << "ids of deleted rows must not come back";
    EXPECT_EQ(FailureOf([&] { Add(uid, R"({"mail": "a@b"})"); }), "the table has no column 'mail'");
}

TEST_P(DataTablesTest, RowsStayAsTheyAreWhenSeveralColumnsCome) {
    const auto uid = Create({"code:string!", "gone:number", "due:datetime"});
    for (const char* row : {R"({"code": "a", "gone": 1, "due": "2026-03-02"})", R"({"code": "b"})", R"({"code": "c"})"})
        Add(uid, row);
    // Leaves a gap among the columns and a deleted last row, so that the import below has to cope
    // with both.
    tables_->Write("p", uid, [](OpenDataTable& table) {
        table.DeleteDataTableColumn("gone");
        table.DeleteDataTableRows({3});
    });
    // The oldest row comes last on a page, so this is row 1.
    const auto times = [&] {
        const json::Object first = Page(uid).rows.back();
        return std::pair(first.at("createdAt"), first.at("updatedAt"));
    };
    const auto before = times();
    const std::string columns = Columns(uid);
    // The second row repeats the unique code "a". By then x and y are new columns of the same
    // write, and they have to go again with the first row.
    EXPECT_NE(FailureOf([&] { Import(uid, "code,x,y\nd,1,e\na,2,f\n"); }), "");
    EXPECT_EQ(Columns(uid), columns);

    // The same heading without the repeated code: now both columns come.
    Import(uid, "code,x,y\nd,1,e\n");
    const json::Object added = Page(uid).rows.front();
    EXPECT_GT(added.at("id").as_int64(), 3);
    EXPECT_EQ(added.at("y"), "e");
    // The older rows have null in the new columns, and their other cells are as they were.
    EXPECT_EQ(Rows(uid, R"([{"column": "code", "operator": "not_equals", "value": "d"}])"),
              R"([{"id":2,"code":"b","due":null,"x":null,"y":null},)"
              R"({"id":1,"code":"a","due":"2026-03-02T00:00:00Z","x":null,"y":null}])");
    // New columns don't count as a change of the rows, so updatedAt stays too.
    EXPECT_EQ(times(), before);
    // `code` must still be unique after the columns have come.
    EXPECT_NE(FailureOf([&] { Add(uid, R"({"code": "a"})"); }), "");
    tables_->Write("p", uid, [](OpenDataTable& table) { table.DeleteDataTableColumn("code"); });
    // Rows 1 and 2 and the imported one: deleting a column, even a unique one, costs no row.
    EXPECT_EQ(Page(uid).total, 3);
}

TEST_P(DataTablesTest, AThousandColumnsComeSoonBesideOtherWideTables) {
    if (IsShared()) GTEST_SKIP() << "MySQL takes fewer";
    std::string csv = "0";
    for (int column = 1; column < 1000; ++column) csv += fmt::format(",{}", column);
    // The heading serves as the only row as well, so column "7" gets the number 7.
    csv += "\n" + csv + "\n";
    const std::clock_t begin = std::clock();
    // Ten tables with a thousand columns each, all in one file: the later ones must not become
    // slow because of the earlier ones.
    for (int table = 0; table < 10; ++table) Import(Create({}), csv);
    EXPECT_LT(std::clock() - begin, 10 * CLOCKS_PER_SEC);
}

TEST_P(DataTablesTest, OneWriteIsDoneWhollyOrNotAtAll) {
    const auto uid = Create({"name:string!"});
    Add(uid, R"({"name": "first"})");
    EXPECT_NE(FailureOf([&] {
                  // The table is cleared and gets a row before the third call refuses a list as a
                  // value. The exception must undo the first two calls.
                  tables_->Write("p", uid, [](OpenDataTable& table) {
                      table.ClearDataTableRows();
                      table.AddDataTableRow({{"name", "x"}});
                      table.AddDataTableRow({{"name", json::Array{}}});
                  });
              }),
              "");
    // Here the import has to clear the table and add the column `more` before the second "x"
    // breaks the rule of the unique column.
    EXPECT_NE(FailureOf([&] { Import(uid, "name,more\nx,1\nx,2\n", true); }), "");
    EXPECT_EQ(Rows(uid), R"([{"id":1,"name":"first"}])");
    EXPECT_EQ(Columns(uid), R"([{"name":"name","type":"string","unique":true}])");
}

TEST_P(DataTablesTest, APageOfSmallRowsCanBeTooLarge) {
    const auto uid = Create({});
    std::string rows = "a\n";
    // Each cell is a single character, so it is the number of rows that makes the page too large,
    // not their texts.
    for (int row = 0; row < 100'000; ++row) rows += "1\n";
    Import(uid, rows);
    // A page of 1000 comes in full. All 100,000 at once are refused, rather than cut short without
    // a word.
    EXPECT_EQ(Page(uid, "[]", 1000).rows.size(), 1000u);
    EXPECT_NE(FailureOf([&] { Page(uid, "[]", 100'000); }), "");
}

TEST_P(DataTablesTest, TakesOverAFileOfAnotherProgram) {
    {
        // The block ends before the first Open, so the file is closed when DataTables comes to it.
        const auto file = storage::OpenSqlite(File());
        file->Write([](storage::Connection& connection) {
            // The description table has no rowCount and no cellsChecked here. x2 has the text null
            // for its columns and no SQL table at all, and x3 has cells that don't fit their
            // columns.
            for (const char* sql : {
                     "create table data_table_meta (id integer primary key autoincrement, name text not null, "
                     "project text not null, user text not null, uid text not null unique, "
                     "columns text not null default '[]', create_at timestamp default current_timestamp, "
                     "update_at timestamp default current_timestamp)",
                     "insert into data_table_meta (name, project, user, uid, columns, create_at, update_at) values "
                     "('People', 'p', 'u', 'x1', '[{\"name\":\"mail\",\"type\":\"string\",\"unique\":true},"
                     "{\"name\":\"code\",\"type\":\"string\",\"unique\":true}]', "
                     "'2026-03-02 10:15:30.123456789+02:00', '2026-03-02 10:15:30+02:00'), "
                     "('Empty', 'p', 'u', 'x2', 'null', '2026-03-02 08:15:30', '2026-03-02 08:15:30')",
                     "create table dt_x1 (id integer primary key autoincrement, created_at timestamp, "
                     "updated_at timestamp, \"mail\" text unique, \"code\" text unique)",
                     "insert into dt_x1 (created_at, updated_at, mail, code) values "
                     "('2026-03-02 10:15:30.5+02:00', '2026-03-02 10:15:30.5+02:00', 'a@b', '1'), "
                     "('2026-03-02 10:15:30.5+02:00', '2026-03-02 10:15:30.5+02:00', 'b@b', '2'), "
                     "('2026-03-02 10:15:30.5+02:00', '2026-03-02 10:15:30.5+02:00', 'c@b', '3')",
                     "delete from dt_x1 where id=3",
                     "insert into data_table_meta (name, project, user, uid, columns, create_at, update_at) values "
                     "('Cells', 'p', 'u', 'x3', '[{\"name\":\"age\",\"type\":\"number\",\"unique\":false},"
                     "{\"name\":\"here\",\"type\":\"boolean\",\"unique\":false},"
                     "{\"name\":\"born\",\"type\":\"datetime\",\"unique\":false}]', "
                     "'2026-03-02 08:15:30', '2026-03-02 08:15:30')",
                     "create table dt_x3 (id integer primary key autoincrement, created_at timestamp, "
                     "updated_at timestamp, age real, here integer, born timestamp)",
                     "insert into dt_x3 (created_at, updated_at, age, here, born) values "
                     "('2026-03-02 10:15:30', '2026-03-02 10:15:30', '', 't', '2024-03-05 00:30:00+00'), "
                     "('2026-03-02 10:15:30', '2026-03-02 10:15:30', 'old', '', 1709598600), "
                     // Some versions of SQLite read it as the number below it.
                     "('2026-03-02 10:15:30', '2026-03-02 10:15:30', '18.443384', null, null)",
                 })
                connection.Execute(sql);
        });
    }
    // The first start takes the file over, and moves it if the tables are shared. The second one
    // has to find that done and leave the result alone.
    for (int start = 0; start < 2; ++start) {
        Open();
        EXPECT_EQ(Page("x1").total, 2);
        const DataTable table = tables_->GetDataTable("p", "x1").value();
        // 10:15:30.123456789 at +02:00 is 08:15:30.123 in UTC; what is finer than a millisecond
        // goes.
        EXPECT_EQ(table.createAt, base::TimeFromRfc3339("2026-03-02T08:15:30.123Z"));
        EXPECT_EQ(table.updateAt, base::TimeFromRfc3339("2026-03-02T08:15:30Z"));
        // The times of x2 have no offset and are read as UTC, which makes them the same instant as
        // the updateAt of x1.
        EXPECT_EQ(tables_->GetDataTable("p", "x2").value().createAt, table.updateAt);
    }
    EXPECT_EQ(Rows("x3", R"([{"column":"age","operator":"equals","value":"18.443384"}])"),
              R"([{"id":3,"age":"18.443384","here":null,"born":null}])");
    tables_->Write("p", "x3", [](OpenDataTable& table) { table.DeleteDataTableRows({3}); });
    // The empty cells have become null, and "t" has become 1. 1709598600 counts seconds and is the
    // same instant as the other time. "old" is no number but stays, so that taking over loses
    // nothing.
    EXPECT_EQ(Rows("x3"), R"([{"id":2,"age":"old","here":null,"born":"2024-03-05T00:30:00Z"},)"
                          R"({"id":1,"age":null,"here":"1","born":"2024-03-05T00:30:00Z"}])");
    // Both times can be compared now, although one was a text and the other a number.
    EXPECT_EQ(Page("x3", R"([{"column":"born","operator":"lt","value":"2024-03-06"}])").total, 2);
    // Both columns are unique in the old table. `mail` goes, and `code` has to keep its rule, so
    // the second "1" is refused below.
    tables_->Write("p", "x1", [](OpenDataTable& table) { table.DeleteDataTableColumn("mail"); });
    EXPECT_EQ(Rows("x1"), R"([{"id":2,"code":"2"},{"id":1,"code":"1"}])");
    EXPECT_NE(FailureOf([&] { Add("x1", R"({"code": "1"})"); }), "");
    // Row 3 was deleted before the file was taken over, and its id still counts as used.
    EXPECT_GT(Add("x1", R"({"code": "3"})"), 3) << "ids of deleted rows must not come back";
    // The file had no SQL table for it, and it can be deleted all the same. x1 and x3 remain.
    tables_->DeleteDataTable("p", "x2");
    EXPECT_EQ(tables_->GetDataTableList("p", "", 0, 0).total, 2);
}

TEST_P(DataTablesTest, TextsCompareByteByByteAndWhole) {
    const auto uid = Create({"text:string!"});
    // The last two texts differ only in character 5001, so an index on their beginnings alone
    // would take them for the same.
    const std::string beginning(5000, 'a');
    // Many collations hold "a", "A", "a " and "ä" to be equal, at least in part. The backslash and
    // the quotation mark would show a text that gets into a statement unquoted.
    const std::string texts[] = {"a", "A", "a ", "ä", "b\\'", beginning + "1", beginning + "2"};
    for (const std::string& text : texts) {
        const std::string row = json::Text(json::Object{{"text", text}});
        EXPECT_EQ(FailureOf([&] { Add(uid, row); }), "") << text;
        // The same text again is refused, so the column tells texts apart without allowing
        // duplicates.
        EXPECT_EQ(FailureOf([&] { Add(uid, row); }), "column 'text' is unique, and another row has this value already");
        const json::Array same{json::Object{{"column", "text"}, {"operator", "equals"}, {"value", text}}};
        // Exactly one: the search has to draw the same distinctions as the unique column.
        EXPECT_EQ(Page(uid, json::Text(same)).total, 1) << text;
    }
}

// As many processes as the installation may have, and one that imports new columns at the same time.
TEST_P(DataTablesTest, WritersAtOnceLoseNothing) {
    constexpr int kWriters = 20;
    constexpr int kRounds = 15;
    const auto uid = Create({"name:string!", "count:number"});
    // This is row 1, which every writer updates in each round, so that they really get in each
    // other's way.
    Add(uid, R"({"name": "all", "count": 0})");
    std::vector<std::unique_ptr<DataTables>> processes;
    // The cluster gets three objects with their own memory. A file belongs to one server, so there
    // the threads share one object.
    for (int number = 0; number < (IsShared() ? 3 : 1); ++number) processes.push_back(MakeTables());
    // Each thread has a place of its own, so they need no lock, and the places are read after the
    // threads have ended.
    std::vector<std::string> failures(kWriters + 2);
    {
        // The end of this block destroys the threads, and a jthread is joined then.
        std::vector<std::jthread> threads;
        const auto begin = [&](std::size_t number, const std::function<void(DataTables&, int)>& work) {
            // `number` and `work` are copied, because they end with this call while the thread
            // goes on.
            threads.emplace_back([&, number, work] {
                DataTables& tables = *processes[number % processes.size()];
                failures[number] = FailureOf([&] {
                    for (int round = 0; round < kRounds; ++round) work(tables, round);
                });
            });
        };
        for (std::size_t writer = 0; writer < kWriters; ++writer)
            begin(writer, [&uid, writer](DataTables& tables, int round) {
                tables.Write("p", uid, [&](OpenDataTable& table) {
                    const std::string name = fmt::format("{}-{}", writer, round);
                    const std::int64_t id = table.AddDataTableRow({{"name", name}, {"count", round}});
                    table.UpdateDataTableRow(id, {{"count", round + 1}});
                    table.UpdateDataTableRow(1, {{"count", round}});
                    // This happens in rounds 0, 5 and 10, so each writer leaves 15 - 3 = 12 rows.
                    if (round % 5 == 0) table.DeleteDataTableRows({id});
                });
            });
        // These two have the numbers 20 and 21. Each round brings a column that nobody else makes,
        // and a row that is named after it.
        for (const std::size_t importer : {kWriters, kWriters + 1})
            begin(importer, [&uid, importer](DataTables& tables, int round) {
                tables.Write("p", uid, [&](OpenDataTable& table) {
                    const std::string column = fmt::format("new{}_{}", importer, round);
                    ImportDataTableRows(table, ReadCsv(fmt::format("name,{0}\n{0},x\n", column)), false);
                });
            });
    }
    // Writers that collide have to be sorted out within Write; a caller must not notice.
    for (const std::string& failure : failures) EXPECT_EQ(failure, "");
    // The two columns from the beginning and 2 * 15 new ones make 32.
    EXPECT_EQ(tables_->GetDataTable("p", uid).value().Columns().size(), 2u + 2 * kRounds);
    const auto rows = Page(uid, "[]", 1000);
    // The first row, 20 * 12 of the writers and 2 * 15 of the importers make 271, which is below
    // the limit of the page.
    EXPECT_EQ(rows.total, 1 + kWriters * (kRounds - 3) + 2 * kRounds);
    EXPECT_EQ(std::ssize(rows.rows), rows.total);
    for (const std::size_t importer : {kWriters, kWriters + 1})
        for (int round = 0; round < kRounds; ++round) {
            // The "x" in each new column must stand in the row with that column's name, so a cell
            // that landed in another column would show.
            const std::string column = fmt::format("new{}_{}", importer, round);
            const json::Array found{json::Object{{"column", column}, {"operator", "equals"}, {"value", "x"}}};
            EXPECT_EQ(Page(uid, json::Text(found)).rows.at(0).at("name").as_string(), column);
        }
}

TEST_P(DataTablesTest, ATableTooWideForItsDatabaseIsRefused) {
    std::vector<DataTableColumn> columns;
    // 300 texts are too many for MySQL, while SQLite takes them.
    for (int number = 0; number < 300; ++number) columns.push_back({fmt::format("c{}", number), "string"});
    const std::string failure = FailureOf([&] { tables_->CreateDataTable("p", "ann", "Wide", columns); });
    EXPECT_EQ(failure, IsShared()
                           ? "the table has too many columns: MySQL has room for 188 texts and dates, or 987 numbers"
                           : "");
    // 188 is the number in the message above, so this table is as wide as MySQL allows.
    columns.resize(188);
    const auto uid = tables_->CreateDataTable("p", "ann", "Less wide", columns);
    json::Object row;
    // Every cell gets more than twenty characters, some of two bytes: a table that can be made
    // must also take a full row.
    for (const DataTableColumn& column : columns) row[column.name] = "twenty ä, ö, ü and ß, or";
    EXPECT_EQ(Add(uid, json::Text(row)), 1);
    // The refused table has left no description, so MySQL has one table and SQLite has both.
    EXPECT_EQ(tables_->GetDataTableList("p", "", 0, 0).total, IsShared() ? 1 : 2);
}

TEST_P(DataTablesTest, BelongsToItsProject) {
    const auto uid = Create({"a:string"});
    Add(uid, "{}");
    // The uid is right and the project is not, which has to look the same as no table.
    EXPECT_EQ(tables_->GetDataTable("q", uid), std::nullopt);
    EXPECT_EQ(FailureOf([&] { tables_->Write("q", uid, [](OpenDataTable& table) { table.ClearDataTableRows(); }); }),
              "requestError.notExist");
    // Deleting says nothing in this case, so the row that is still there is the only proof that
    // nothing happened.
    tables_->DeleteDataTable("q", uid);
    EXPECT_EQ(Page(uid).total, 1);
    tables_->DeleteDataTable("p", uid);
    EXPECT_EQ(tables_->GetDataTableList("p", "", 0, 0).total, 0);
}

TEST_P(DataTablesTest, AnImportGuessesTypesWithoutLosingAnything) {
    const auto uid = Create({"Known:string"});
    // `known` finds "Known" in spite of its letter case and the byte order mark in front of it,
    // and " amount " loses its spaces. Column 14 has no name either, but all its cells are empty
    // and it isn't reported, unlike column 11 with its "z".
    EXPECT_EQ(Import(uid,
                     "\xEF\xBB\xBF"
                     "known,Id, amount ,zip,phone,ok,day,late,long,amount,,x,later,,count\n"
                     "a,9,1.50,01067,+49170,yes,2026/3/2 9:05,2/3/2026,12345678901234567890,z,z,,2/3/2026,,0\n"
                     ",,,,,,,,,,,,,,\n"
                     "b,9,,10115,+49171,No,,3/4/2026,1,z,z,,13/3/2026,,1\n"
                     "c,9,-2,10115,+49171,No,2026-11-12,3/4/2026,1,z,z,,13/3/2026,,12\n"),
              R"([{"name":"Id","number":2,"reason":"reserved"},{"name":"amount","number":10,"reason":"repeated"},)"
              R"({"name":"","number":11,"reason":"unnamed"}])");
    // There are three rows from four lines: the one with nothing but commas is passed over.
    EXPECT_EQ(
        Rows(uid),
        R"([{"id":3,"Known":"c","amount":"-2","zip":"10115","phone":"+49171","ok":"0","day":"2026-11-12T00:00:00Z",)"
        R"("late":"3/4/2026","long":"1","x":"","later":"2026-03-13T00:00:00Z","count":"12"},)"
        R"({"id":2,"Known":"b","amount":null,"zip":"10115","phone":"+49171","ok":"0","day":null,)"
        R"("late":"3/4/2026","long":"1","x":"","later":"2026-03-13T00:00:00Z","count":"1"},)"
        R"({"id":1,"Known":"a","amount":"1.5","zip":"01067","phone":"+49170","ok":"1","day":"2026-03-02T09:05:00Z",)"
        R"("late":"2/3/2026","long":"12345678901234567890","x":"","later":"2026-03-02T00:00:00Z","count":"0"}])");
    std::string types;
    for (const DataTableColumn& column : tables_->GetDataTable("p", uid).value().Columns())
        types += column.name + ":" + column.type + " ";
    // `zip` stays a text because of the 0 in 01067, and `long` because of its twenty digits. Each
    // date in `late` can be read with the day or the month first, so it stays a text. In `later`,
    // 13/3/2026 can only begin with the day, and that settles 2/3/2026 as well. `count` has a 12,
    // so its 0 and 1 aren't booleans.
    EXPECT_EQ(types,
              "Known:string amount:number zip:string phone:string ok:boolean day:datetime late:string "
              "long:string x:string later:datetime count:number ");
    // Overwriting clears the three rows first, and the one row of this file remains.
    Import(uid, "known\nc\n", true);
    EXPECT_EQ(Page(uid).total, 1);
    Import(uid, "known\n", true);
    EXPECT_EQ(Page(uid).total, 1) << "a file without rows clears nothing";

    // 4096 bytes are just allowed, and one more is refused below.
    const std::string heading(4096, 'h');
    Import(uid, "known," + heading + "\nd,1\n");
    EXPECT_EQ(Page(uid).total, 2);
    EXPECT_EQ(FailureOf([&] { Import(uid, "known," + heading + "h\ne,1\n"); }),
              "the heading of column 2 is too long: at most 4096 bytes");
}

TEST_P(DataTablesTest, ALongTextIsSoonLookedFor) {
    const auto uid = Create({"text:string"});
    const std::string text(100'000, 'a');
    // On MySQL, 9,998 and the two characters of "b%" make exactly 10,000 bytes; with "aaa" there
    // are 10,001, one too many.
    const std::string most(IsShared() ? 9'998 : 45'000, 'A');
    Add(uid, json::Text(json::Object{{"text", text}}));
    // Only this row ends in "b%". A plain search would compare up to 45,000 characters at each of
    // some 55,000 places in the first row.
    Add(uid, json::Text(json::Object{{"text", text + "b%"}}));
    const std::clock_t begin = std::clock();  // of this process alone: the machine may be busy
    const json::Array filters = {json::Object{{"column", "text"}, {"operator", "contains"}, {"value", most + "b%"}}};
    // The keyword has capital letters and a percent sign, so this also checks that case is ignored
    // and "%" is no wildcard.
    EXPECT_EQ(Page(uid, json::Text(filters)).rows.at(0).at("id"), 2);
    EXPECT_LT(std::clock() - begin, 2 * CLOCKS_PER_SEC);
    const json::Array longer = {json::Object{{"column", "text"}, {"operator", "contains"}, {"value", most + "aaa"}}};
    EXPECT_EQ(FailureOf([&] { Page(uid, json::Text(longer)); }),
              IsShared() ? "\"contains\" takes at most 10000 bytes on MySQL" : "");
}

// Each case is a column of a new table, for somebody who writes "1.234,5" and "31/12/2026".
TEST_P(DataTablesTest, PeoplesNumbersAndDatesAreReadAsTheirFileTells) {
    // `cells` has the rows of the column with "|" between them, and `shown` has what is stored, in
    // the same form.
    struct Case {
        std::string_view cells;
        std::string_view shown;
        std::string_view unclear = "";  // the cell of which people are asked
    };
    // The notation below counts only where the column leaves a doubt. 12.500 and 9.800 could be
    // either, so people are asked, and the import reads 12500. With 1.234,56 beside it the comma
    // is settled, and with 12.5 the point is, both without a question. 12/31/2026 shows that the
    // month comes first, against the notation. A currency goes if the whole column has the same
    // one, but codes such as CAD-1001 and numbers with a leading 0 stay texts.
    constexpr Case kCases[] = {
        {"12,50|7", "12.5|7"},
        {"12.500|9.800", "12500|9800", "12.500"},
        {"12.500|1.234,56", "12500|1234.56"},
        {"12.500|12.5", "12.5|12.5"},
        {"0.125|2.250", "0.125|2.25"},
        {"1,234,567|-1,234", "1234567|-1234"},
        {"1\u00A0234,5|1\u202F234|1'234", "1234.5|1234|1234"},
        {"12.5|12,5", "12.5|12,5"},  // nobody writes both in one column
        {"¥2,560.00|-¥12.00| ¥ -   |(¥1,000.50)", "2560|-12|0|-1000.5"},
        {"1.200,50 €|-3 €", "1200.5|-3"},
        {"R$ 1.500|R$ 20", "1500|20", "R$ 1.500"},
        {"USD 5|5 USD", "5|5"},
        {"CAD-1001|CAD-1002", "CAD-1001|CAD-1002"},
        {"CAD-1001|CAD1002", "CAD-1001|CAD1002"},
        {"COP 26|COP 27", "COP 26|COP 27"},
        {"CAD 1001|CAD 1002", "CAD 1001|CAD 1002"},
        {"COP 26.000|COP 900", "26000|900", "COP 26.000"},
        {"$100|€100", "$100|€100"},
        {"$100|100", "$100|100"},
        {"TOP 10|TOP 20", "TOP 10|TOP 20"},
        {"01067|10115", "01067|10115"},
        {"612 345 678|612 345 679", "612 345 678|612 345 679"},
        {"192.168.178.101|192.168.178.102", "192.168.178.101|192.168.178.102"},
        {"31.12.2026|1.2.2026", "2026-12-31T00:00:00Z|2026-02-01T00:00:00Z"},
        {"2/3/2026|3/4/2026 14:30", "2026-03-02T00:00:00Z|2026-04-03T14:30:00Z", "2/3/2026"},
        {"2/3/2026|12/31/2026 2:30\u202FPM", "2026-02-03T00:00:00Z|2026-12-31T14:30:00Z"},
        {"2026年3月2日|2026年12月31日 14:30", "2026-03-02T00:00:00Z|2026-12-31T14:30:00Z"},
        {"2026-03-02T09:05:00+01:00", "2026-03-02T09:05:00+01:00"},
        {"31/2/2026", "31/2/2026"},
        {"NO|NO", "NO|NO"},  // customers in Norway
        {"NO|YES", "0|1"},
        {"1E5|2E7", "1E5|2E7"},  // codes
        {"1E+05|1.5e3", "100000|1500"},
    };
    const Notation notation{.decimal = ",", .dates = "day"};
    for (const auto& [cells, shown, unclear] : kCases) {
        // The quotation marks keep a comma within its cell. Each "|" then closes one cell and
        // begins the next line, so "12.5|12,5" becomes two rows of one column.
        std::string csv = "c\n\"" + std::string(cells) + "\"\n";
        boost::replace_all(csv, "|", "\"\n\"");
        const Sheet sheet = ReadCsv(csv);
        const auto uid = Create({});
        std::string asked;
        tables_->Write("p", uid, [&](OpenDataTable& table) {
            asked.clear();  // it may run again
            // The table has no columns yet, so the cells alone decide the type of `c`.
            for (const ImportQuestion& question : AskForNotation(table, sheet, notation)) asked += question.cell;
            ImportDataTableRows(table, sheet, false, notation);
        });
        std::string stored;
        // Rows come newest first. Each one is put in front of the others, which gives the order of
        // the file again.
        for (const json::Object& row : Page(uid).rows)
            stored = std::string(row.at("c").as_string()) + (stored.empty() ? "" : "|") + stored;
        EXPECT_EQ(stored, shown) << cells;
        EXPECT_EQ(asked, unclear) << cells;
    }
}

TEST(AskForEncoding, ShowsWhatTellsTheReadingsApart) {
    // This is valid UTF-8, so there is nothing to ask.
    EXPECT_FALSE(AskForEncoding("name\nPère\n"));
    // The byte FC is "ü" in windows-1252 and in windows-1250, so the readings agree and no
    // question is needed.
    EXPECT_FALSE(AskForEncoding("name\nM\xFCller\n"));
    const std::string before(100, 'x');
    // E9 is "é" in both encodings and would tell nobody anything. Only E8 differs, "è" in one and
    // "č" in the other, so the question has to show Père and not José.
    const auto question = AskForEncoding("name\nJos\xE9\nZo\xE9\n" + before + ",P\xE8re\nRen\xE9\n");
    ASSERT_TRUE(question);
    std::string meanings;
    for (const auto& [encoding, meaning] : question->answers) meanings += encoding + "=" + meaning + " ";
    // Of the hundred characters before the name, 38 are shown, so that a long line doesn't hide
    // the place that matters.
    const std::string piece(38, 'x');
    EXPECT_EQ(meanings, fmt::format("windows-1252={0},Père windows-1250={0},Pčre ", piece));
}

TEST_P(DataTablesTest, AColumnThatTellsHowItsFileIsWrittenSpeaksForTheOthers) {
    const auto uid = Create({"price:number", "day:datetime", "code:string"});
    // The opposite of what the first file shows, so the result tells which of the two has won.
    const Notation notation{.decimal = ".", .dates = "month"};
    const auto import = [&](std::string_view csv) {
        std::string asked;
        tables_->Write("p", uid, [&](OpenDataTable& table) {
            asked.clear();
            for (const ImportQuestion& question : AskForNotation(table, ReadCsv(csv), notation))
                asked += json::Text(json::ToValue(question));
            // Every import overwrites, so a later check sees the rows of one file only.
            ImportDataTableRows(table, ReadCsv(csv), true, notation);
        });
        return asked;
    };
    // 1,5 in `sum` can only have a decimal comma, and 31/12/2026 can only begin with the day. That
    // settles 12.500 as 12500 and 2/3/2026 as 2 March. `code` is a column of texts, so its 1.234
    // stays as it is.
    EXPECT_EQ(import("price;day;code;sum;until\n12.500;2/3/2026;1.234;1,5;31/12/2026\n"), "");
    EXPECT_EQ(Rows(uid), R"([{"id":1,"price":"12500","day":"2026-03-02T00:00:00Z","code":"1.234","sum":"1.5",)"
                         R"("until":"2026-12-31T00:00:00Z"}])");
    // A 3 says nothing about the decimal sign, so the question comes, with the meaning of each
    // answer.
    EXPECT_EQ(import("price;sum\n12.500;3\n"),
              R"({"member":"decimal","column":"price","cell":"12.500",)"
              R"("answers":[{"value":".","meaning":"12.500"},{"value":",","meaning":"12500"}]})");
    // `price` is a number in the table already, so the cell is refused; a new column would become
    // one of texts.
    EXPECT_EQ(FailureOf([&] { import("price\nCAD-1001\n"); }), "line 2: column 'price': 'CAD-1001' is no number");
    // A version, or a day without its year, doesn't tell how an amount is written.
    const Notation german{.decimal = ",", .dates = "day"};
    tables_->Write("p", uid, [&](OpenDataTable& table) {
        const Sheet sheet = ReadCsv("price;version\n12.500;2.5\n");
        // The question is about `price`: the 2.5 beside it doesn't answer it.
        EXPECT_EQ(AskForNotation(table, sheet, german).size(), 1U);
        ImportDataTableRows(table, sheet, true, german);
    });
    // The id is 3, because the second import made row 2 and the third was refused. Clearing a
    // table doesn't begin its ids anew.
    EXPECT_EQ(Rows(uid),
              R"([{"id":3,"price":"12500","day":null,"code":null,"sum":null,"until":null,"version":"2.5"}])");
    // As workflows write files, and spreadsheets where the comma isn't the decimal sign.
    tables_->Read("p", uid, [&](const OpenDataTable& table) {
        // The comma separates the cells here, so the point is offered first although the notation
        // has a decimal comma.
        const auto questions = AskForNotation(table, ReadCsv("price,sum\n12.500,3\n"), german);
        ASSERT_EQ(questions.size(), 1U);
        EXPECT_EQ(questions[0].answers[0].value, ".");
    });
}

TEST_P(DataTablesTest, AnImportNamesTheCellThatItRefuses) {
    const auto uid = Create({"mail:string!", "age:number", "born:datetime"});
    Add(uid, R"({"mail": "ada"})");
    const std::pair<std::string_view, std::string_view> cases[] = {
        {"mail,age\n\n\"b\nc\",1\nbob,n/a\n", "line 5: column 'age': 'n/a' is no number"},
        {"mail,born\nbob,2/3/2026\n", "line 2: column 'born': '2/3/2026' isn't written like 2026-01-31 18:00:00"},
        {"mail\nbob\nada\n", "line 3: column 'mail' is unique, and another row has this value already"},
    };
    for (const auto& [content, wanted] : cases) try {
            Import(uid, content);
            ADD_FAILURE() << content;
        } catch (const base::Failure& failure) {
            EXPECT_EQ(failure.what(), wanted);
            // The reason has to carry the refused value by itself, beside the message that quotes
            // it.
            EXPECT_FALSE(failure.Why().values.at("value").empty());
        }
    // Rows that came before the refused cell in the same file are gone too.
    EXPECT_EQ(Rows(uid), R"([{"id":1,"mail":"ada","age":null,"born":null}])");
}

TEST_P(DataTablesTest, AnyTextMayNameAnImportedColumn) {
    const auto uid = Create({});
    // These headings would end a quoted name, begin another statement, break the line or pass for
    // a parameter if they got into a statement as they are. In the file, a doubled quotation mark
    // is a single one.
    Import(uid, "\"a\"\"; drop table data_table_meta; --\",\"two\nlines\",`x`,?1,名\na,b,c,d,e\n");
    const auto columns = tables_->GetDataTable("p", uid).value().Columns();
    ASSERT_EQ(columns.size(), 5u);
    EXPECT_EQ(Page(uid, R"([{"column":"two\nlines","operator":"equals","value":"b"}])").total, 1);
    // Each name goes through an update and a deletion, so every statement that contains it is
    // tried.
    tables_->Write("p", uid, [&](OpenDataTable& table) {
        for (const DataTableColumn& column : columns) {
            table.UpdateDataTableRow(1, {{column.name, "new"}});
            table.DeleteDataTableColumn(column.name);
        }
    });
    EXPECT_EQ(Rows(uid), R"([{"id":1}])");
}

TEST_P(DataTablesTest, AStepIsDoneOnceEvenIfItIsRepeatedAfterARestart) {
    const auto uid = Create({"a:string"});
    // The result is the id of the added row, so a step that is done twice would give another
    // number.
    const auto step = [&](const std::string& name) {
        return json::Text(tables_->WriteOnce(
            name, "p", uid, [](OpenDataTable& table) { return json::Value(table.AddDataTableRow({})); }));
    };
    EXPECT_EQ(step("run#1"), "1");
    // After this the result can only come from the database.
    Open();
    EXPECT_EQ(step("run#1"), "1");
    EXPECT_EQ(step("run#2"), "2");
    tables_->ForgetStep("p", "run#1");
    // The table isn't in project "q", so the write fails before its empty work could be called.
    // The note that run#1 can be forgotten has to survive this.
    EXPECT_NE(FailureOf([&] { tables_->WriteOnce("run#4", "q", uid, {}); }), "");
    // This write deletes the row of run#1, so that the step counts as new below and adds row 4.
    EXPECT_EQ(step("run#3"), "3");
    EXPECT_EQ(step("run#1"), "4");
}

TEST_P(DataTablesTest, AStepWaitsWhileTheFileCannotBeUsedUnlessItIsDamaged) {
    if (IsShared()) GTEST_SKIP() << "there the main database decides";
    const auto uid = Create({"a:string"});
    const auto add = [](OpenDataTable& table) { return json::Value(table.AddDataTableRow({})); };
    // The step of a run is allowed to wait and gets the outage itself, while the ordinary write
    // gets an error for its caller.
    const auto failures = [&] {
        return std::pair(FailureOf([&] { tables_->WriteOnce("run#1", "p", uid, add); }),
                         FailureOf([&] { tables_->Write("p", uid, add); }));
    };
    // Closes the file, so that SQLite removes its log and the name is free.
    tables_.reset();
    const std::filesystem::path log = File().native() + "-wal";
    // A directory in place of the log keeps SQLite from using the file, without harm to the file
    // itself.
    std::filesystem::create_directory(log);
    Open();
    const std::string waits(storage::kUnavailable);
    const std::string fails = "database not available";
    EXPECT_EQ(failures(), std::pair(waits, fails));
    std::filesystem::remove(log);
    // The same object works as soon as the obstacle is gone: a failed opening isn't remembered.
    EXPECT_EQ(failures(), std::pair(std::string(), std::string()));

    tables_.reset();
    // The file no longer begins like one of SQLite, so it counts as damaged. Waiting wouldn't
    // help, and the step fails like the ordinary write.
    std::ofstream(File()) << std::string(4096, 'x');
    Open();
    EXPECT_EQ(failures(), std::pair(fails, fails));
}

// Each process of a cluster may have tables from a time when they weren't shared.
TEST_P(DataTablesTest, TheTablesInAFileMoveToTheClusterOnce) {
    if (!IsShared()) GTEST_SKIP() << "there they stay";
    // Made without databases, so it keeps working on the file while tables_ works on the cluster.
    DataTables alone(File());
    const auto uid = alone.CreateDataTable("p", "ann", "Old", {{"name", "string", true}, {"at", "datetime"}});
    const auto gone = alone.CreateDataTable("p", "ann", "Gone", {});
    alone.Write("p", uid, [](OpenDataTable& table) {
        for (const char* name : {"a", "b", "c", "d"})
            table.AddDataTableRow({{"name", name}, {"at", "2026-03-02 09:05+01:00"}});
        // Row 4 is the last one, so the highest id that was used is no longer to be seen in the
        // rows. The move has to carry it over.
        table.DeleteDataTableRows({2, 4});
    });
    // Whole rows with their times, since the move must not count as a change.
    const std::string times = json::Text(json::ToValue(
        alone.Read("p", uid, [](OpenDataTable& table) { return table.GetDataTableRows(9, 0, {}).rows; })));

    std::vector<std::jthread> starts;
    // Three processes find the same file at the same moment, and the tables must arrive once.
    for (int process = 0; process < 3; ++process) starts.emplace_back([this] { MakeTables()->Open(); });
    // Destroying the threads waits for their ends.
    starts.clear();
    EXPECT_EQ(tables_->GetDataTableList("p", "", 0, 0).total, 2);
    EXPECT_EQ(json::Text(json::ToValue(Page(uid).rows)), times);
    EXPECT_EQ(Page(uid).total, 2);
    EXPECT_EQ(Add(uid, "{}"), 5) << "ids of deleted rows must not come back";
    EXPECT_NE(FailureOf([&] { Add(uid, R"({"name": "a"})"); }), "");

    // From now on the file has a table that the cluster has deleted, and the next start must not
    // bring it back.
    tables_->DeleteDataTable("p", gone);
    Open();
    EXPECT_EQ(tables_->GetDataTableList("p", "", 0, 0).total, 1) << "a deleted table came back";
    EXPECT_EQ(Page(uid).total, 3);
    EXPECT_TRUE(alone.GetDataTable("p", gone)) << "the file has changed";

    // A single server of an earlier version went back to the file.
    EXPECT_TRUE(DataTables::HasShared(databases_->Main()));
    // Gives what a start writes to the standard error stream, which is where it tells of tables
    // that it leaves alone.
    const auto log_of_start = [&] {
        testing::internal::CaptureStderr();
        MakeTables()->Open();
        return testing::internal::GetCapturedStderr();
    };
    EXPECT_EQ(log_of_start(), "");
    // `Old` has moved already, so this change stays in the file and the log names the table. The
    // table that is made next has never moved, so it still does.
    alone.Write("p", uid, [](OpenDataTable& table) { table.UpdateDataTableRow(1, {{"name", "late"}}); });
    const auto late = alone.CreateDataTable("p", "ann", "Late", {});
    EXPECT_NE(log_of_start().find("in Old (" + uid + ")"), std::string::npos);
    EXPECT_TRUE(tables_->GetDataTable("p", late));
    // The cluster has rows 1, 3 and 5, and the file still has its two: neither has overwritten the
    // other.
    EXPECT_EQ(Page(uid).total, 3);
    EXPECT_EQ(alone.Read("p", uid, [](OpenDataTable& table) { return table.GetDataTableRows(9, 0, {}).total; }), 2);
}

// MySQL commits each definition by itself.
TEST_P(DataTablesTest, WhatAKillLeavesOfADefinitionGoes) {
    if (!IsShared()) GTEST_SKIP() << "there a transaction undoes it";
    const auto uid = Create({"a:string!", "b:number"});
    Add(uid, R"({"a": "x", "b": 1})");
    // Goes past DataTables, so a test can leave behind what a killed process would.
    const auto define = [&](const std::string& sql) {
        databases_->Main().Write([&](storage::Connection& connection) { connection.Execute(sql); });
    };
    // `of` is the rest of the statement: a table of information_schema and its condition.
    const auto count = [&](const std::string& of) {
        return databases_->Main().Read([&](storage::Connection& connection) {
            return connection.Value<std::int64_t>("select count(*) from information_schema." + of).value();
        });
    };
    const std::string columns = fmt::format("columns where table_schema=database() and table_name='dt_{}'", uid);
    const std::string tables = "tables where table_schema=database() and table_name like 'dt!_%' escape '!'";
    // A column was deleted, another one not yet described; a table was deleted.
    define(fmt::format("alter table dt_{} add column c7 longtext default 'old', add column c8 double", uid));
    // It looks like a table of rows but has no description, as after a deletion that was cut off.
    define(fmt::format("create table dt_gone like dt_{}", uid));
    // Its name fits the pattern too, but it has other columns, and it must stay to the end.
    define("create table dt_of_others (id int)");

    tables_->Write("p", uid, [](OpenDataTable& table) { table.AddDataTableColumn({"c", "string"}); });
    EXPECT_EQ(Rows(uid), R"([{"id":1,"a":"x","b":"1","c":null}])");
    // Three columns of the table itself, then a, b and c, and one more that goes together with the
    // unique `a`, as the next count shows. The leftover c7 and c8 are gone.
    EXPECT_EQ(count(columns), 3 + 3 + 1);
    tables_->Write("p", uid, [](OpenDataTable& table) { table.DeleteDataTableColumn("a"); });
    EXPECT_EQ(count(columns), 3 + 2);
    // `more` is a new column, and the "x" for the number `b` then makes the write fail.
    EXPECT_NE(FailureOf([&] { Import(uid, "b,more\nx,1\n"); }), "");
    EXPECT_EQ(count(columns), 3 + 2) << "a failed write left its columns";
    // Writes leave dt_gone alone, so there are still three: the table itself, dt_gone and
    // dt_of_others.
    EXPECT_EQ(count(tables), 3);
    Open();
    // The fixture's Open only makes the object. This call does the opening, which drops dt_gone.
    tables_->Open();
    EXPECT_EQ(count(tables), 2);
    EXPECT_EQ(Rows(uid), R"([{"id":1,"b":"1","c":null}])");
}

TEST_P(DataTablesTest, OtherAccountsCannotReadTheFiles) {
    if (IsShared()) GTEST_SKIP() << "there are none";
    // Makes the file. SQLite keeps the other two only while the database is open, so tables_ has
    // to stay as it is.
    Create({});
    for (const char* name : {"data_tables.db", "data_tables.db-wal", "data_tables.db-shm"}) {
        struct stat found {};
        ASSERT_EQ(stat((home_->Folder() / name).c_str(), &found), 0) << name;
        // 0600 lets the owner read and write and nobody else; the mask takes away the bits that
        // tell the kind of file.
        EXPECT_EQ(found.st_mode & 0777, 0600u) << name;
    }
}

}  // namespace
}  // namespace workspace
