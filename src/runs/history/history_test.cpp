/*
 * Tests the lists, the word search and the purge of stored runs, the log of fast runs, and date
 * ranges. `HistoryTest` writes rows straight into the tables and mostly reads them back through
 * `History`. It steps the search index by hand, so that results don't depend on a background
 * thread, and `Close` and `Open` act as a restart on the same files. The tests of the log need no
 * stored runs: two logs on one cache in memory take the parts of two processes.
 */
#include "runs/history/history.h"

#include <fmt/format.h>
#include <gtest/gtest.h>

#include <fstream>

#include "accounts/schema.h"
#include "runs/history/date_range.h"
#include "runs/history/fast_log.h"
#include "runs/history/purge.h"
#include "runs/history/search_index.h"
#include "runs/history/summaries.h"
#include "runs/live/search_text.h"
#include "runs/records/app_inst.h"
#include "runs/records/execution_rows.h"
#include "runs/records/local_variable.h"
#include "runs/records/status.h"
#include "runs/records/sub_execution.h"
#include "runs/schema.h"
#include "state/locks.h"
#include "storage/test_database.h"
#include "workflows/document/test_types.h"
#include "workflows/schema.h"

namespace runs {
namespace {

using Kind = storage::TestDatabase::Kind;

const std::string kProject = "0b4f9d0c-6c1c-4c43-93cc-3cbd3b6ff2b1";
const std::string kOther = "77c4f1de-18f5-4b2b-8f3c-1f2a3b4c5d6e";
const std::string kDocument = R"({"apps":[{"instId":"a","name":"a","template":"do-nothing"}]})";

// Rows of runs as the engine leaves them, without an engine.
class HistoryTest : public testing::TestWithParam<Kind> {
protected:
    void SetUp() override {
        if (GetParam() == Kind::Mysql && !storage::TestDatabase::HasMysql())
            GTEST_SKIP() << storage::TestDatabase::kHowTo;
        home_.emplace(GetParam());
        Open();
    }

    // Also called after `Close`, by tests that have changed the files in between. The order
    // matters, since each object is built from those before it.
    void Open() {
        databases.emplace(home_->Open());
        for (const auto& tables : {accounts::Tables(), workflows::Tables(), Tables()})
            databases->Main().Prepare(tables);
        workflows.emplace(*databases);
        definitions.emplace(*workflows, workflows::TestTypes());
        index.emplace(*databases, *definitions);
    }
    // Lets go in the reverse order of `Open`. Files may be removed or replaced only after this.
    void Close() {
        index.reset();
        definitions.reset();
        workflows.reset();
        databases.reset();
    }

    // Fills in what a test leaves out and stores one node instance with the run, so the rows of
    // `app_inst` can be counted as well. Uids go up with each call. Callers go on with the
    // returned row, which has the uid.
    Execution Add(Execution run) {
        run.uid = std::to_string(438'000'000'000'000'000 + ++count);
        if (run.project.empty()) run.project = kProject;
        run.engine = kStandard;
        if (run.apps.empty()) run.apps = kDocument;
        databases->Main().Write([&](storage::Connection& connection) {
            connection.Insert(run);
            AppInst instance{.executionUid = run.uid, .nodeId = "a", .apps = "{}"};
            connection.Insert(instance);
        });
        return run;
    }
    // Changes only the row. The search index isn't told, which some tests rely on.
    void SetStatus(const Execution& run, std::string_view status) {
        databases->Main().Write([&](storage::Connection& connection) {
            connection.Update<Execution>("status=? where id=?", status, run.id);
        });
    }
    void Index() {  // on MySQL there is none
        while (GetParam() == Kind::Sqlite && index->Step()) {
        }
    }

    // Puts the total before the names of the page, so one comparison covers both: "4: c b" is a
    // page of two out of four matches.
    std::string Names(const ExecutionFilter& filter) {
        const auto page = History(*databases).GetExecutionList(filter);
        std::string names = std::to_string(page.total) + ":";
        for (const ListedExecution& run : page.list) names += " " + run.name;
        return names;
    }
    std::int64_t Count(const std::string& table) {
        return databases->Main().Read([&](storage::Connection& connection) {
            return connection.Value<std::int64_t>("select count(*) from " + table).value();
        });
    }

    // Declared first and so destroyed last, after the databases that use its files.
    std::optional<storage::TestDatabase> home_;

public:
    std::optional<storage::Databases> databases;
    std::optional<workflows::Workflows> workflows;
    std::optional<workflows::Definitions> definitions;
    std::optional<SearchIndex> index;
    int count = 0;
};

TEST_P(HistoryTest, ListsAreNarrowedAndPaged) {
    Add({.workflowId = 1, .name = "a", .status = "done", .startAt = "2025-03-09 10:00:00.000"});
    Add({.workflowId = 2, .name = "b", .status = "error", .startAt = "2025-03-09 11:00:00.000"});
    Add({.workflowId = 1, .name = "c", .status = "error", .startAt = "2025-03-09 12:00:00.000"});
    Add({.workflowId = 1, .name = "foreign", .project = kOther, .status = "done"});
    // Has no start time, yet comes first in the lists because it was added last.
    Add({.workflowId = 1, .name = "d", .status = "todo"});

    EXPECT_EQ(Names({.project = kProject}), "4: d c b a");
    // Skips d and takes the next two. The total still counts all matches, not just those on the
    // page.
    EXPECT_EQ(Names({.project = kProject, .limit = 2, .offset = 1}), "4: c b");
    EXPECT_EQ(Names({.project = kProject, .offset = 9}), "4:");
    EXPECT_EQ(Names({.project = kProject, .status = "error"}), "2: c b");
    EXPECT_EQ(Names({.project = kProject, .status = "error", .with = {.workflowId = 1}}), "1: c");
    EXPECT_EQ(Names({.project = kProject, .with = {.workflowId = 1}, .limit = 1, .offset = 1}), "3: c");
    // A negative workflow id means the same as 0, all workflows.
    EXPECT_EQ(Names({.project = kProject, .with = {.workflowId = -1}}), "4: d c b a");
    // Pasted into the SQL, this text would match every run. As a plain value it matches no status.
    EXPECT_EQ(Names({.project = kProject, .status = "' or 1=1 --"}), "0:");
    EXPECT_EQ(Names({.project = ""}), "0:");
}

TEST_P(HistoryTest, TimesNarrowTheListByTheStoredStart) {
    const auto ago = [](std::chrono::minutes age) { return base::TimeText(base::Now() - age); };
    using namespace std::chrono_literals;
    Add({.name = "old", .status = "done", .startAt = ago(30min)});
    Add({.name = "new", .status = "done", .startAt = ago(10min)});
    Add({.name = "waiting", .status = "todo"});
    EXPECT_EQ(Names({.project = kProject, .period = {.from = ago(20min)}}), "1: new");
    // A run that hasn't started counts as earlier than any bound. An upper bound alone takes it
    // in, and the lower bound above leaves it out.
    EXPECT_EQ(Names({.project = kProject, .period = {.to = ago(20min)}}), "2: waiting old");
    EXPECT_EQ(Names({.project = kProject, .period = {ago(40min), ago(5min)}}), "2: new old");
    // The period ends before it begins, so nothing matches.
    EXPECT_EQ(Names({.project = kProject, .period = {ago(40min), ago(50min)}}), "0:");
}

TEST_P(HistoryTest, RunsOfAnHourThatTheClockRepeatsAreToldApart) {
    // Clocks in Berlin go back from 3:00 to 2:00 on this day, so 2:30 comes twice. The stored
    // texts are the same for both runs and only the uids differ, so these have to decide which
    // 2:30 is meant.
    setenv("TZ", "Europe/Berlin", 1);
    tzset();
    for (const char* accepted : {"504934638288896000", "504949737783296000"}) {
        Execution run{.uid = accepted, .project = kProject, .status = "done"};
        run.startAt = "2026-10-25 02:30:00.000";
        run.endAt = "2026-10-25 02:40:00.000";
        databases->Main().Write([&](storage::Connection& connection) { connection.Insert(run); });
    }
    std::vector<std::string> times;
    for (const ListedExecution& run : History(*databases).GetExecutionList({.project = kProject}).list) {
        times.push_back(base::Rfc3339(run.startAt));
        times.push_back(base::Rfc3339(run.endAt));
    }
    // The texts above have been made by now. They depend on the time zone, so it can't be taken
    // back any sooner.
    unsetenv("TZ");
    tzset();
    // Newest first: the second 2:30, in winter time, comes before the first, in summer time.
    EXPECT_EQ(times, (std::vector<std::string>{"2026-10-25T02:30:00.000+01:00", "2026-10-25T02:40:00.000+01:00",
                                               "2026-10-25T02:30:00.000+02:00", "2026-10-25T02:40:00.000+02:00"}));
}

TEST_P(HistoryTest, WordsFindRuns) {
    if (GetParam() == Kind::Mysql) {  // without an index, any part of the text counts
        Add({.name = "Orders", .status = "done", .searchText = "Orders done Aachen"});
        EXPECT_EQ(Names({.project = kProject, .keyword = "ache"}), "1: Orders");
        // Case and order of the words don't matter, but each has to be there.
        EXPECT_EQ(Names({.project = kProject, .keyword = "DONE aachen"}), "1: Orders");
        Add({.name = "Travels", .status = "done", .searchText = "Zürich, then Paris at 100% of_course"});
        // In a LIKE pattern "_" and "%" are wildcards: "o_d" would match "Ord" in "Orders", and
        // "0%f" would match "00% of". Both must stand for themselves here, so they find nothing,
        // while "100%" and "of_c" are really in the text.
        for (const auto& [keyword, expected] : {std::pair("Berlin", "0:"),
                                                {"zurich", "1: Travels"},
                                                {"PARIS*", "1: Travels"},
                                                {"o_d", "0:"},
                                                {"0%f", "0:"},
                                                {"!?", "0:"},
                                                {"100%", "1: Travels"},
                                                {"of_c", "1: Travels"}})
            EXPECT_EQ(Names({.project = kProject, .keyword = keyword}), expected) << keyword;
        return;
    }
    Add({.workflowId = 1, .name = "Orders", .status = "done", .triggerData = R"({"city":"Aachen","order":1234567})"});
    // Still open when the index passes it, so the searches below miss it until it has ended.
    const Execution open = Add({.workflowId = 2, .name = "Later", .status = "doing", .triggerData = R"(["Aachen"])"});
    Add({.name = "Foreign", .project = kOther, .status = "done", .triggerData = R"(["Aachen"])"});
    Index();
    // The beginning of a word is enough.
    EXPECT_EQ(Names({.project = kProject, .keyword = "aach"}), "1: Orders");
    EXPECT_EQ(Names({.project = kProject, .keyword = "\"aachen\" 1234567"}), "1: Orders");
    // Part of "Aachen", but not its beginning, so the index doesn't find it.
    EXPECT_EQ(Names({.project = kProject, .keyword = "chen"}), "0:");
    EXPECT_EQ(Names({.project = kProject, .keyword = "!?"}), "0:");
    // Nothing is left of this keyword once its quotes are removed, so both runs of the project are
    // listed, the open one too.
    EXPECT_EQ(Names({.project = kProject, .keyword = "\"\""}), "2: Later Orders");

    // A run that ended after its row was passed comes with the next step.
    SetStatus(open, "done");
    // The index has already gone past this row, so it has to be told that the run ended.
    auto run = std::make_shared<runs::Run>(open, definitions->Get(open.apps));
    index->Closed(*run);
    Index();
    EXPECT_EQ(Names({.project = kProject, .keyword = "aachen"}), "2: Later Orders");
    EXPECT_EQ(Names({.project = kProject, .with = {.workflowId = 2}, .keyword = "aachen"}), "1: Later");
    EXPECT_EQ(Names({.project = kProject, .status = "error", .keyword = "aachen"}), "0:");
    // `moreStatus` widens the choice: a run may have any of the three.
    EXPECT_EQ(Names({.project = kProject, .status = "error", .keyword = "aachen", .moreStatus = {"stop", "done"}}),
              "2: Later Orders");
}

TEST_P(HistoryTest, WordsWithoutBlanksFindRuns) {
    // An earlier version's text, in which such characters stay together.
    const Execution old = Add({.name = "Old", .status = "done", .searchText = "Old 订单已创建"});
    InsertExecutionFTS(databases->Main(), ReadSearchEntries(databases->Main(), {old.id}));
    Add({.name = "New", .status = "done", .triggerData = R"(["新订单已创建"])"});
    // The same characters in reverse order, which must not count as a match.
    Add({.name = "Other", .status = "done", .triggerData = R"(["单订"])"});
    // MySQL has no index to step and searches the stored text, so there a second "New" with such a
    // text stands in. The first one has none and isn't found, which leaves the expected result the
    // same for both databases.
    if (GetParam() != Kind::Mysql) Index();
    else Add({.name = "New", .status = "done", .searchText = "新订单已创建"});
    EXPECT_EQ(Names({.project = kProject, .keyword = "订单"}), "2: New Old");
}

TEST_P(HistoryTest, WordsFindRunsWhicheverWayTheirAccentsAreWritten) {
    // Writes the umlaut as a letter and a combining mark, and the Korean syllables as separate
    // letters. The keywords below come in this form and in the composed one, and both must find
    // the run.
    const std::string from_mac = "Zu\u0308rich \u1112\u1161\u11ab\u1100\u116e\u11a8";
    const bool is_mysql = GetParam() == Kind::Mysql;
    Add({.name = "Travels",
         .status = "done",
         .triggerData = json::Text(json::Array{json::Value(from_mac)}),
         .searchText = is_mysql ? "Zürich 한국" : ""});
    if (!is_mysql) Index();
    for (const std::string keyword : {"zürich", "한국", "zu\u0308rich", "\u1112\u1161\u11ab\u1100\u116e\u11a8"})
        EXPECT_EQ(Names({.project = kProject, .keyword = keyword}), "1: Travels") << keyword;
}

TEST_P(HistoryTest, SearchTextsThatACrashPreventedFollowAtTheNextStart) {
    if (GetParam() == Kind::Mysql) GTEST_SKIP() << "the index follows some seconds later there";
    const Execution open = Add({.name = "Open", .status = "doing"});
    Add({.name = "Written", .status = "done"});
    Index();
    // The index passed this row while the run was open, and nothing tells it of the change, so
    // only a new start can find it.
    SetStatus(open, "done");  // without a notification
    Add({.name = "Missed", .status = "done"});
    Add({.name = "Ended", .status = "done", .searchText = "Ended"});  // its closing save has written the text
    // A new object knows nothing that the old one held in memory, as after a crash.
    index.emplace(*databases, *definitions);
    Index();
    // A total of 1 also shows that no run was entered twice.
    for (const std::string name : {"Open", "Written", "Missed", "Ended"})
        EXPECT_EQ(Names({.project = kProject, .keyword = name}), "1: " + name);
}

TEST_P(HistoryTest, AnIndexThatDoesntFitItsDatabaseIsMadeAnew) {
    if (GetParam() == Kind::Mysql) GTEST_SKIP() << "it has no such index";
    const auto remove = [&](const std::string& name) {
        // SQLite keeps recent writes in the "-wal" file. One left over from the old database must
        // not meet the restored one.
        for (const char* suffix : {"", "-wal", "-shm"}) std::filesystem::remove(home_->Folder() / (name + suffix));
    };
    Add({.name = "First", .status = "done"});
    Add({.name = "Waits", .status = "doing"});
    Index();
    // Backs the database up, makes a change, and puts the backup in its place. The index's file
    // isn't restored, so it still reflects the change while the database doesn't.
    const auto restore_after = [&](const std::function<void()>& change) {
        const std::filesystem::path backup = home_->Folder() / "backup";
        databases->Main().BackUp(backup);
        change();
        Close();
        remove("test.db");
        std::filesystem::rename(backup, home_->File());
        Open();
    };
    restore_after([&] {
        // After the restore this run is in the index but no longer in the database.
        Add({.name = "Lost", .status = "done"});
        Index();
    });
    Add({.name = "Next", .status = "done"});  // its row has the number of the lost one
    // "lost" must find nothing although a new run now has its row number, and each of the others
    // must be found exactly once.
    const auto expect_all = [&](const std::string& when) {
        Index();
        for (const auto& [keyword, names] : {std::pair("first", "1: First"), {"lost", "0:"}, {"next", "1: Next"}})
            EXPECT_EQ(Names({.project = kProject, .keyword = keyword}), names) << when;
    };
    expect_all("after a restore");

    // The opposite case: the purge takes "First" out of the index too, and then the restore brings
    // back its row alone. The index has to take it in again.
    restore_after([&] {
        databases->Main().Write([](storage::Connection& connection) {
            connection.Execute("update execution set create_at=? where name='First'",
                               base::Now() - std::chrono::days(9));
        });
        Purge(*databases).DeleteExecutionByDays(kProject, "7");
        EXPECT_EQ(Names({.project = kProject, .keyword = "first"}), "0:");
    });
    expect_all("with runs that were deleted after the backup");

    Close();
    remove("test_search.db");
    Open();
    expect_all("without the index's file");

    Close();
    const std::filesystem::path file = home_->Folder() / "test_search.db";
    // Leaves the first 4,096 bytes with SQLite's header and overwrites the rest. Opening for both
    // reading and writing keeps the old content, where writing alone would empty the file.
    std::fstream(file, std::ios::in | std::ios::out).seekp(4096) << std::string(file_size(file) - 4096, 'x');
    Open();
    expect_all("after damage");
}

TEST_P(HistoryTest, OldRunsGoWithAllThatBelongsToThem) {
    // Moves the creation time back, as if the run had been accepted that many days ago.
    const auto age = [&](const Execution& run, int days) {
        databases->Main().Write([&](storage::Connection& connection) {
            connection.Execute("update execution set create_at=? where id=?", base::Now() - std::chrono::days(days),
                               run.id);
        });
    };
    // Has the lowest id but a recent creation time, so a purge that took the order of ids for the
    // order of age would go wrong here.
    Add({.name = "First", .status = "done"});  // and then the clock was wrong for a while
    for (int run = 0; run < 250; ++run) age(Add({.name = "Old", .status = run % 2 ? "done" : "error"}), 8);
    const Execution parent = Add({.name = "Old", .status = "stop"});
    age(parent, 8);
    std::string words;  // more than all others have together
    for (int number = 0; number < 10'000; ++number) words += " old" + std::to_string(number);
    const Execution late = Add({.name = "Old", .status = "done", .searchText = words});
    age(late, 8);
    age(Add({.name = "Waits", .status = "doing"}), 8);
    age(Add({.name = "Foreign", .project = kOther, .status = "done"}), 8);
    // The old parent and the new run each get a variable and a link. Only those of the new run may
    // be left in the end.
    for (const std::string& uid : {parent.uid, Add({.name = "New", .status = "done"}).uid})
        databases->Main().Write([&](storage::Connection& connection) {
            LocalVariableInst variable{.executionUid = uid};
            connection.Insert(variable);
            SubExecution link{.pUid = uid};
            connection.Insert(link);
        });
    Index();
    // As if the index had yet to come to it.
    DeleteExecutionFTS(databases->Main(), ReadSearchEntries(databases->Main(), {late.id}));

    Purge purge(*databases);
    // Not a number of days, so nothing is deleted.
    purge.DeleteExecutionByDays(kProject, "many");
    // First, 250 old ones, the parent, the late one, Waits, Foreign and New make 256.
    EXPECT_EQ(Count("execution"), 256);
    purge.DeleteExecutionByDays(kProject, "7");
    EXPECT_EQ(Names({.project = kProject}), "3: New Waits First");
    EXPECT_EQ(Names({.project = kOther}), "1: Foreign");
    // One instance each for New, Waits, First and Foreign.
    EXPECT_EQ(Count("app_inst"), 4);
    EXPECT_EQ(Count("local_variable_inst"), 1);
    EXPECT_EQ(Count("sub_execution"), 1);
    if (GetParam() == Kind::Mysql) return;
    EXPECT_EQ(Names({.project = kProject, .keyword = "new"}), "1: New");
    databases->Main().FullTexts()->Write([](storage::Connection& connection) {
        // This FTS5 command fails if the index is inconsistent. Taking out the words of the late
        // run, which weren't in it, must not have damaged it.
        connection.Execute("insert into execution_fts(execution_fts, rank) values('integrity-check', 0)");
        EXPECT_EQ(connection.Value<std::int64_t>("select count(*) from execution_fts where execution_fts match 'old'"),
                  0);
    });
}

TEST_P(HistoryTest, RunsAreKeptForSoManyDaysFromTheirEnd) {
    const auto ago = [](int days) { return base::Now() - std::chrono::days(days); };
    const auto add = [&](const std::string& name, const std::string& status, int days_since_end) {
        const Execution run = Add({.name = name, .status = status, .endAt = base::TimeText(ago(days_since_end))});
        databases->Main().Write([&](storage::Connection& connection) {
            // All of these were accepted 45 days ago, so only the time of their end can tell them
            // apart.
            connection.Execute("update execution set create_at=? where id=?", ago(45), run.id);
        });
    };
    add("Paid", "error", 3);
    for (int run = 0; run < 150; ++run) add("Old", "done", 30);
    add("Approved", "done", 5);
    databases->Main().Write([&](storage::Connection& connection) {  // so that the block of the others is full
        Execution next{.id = kBlockRows, .uid = "1", .name = "Open", .project = kProject, .status = "doing"};
        connection.Insert(next);
        connection.Execute("update execution set create_at=? where uid='1'", ago(44));
    });

    Purge purge(*databases);
    // Approved ended 5 days ago and Paid 3 days ago. Keeping 6 days spares both, 4 days removes
    // Approved, and 1 day removes Paid too. Open has no end and stays each time.
    const std::pair<const char*, const char*> cases[] = {
        {"7", "3: Open Approved Paid"}, {"6", "3: Open Approved Paid"}, {"4", "2: Open Paid"}, {"1", "1: Open"}};
    for (const auto& [days, left] : cases) {
        purge.DeleteExecutionByDays(kProject, days);
        EXPECT_EQ(Names({.project = kProject}), left) << days;
    }
}

TEST_P(HistoryTest, RunsStayWhileAnOpenOneCameFromThem) {
    // Links a run to its caller through `pUid`. Nested calls read from the inside out: Message
    // started Asks, which started Waits.
    const auto add = [&](const std::string& name, const Execution& caller, const std::string& status = "done") {
        return Add({.pUid = caller.uid, .name = name, .status = status});
    };
    // Both runs of this chain have ended, so nothing holds them.
    add("Over", add("Alone", {}));
    const Execution waits = add("Waits", add("Asks", add("Message", {})), "doing");
    // Tied to First through `firstUid` instead of `pUid`, which must hold it just as well.
    Add({.firstUid = add("First", {}).uid, .name = "Again", .status = "doing"});
    // These start each other for ever.
    Execution last;
    // A chain of 59 ended runs, the first 9 named "Forgotten", with the open Latest at its end.
    for (int run = 1; run < 60; ++run) last = add(run < 10 ? "Forgotten" : "Endless", last);
    const Execution endless = add("Latest", last, "doing");
    databases->Main().Write([](storage::Connection& connection) {
        connection.Execute("update execution set create_at=?", base::Now() - std::chrono::days(45));
    });

    Purge(*databases).DeleteExecutionByDays(kProject, "7");
    // An open run doesn't hold its callers without limit: the far end of the long chain goes
    // although Latest is still open.
    EXPECT_EQ(Names({.project = kProject, .with = {.name = "Forgotten"}}), "0:");
    SetStatus(endless, "done");
    Purge(*databases).DeleteExecutionByDays(kProject, "7");
    // With Latest ended, the rest of its chain goes. Waits still holds Asks and Message, and Again
    // holds First.
    EXPECT_EQ(Names({.project = kProject}), "5: Again First Waits Asks Message");
    SetStatus(waits, "done");
    Purge(*databases).DeleteExecutionByDays(kProject, "7");
    EXPECT_EQ(Names({.project = kProject}), "2: Again First");
}

// Without the runs, the words couldn't be taken out any more.
TEST_P(HistoryTest, TheWordsOfOldRunsGoBeforeThem) {
    if (GetParam() == Kind::Mysql) GTEST_SKIP() << "it has no such index";
    // Is told of the runs that are about to go and counts, at that very moment, how often their
    // word is still in the index.
    struct Words final : accounts::DataOwner {
        explicit Words(storage::Database& index) : index(index) {}
        void ForgetRuns(storage::Connection&, std::span<const storage::Bound>) override {
            left = index.Read([](storage::Connection& connection) {
                return connection.Value<std::int64_t>(
                    "select count(*) from execution_fts where execution_fts match 'old'");
            });
        }
        storage::Database& index;
        std::optional<std::int64_t> left;
    };
    Add({.name = "Old", .status = "done"});
    Index();
    Words words(*databases->Main().FullTexts());
    const std::unique_ptr<state::Locks> locks = state::MemoryLocks();
    accounts::DataOwners data(*databases, *locks);
    data.Add(words);
    Purge(*databases, &data).DeleteExecutionByDays(kProject, "0");
    // `left` has a value only if `ForgetRuns` was called, so this also fails if the owner was
    // never told.
    EXPECT_EQ(words.left, 0);
    EXPECT_EQ(Count("execution"), 0);
}

TEST(SearchIndex, IsTakenUpOnceItsFileCanBeUsed) {
    const storage::TestDatabase home;
    const std::filesystem::path in_the_way = home.Folder() / "test_search.db";
    // A directory with the name of the index's file keeps SQLite from opening it.
    std::filesystem::create_directory(in_the_way);
    storage::Databases databases(home.Open());
    for (const auto& tables : {accounts::Tables(), workflows::Tables(), Tables()}) databases.Main().Prepare(tables);
    databases.Main().Write([](storage::Connection& connection) {
        Execution run{.uid = "438000000000000001", .project = kProject, .status = "done"};
        run.engine = kStandard;
        run.searchText = "marmalade";
        connection.Insert(run);
    });
    const auto count = [&](const std::string& keyword) {
        return History(databases).GetExecutionList({.project = kProject, .keyword = keyword}).total;
    };
    // Lists without a keyword don't need the index and go on working.
    EXPECT_EQ(count(""), 1);
    // A search says that it can't be done, instead of finding nothing.
    EXPECT_THROW(count("marmalade"), base::Error);

    std::filesystem::remove(in_the_way);
    workflows::Workflows workflows(databases);
    workflows::Definitions definitions(workflows, workflows::TestTypes());
    SearchIndex index(databases, definitions);
    index.Start();
    // The index is taken up in the background, so the test waits for it, up to 10 seconds for the
    // file and as long again for the words.
    for (int tries = 0; tries < 1000 && !databases.Main().FullTexts(); ++tries)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    for (int tries = 0; tries < 1000 && count("marmalade") == 0; ++tries)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_EQ(count("marmalade"), 1);
}

TEST_P(HistoryTest, TheWordsOfOldRunsLeaveNoSpaceBehind) {
    if (GetParam() == Kind::Mysql) GTEST_SKIP() << "it has no such index";
    // Adds up the blocks in which FTS5 keeps its index.
    const auto bytes = [&] {
        return databases->Main().FullTexts()->Read([](storage::Connection& connection) {
            return connection.Value<std::int64_t>("select sum(length(block)) from execution_fts_data").value();
        });
    };
    for (int batch = 0; batch < 6; ++batch) {
        for (int run = 0; run < 100; ++run) {
            std::string words;
            // No two runs share a word: `count` goes up with each run, so the first has w0 to w49,
            // the next w50 to w99, and the 600 runs have 30,000 in all.
            for (int word = 0; word < 50; ++word) words += fmt::format(" w{}", count * 50 + word);
            Add({.status = "done", .searchText = words});
        }
        // Stepping after each batch makes the index grow in six rounds instead of one.
        Index();
    }
    const std::int64_t full = bytes();
    Purge purge(*databases);
    // Declared after the purge, so at the end of the test the thread is stopped and joined before
    // the purge is gone.
    const std::jthread cleaning([&](std::stop_token stop) { purge.Run(stop); });
    purge.DeleteAllExecution();
    // The space is freed in the background, some time after the runs are deleted, so this waits up
    // to 5 seconds.
    for (int tries = 0; tries < 500 && bytes() > full / 10; ++tries)
        std::this_thread::sleep_for(std::chrono::milliseconds(10));
    EXPECT_LT(bytes(), full / 10);
}

TEST_P(HistoryTest, LinksOfRunsWithoutARowGoADayAfterTheChildHasEnded) {
    // Both ages are in hours. The name goes into the node id, by which the query at the end tells
    // the links apart.
    const auto link = [&](const std::string& name, const std::string& parent, const std::string& status, int created,
                          int changed) {
        databases->Main().Write([&](storage::Connection& connection) {
            SubExecution row{.pUid = parent, .pNodeId = name, .cStatus = status};
            connection.Execute("update sub_execution set create_at=?, update_at=? where id=?",
                               base::Now() - std::chrono::hours(created), base::Now() - std::chrono::hours(changed),
                               connection.Insert(row));
        });
    };
    // Each link but "loose" has one thing that keeps it: a parent with a row, a child that is
    // still working, an end that is less than a day ago, or a recent creation.
    link("stored", Add({.status = "doing"}).uid, "done", 30, 30);
    link("loose", "1", "done", 30, 30);
    link("working", "2", "todo", 30, 30);
    link("just ended", "3", "done", 30, 0);
    link("young", "4", "done", 1, 1);
    Purge(*databases).DeleteLooseLinks();
    EXPECT_EQ(databases->Main().Read([](storage::Connection& connection) {
        return connection.List<std::string>("select p_node_id from sub_execution order by id");
    }),
              (std::vector<std::string>{"stored", "working", "just ended", "young"}));
}

TEST_P(HistoryTest, EmptyingLeavesOpenRuns) {
    Add({.name = "Foreign", .project = kOther, .status = "done"});
    for (int run = 0; run < 120; ++run) Add({.name = "Over", .status = "stop"});
    Add({.name = "Waits", .status = "doing"});
    Purge purge(*databases);
    const std::jthread cleaning([&](std::stop_token stop) { purge.Run(stop); });
    // Covers all projects at once. The lists are checked right after the call, without waiting for
    // the thread.
    purge.DeleteAllExecution();
    EXPECT_EQ(Names({.project = kProject}), "1: Waits");
    EXPECT_EQ(Names({.project = kOther}), "0:");
}

TEST_P(HistoryTest, VersionsStayWhileARunNamesThem) {
    workflows::WorkflowData document{.name = "w", .engine = "standard"};
    document.apps = {{.instId = "s", .name = "s", .template_ = "start-trigger"}};
    const auto stored =
        workflows->Store(workflows::MakeWorkflow(kProject, "u", document, workflows::TestTypes()), "", "u");
    // Names its document by the hash of the stored version instead of holding a copy, so deleting
    // that version would leave the run without its document.
    Add({.workflowId = stored.id, .name = "run", .status = "done", .apps = "md5#" + stored.md5});
    const auto versions_after = [&](Purge& purge) {
        purge.DeleteUnusedVersions();
        purge.DeleteUnusedVersions();
        return Count("workflow_history");
    };
    Purge purge(*databases);
    EXPECT_EQ(versions_after(purge), 1);
    // Even without the workflow itself, the run still needs the version.
    databases->Main().Write([](storage::Connection& connection) { connection.Delete<workflows::Workflow>(""); });
    EXPECT_EQ(versions_after(purge), 1);
    // Removes the last run that names the version, and only then may it go.
    purge.DeleteExecutionByDays(kProject, "0");
    EXPECT_EQ(versions_after(purge), 0);
}

TEST_P(HistoryTest, OpenRunsAreFoundInAllProjects) {
    // Paused, waiting and stopping runs all count as open, whichever project they belong to.
    const auto first = Add({.status = "pause"}).uid;
    const auto second = Add({.project = kOther, .status = "todo"}).uid;
    Add({.status = "done"});
    const auto third = Add({.status = "stopping"}).uid;
    EXPECT_EQ(databases->Main().Read(UidsOfOpenRuns), (std::vector{first, second, third}));
}

INSTANTIATE_TEST_SUITE_P(, HistoryTest, testing::Values(Kind::Sqlite, Kind::Mysql),
                         [](const auto& kind) { return kind.param == Kind::Sqlite ? "Sqlite" : "Mysql"; });

TEST(FastLog, KeepsTheLatestHundredOfEachWorkflow) {
    const storage::TestDatabase home;
    storage::Databases databases(home.Open());
    workflows::Workflows stored(databases);
    workflows::Definitions definitions(stored, workflows::TestTypes());
    const auto cache = state::MemoryCache();
    FastLog log(*cache);
    FastLog other(*cache);
    // Runs 1 to 120 belong to workflow 1 and the last ten to workflow 2. Every third goes to the
    // other log, even numbers fail, and every tenth is a test. The starts are one second apart.
    for (int number = 1; number <= 130; ++number) {
        runs::Run run({.workflowId = number > 120 ? 2 : 1,
                       .uid = std::to_string(number),
                       .mode = number % 10 ? "trigger" : "test",
                       .project = kProject},
                      definitions.Get(kDocument));
        run.status = number % 2 ? Status::Done : Status::Error;
        run.startAt = base::Time(std::chrono::seconds(1'700'000'000 + number));
        run.endAt = run.startAt + std::chrono::hours(1);
        (number % 3 ? log : other).Closed(run);
        // From here on the first 50 runs of this log are both in its memory and in the cache, and
        // must still count once. Its later ones are only in memory.
        if (number == 50) log.Flush();
    }
    other.Flush();
    const auto list = [&](std::int64_t workflow_id, std::int64_t limit, std::int64_t offset, std::string status = {},
                          std::string project = kProject) {
        const auto page = log.GetAllFastExecutionLogCache({.project = project,
                                                           .status = status,
                                                           .with = {.workflowId = workflow_id},
                                                           .limit = limit,
                                                           .offset = offset});
        return fmt::format("{}: {} to {}", page.total, page.list.empty() ? "" : page.list.front().uid,
                           page.list.empty() ? "" : page.list.back().uid);
    };
    // Of 120 runs the latest hundred are left, 120 down to 21, whichever log took them.
    EXPECT_EQ(list(1, 100, 0), "100: 120 to 21");
    // Ten runs of workflow 2 and a hundred of workflow 1 make 110. After skipping 100, the list
    // goes on with 30.
    EXPECT_EQ(list(0, 20, 100), "110: 30 to 21");
    // The even numbers from 122 to 130 are five. The limit cuts the page, not the total.
    EXPECT_EQ(list(2, 3, 0, "error"), "5: 130 to 126");
    EXPECT_EQ(list(2, 20, 10), "10:  to ");
    EXPECT_EQ(list(0, 20, 0, "", kOther), "0:  to ");
    const auto at = [](int number) { return base::TimeText(base::Time(std::chrono::seconds(1'700'000'000 + number))); };
    // Both bounds are included, 118 to 122. Each run ends an hour after its start, so this goes by
    // the start.
    EXPECT_EQ(log.GetAllFastExecutionLogCache({.project = kProject, .period = {at(118), at(122)}}).total, 5);
    // The tens from 30 to 130. Runs 10 and 20 have already been pushed out.
    EXPECT_EQ(log.GetAllFastExecutionLogCache({.project = kProject, .with = {.mode = "test"}}).total, 11);
}

TEST(FastLog, LetsGoOfDeletedWorkflows) {
    const storage::TestDatabase home;
    storage::Databases databases(home.Open());
    databases.Main().Prepare(workflows::Tables());
    workflows::Workflows stored(databases);
    workflows::Definitions definitions(stored, workflows::TestTypes());
    const std::int64_t kept =
        stored.Store(workflows::MakeWorkflow(kProject, "u", {.name = "w"}, workflows::TestTypes()), "", "u").id;
    const auto cache = state::MemoryCache();
    FastLog log(*cache);
    // The second id has no row in the workflow table, as if that workflow had been deleted.
    for (const std::int64_t workflow : {kept, kept + 1}) {
        runs::Run run({.workflowId = workflow, .uid = std::to_string(workflow), .project = kProject},
                      definitions.Get(kDocument));
        run.startAt = base::Now();
        log.Closed(run);
    }
    const auto count = [&] { return log.GetAllFastExecutionLogCache({.project = kProject, .limit = 5}).total; };
    // Changes nothing yet, since both rings still have unsent runs.
    log.ForgetDeleted(databases.Main());
    EXPECT_EQ(count(), 2) << "other processes have yet to hear of it";
    log.Flush();
    log.ForgetDeleted(databases.Main());
    // The run must be gone from the ring and from the shared set, as a list reads both.
    EXPECT_EQ(count(), 1);
}

TEST(FastLog, OtherProcessesShowTheSame) {
    const storage::TestDatabase home;
    storage::Databases databases(home.Open());
    workflows::Workflows stored(databases);
    workflows::Definitions definitions(stored, workflows::TestTypes());
    const auto cache = state::MemoryCache();
    FastLog log(*cache);
    FastLog other(*cache);
    runs::Run run({.workflowId = 7,
                   .uid = "1",
                   .name = "Orders",
                   .mode = "trigger",
                   .project = kProject,
                   .executor = "ada",
                   .triggerData = "long"},
                  definitions.Get(kDocument));
    run.status = Status::Error;
    // The odd millisecond shows whether the fraction of a second survives the way through the
    // cache.
    run.startAt = base::Time(std::chrono::milliseconds(1'700'000'000'001));
    run.endAt = run.startAt + std::chrono::seconds(1);
    log.Closed(run);
    log.Flush();
    // What a list shows of the run. The trigger data isn't part of it, and the engine is "fast"
    // although the run was made without naming one.
    const json::Value shown = {{"workflowId", 7},
                               {"uid", "1"},
                               {"name", "Orders"},
                               {"status", "error"},
                               {"startAt", base::Rfc3339(run.startAt)},
                               {"endAt", base::Rfc3339(run.endAt)},
                               {"executor", "ada"},
                               {"engine", "fast"},
                               {"mode", "trigger"}};
    // The first log has the run in memory and in the cache, the other only in the cache, yet both
    // must give the same text.
    for (FastLog* one : {&log, &other})
        EXPECT_EQ(json::Text(json::ToValue(one->GetAllFastExecutionLogCache({.project = kProject}).list)),
                  json::Text(json::Array{shown}));
}

TEST(DateRange, ListsCalendarDays) {
    EXPECT_EQ(GetDateRange("2025-03-29", "2025-03-31"),
              (std::vector<std::string>{"2025-03-29", "2025-03-30", "2025-03-31"}));
    // Without a start the range covers eight days up to the end, here from March 24 to 31.
    EXPECT_EQ(GetDateRange("", "2025-03-31").size(), 8U);
    // Without an end it stops at yesterday.
    EXPECT_EQ(GetDateRange("", "").back(), DateDaysAgo(1));
    // A start after the end, a day that doesn't exist, a span of thousands of years and a date
    // without leading zeros all give an empty list instead of an error.
    for (const auto& [start, end] : {std::pair("2025-03-03", "2025-03-01"),
                                     {"2025-02-30", "2025-03-01"},
                                     {"0001-01-01", "9999-12-31"},
                                     {"2025-3-1", "2025-03-02"}})
        EXPECT_TRUE(GetDateRange(start, end).empty()) << start << " to " << end;
}

}  // namespace
}  // namespace runs
