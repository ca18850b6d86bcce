// How long it takes to look through many ended runs, and how fast old ones are deleted beside new ones.
//     build/bench_history [runs, a million unless told otherwise] [file]
// The runs are copies of one real run, with words and times of their own, spread over the last thirty days.
// With a file, the first call only fills it, and later ones measure on it, which deletes some of its runs.
#include <fmt/format.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <numeric>
#include <semaphore>
#include <thread>

#include "base/log/log.h"
#include "runs/history/archive.h"
#include "runs/history/date_range.h"
#include "runs/live/document.h"
#include "server/tests/test_services.h"

namespace {

using Clock = std::chrono::steady_clock;

// Copies take their project over from the sample run, so this id finds them all. Look asks for
// another id once, to time a search whose hits all belong elsewhere.
const std::string kProject = "0b4f9d0c-6c1c-4c43-93cc-3cbd3b6ff2b1";
// Copy i goes to workflow i%50+1, so the ids run from 1 to 50. Of a million copies 20,000 belong
// to workflow 7, the one Look filters by.
constexpr std::int64_t kWorkflows = 50;
// Copies in one transaction. 120,000 runs go in as 1 to 50,000, 50,001 to 100,000 and 100,001 to
// 120,000.
constexpr std::int64_t kAtOnce = 50'000;

double Milliseconds(const std::function<void()>& work) {
    const auto start = Clock::now();
    work();
    return std::chrono::duration<double, std::milli>(Clock::now() - start).count();
}

void Show(std::string_view name, const std::function<std::string()>& work) {
    std::string result;
    // The first call is timed apart, since caches may still be cold, and its text is the one
    // printed. Of the nine later times, sorted, the fifth is shown, so a few slow rounds don't
    // move the figure.
    const double first = Milliseconds([&] { result = work(); });
    std::vector<double> times;
    for (int round = 0; round < 9; ++round) times.push_back(Milliseconds(work));
    std::ranges::sort(times);
    fmt::print("{:38} {:8.1f} ms, at first {:8.1f} ms   {}\n", name, times[times.size() / 2], first, result);
}

// The "Ada" in the input ends up in the sample run's search text and so in that of its copies.
// Prepare waits for this word, and Look searches for it.
runs::StartRequest StoreWorkflow(server::TestServices& services) {
    workflows::WorkflowData document{.name = "Order intake", .engine = "standard"};
    document.apps = {{.instId = "start",
                      .name = "start",
                      .template_ = "sync-api",
                      .positions = {0, 0},
                      .connections = {"out"},
                      .parameters = {{"module", "m"}, {"function", "f"}, {"method", "POST"}}},
                     {.instId = "out",
                      .name = "out",
                      .template_ = "workflow-output",
                      .positions = {0, 0},
                      .parameters = {{"workflow_output", R"({"hello": "{{start.output.0.name}}"})"}}}};
    const auto stored =
        services.workflows.Store(workflows::MakeWorkflow(kProject, "u", document, services.types), "", "u");
    return {.kind = runs::StartKind::Outside,
            .workflow = runs::StoredWorkflow(stored),
            .data = R"({"name": "Ada", "amount": 12})"};
}

void CallOnce(server::TestServices& services, const runs::StartRequest& run) {
    // The callback holds a reference to this semaphore, so the function must not return before the
    // run has ended. The request, too, stays alive that long.
    std::binary_semaphore ended(0);
    services.runs.Call(run, [&](const runs::Result&) { ended.release(); });
    ended.acquire();
}

// "insert into <table> select <every column of the sample, or what `changed` says>"
template <class T>
std::string Copy(const std::map<std::string, std::string>& changed, std::string_view sample) {
    // The finished statement has two open parameters, the first and the last i. It writes one row
    // for each i and each sample row, so a sample of two rows yields two per run. What `changed`
    // holds is SQL, not plain values, and may use both i and s. A name there that is no column has
    // no effect.
    std::string columns;
    std::string values;
    for (const storage::Column& column : storage::TableOf<T>().columns) {
        // Without the key in the list, the database gives each copy an id of its own.
        if (column.key) continue;
        const auto change = changed.find(column.name);
        columns += fmt::format("{}`{}`", columns.empty() ? "" : ",", column.name);
        values += fmt::format("{}{}", values.empty() ? "" : ",",
                              change == changed.end() ? fmt::format("s.`{}`", column.name) : change->second);
    }
    return fmt::format(
        "with recursive n(i) as (select ? union all select i+1 from n where i<?) insert into {} ({}) select {} from n "
        "cross join {} s where {}",
        storage::TableOf<T>().name, columns, values, storage::TableOf<T>().name, sample);
}

void Fill(storage::Database& database, std::int64_t count) {
    // Spreads the copies evenly and ends at the present moment: with a million, each step is
    // 2,592,000 s / 1,000,000 = 2.592 s, so i=1 lies almost thirty days back and i=count is now.
    // Start and end get the same expression.
    const std::string time = fmt::format("strftime('%Y-%m-%d %H:%M:%f','now','localtime',((i-{})*{})||' seconds')",
                                         count, 30.0 * 24 * 3600 / static_cast<double>(count));
    // Eighteen digits for any count in reach, so that uids sort as text just as they do as
    // numbers. The node rows use the same expression for execution_uid, which ties them to their
    // run.
    const std::string uid = "cast(300000000000000000+i as text)";
    // One copy in 49 fails. As 49 and 50 share no factor, the failures spread over all workflows
    // instead of gathering in a few. The customer number comes round every 70,000 copies, so 4711
    // is that of 15 copies in a million, while each invoice number occurs once. The sample's uid
    // inside the search text is swapped for the copy's own.
    const std::string executions = Copy<runs::Execution>(
        {{"uid", uid},
         {"workflow_id", fmt::format("i%{}+1", kWorkflows)},
         {"status", "case when i%49=0 then 'error' else 'done' end"},
         {"start_at", time},
         {"end_at", time},
         {"create_at", time},
         {"update_at", time},
         {"search_text", "replace(s.search_text, s.uid, " + uid + ")||' customer'||(i%70000)||' invoice '||i"}},
        "s.id=1");
    // The sample run's nodes are the rows with the ids 1 and 2, and the run itself has id 1. This
    // holds only when the sample was the first run in the database, so Fill needs a new one.
    const std::string instances = Copy<runs::AppInst>(
        {{"uid", uid}, {"execution_uid", uid}, {"workflow_id", fmt::format("i%{}+1", kWorkflows)}}, "s.id<=2");
    for (std::int64_t from = 1; from <= count; from += kAtOnce) {
        const std::int64_t to = std::min(from + kAtOnce - 1, count);
        database.Write([&](storage::Connection& connection) {
            connection.Execute(executions, from, to);
            connection.Execute(instances, from, to);
        });
        // The copies come in through plain SQL, so their search entries are read back from the
        // stored rows and inserted apart, after the batch's transaction has ended.
        std::vector<std::int64_t> ids(static_cast<std::size_t>(to - from + 1));
        std::iota(ids.begin(), ids.end(), from);
        runs::InsertExecutionFTS(database, runs::ReadSearchEntries(database, ids));
    }
    // Ended runs per day for about a year: some 365 days, 50 workflows and 2 outcomes make about
    // 36,500 rows. They don't depend on the copies, which reach back only thirty days.
    database.Write([&](storage::Connection& connection) {
        for (const std::string& date : runs::GetDateRange(runs::DateDaysAgo(365), runs::DateDaysAgo(1)))
            for (std::int64_t workflow = 1; workflow <= kWorkflows; ++workflow)
                for (const std::string status : {"done", "error"}) {
                    runs::DailyExecCount row{
                        .project = kProject, .workflowId = workflow, .status = status, .count = 5, .date = date};
                    connection.Insert(row);
                }
    });
}

void Look(server::TestServices& services) {
    runs::History& history = services.assembly.runs.archive.history;
    // Sets the project for every filter, so the calls below name only what makes them differ. The
    // text shows how many runs came back and how many match in all.
    const auto list = [&](std::string_view name, runs::ExecutionFilter filter) {
        filter.project = kProject;
        Show(name, [&, filter] {
            const auto page = history.GetExecutionList(filter);
            return fmt::format("{} of {}", page.list.size(), page.total);
        });
    };
    list("list", {});
    list("list, page 20,000", {.offset = 400'000});
    list("list, failed", {.status = "error"});
    list("list, one workflow", {.with = {.workflowId = 7}});
    list("list, since yesterday", {.period = {.from = runs::DateDaysAgo(1)}});
    list("list, a day of last week", {.period = {runs::DateDaysAgo(7), runs::DateDaysAgo(6)}});
    // Failure and workflow together leave one copy in 49 * 50 = 2450, about 408 of a million, and
    // the period keeps roughly three quarters of these. That is still enough to reach offset 180.
    list("list, all filters, page 10", {.status = "error",
                                        .with = {.workflowId = 7},
                                        .period = {runs::DateDaysAgo(25), runs::DateDaysAgo(2)},
                                        .offset = 180});
    list("search, rare word", {.keyword = "customer4711"});
    list("search, in every run", {.keyword = "Ada"});
    list("search, one letter", {.keyword = "c"});
    // Each copy has the word "customer", so these letters match nearly everything, and the work
    // lies in counting and ordering the hits.
    list("search, a few letters", {.keyword = "cust"});
    list("search, the same, page 200", {.keyword = "cust", .offset = 3980});
    list("search, the same, one workflow", {.with = {.workflowId = 7}, .keyword = "cust"});
    list("search, the same, last week", {.period = {runs::DateDaysAgo(14), runs::DateDaysAgo(7)}, .keyword = "cust"});
    // Of the numbers below 70,000, 1 + 10 + 100 + 1000 + 10,000 = 11,111 begin with a 1, which is
    // about one in six.
    list("search, letters of one in six", {.keyword = "customer1"});
    list("search, a word and a digit", {.keyword = "invoice 3"});
    list("search, rare word and a letter", {.keyword = "customer4711 i"});
    // Both words are common, but "customer" follows the sample's own text and not "order"
    // directly, so candidates abound and none fits.
    list("search, common words, never in a row", {.keyword = "order cust"});
    list("search, nowhere", {.keyword = "zebra"});
    list("search, failed", {.status = "error", .keyword = "order intake"});
    Show("search, other project", [&] {
        const auto page =
            history.GetExecutionList({.project = "77c4f1de-18f5-4b2b-8f3c-1f2a3b4c5d6e", .keyword = "Ada"});
        return fmt::format("{} of {}", page.list.size(), page.total);
    });
    // Fetched once, outside the timing of "one run". It needs a failed run to exist, and the first
    // copy to fail is number 49.
    const std::string uid = history.GetExecutionList({.project = kProject, .status = "error"}).list.at(0).uid;
    list("search, a few letters in one workflow", {.with = {.workflowId = 7}, .keyword = "zeb"});
    list("search, a letter that few have", {.with = {.workflowId = 7}, .keyword = "invoice q"});
    Show("one run", [&] {
        const runs::RunPtr run = services.runs.Reader().Load(kProject, uid);
        return fmt::format("{} nodes", runs::Document(runs::Passes(*run), runs::kAllOutputs).document.apps.size());
    });
    Show("daily figures, half a year", [&] {
        const auto dates = runs::GetDateRange(runs::DateDaysAgo(180), runs::DateDaysAgo(0));
        return fmt::format("{} days",
                           services.assembly.runs.archive.runCounts.CountEnded(kProject, 0, dates).done.size());
    });
    Show("counts of stored runs", [&] {
        const runs::StoredCounts stored = services.assembly.runs.archive.runCounts.CountStored(kProject);
        return fmt::format("{}, {} today, at most {} ms", stored.Total(), stored.today, stored.longest);
    });
    Show("how the nodes of a workflow do", [&] {
        const auto totals = services.assembly.runs.archive.nodeFigures.GetNodeTotals(kProject, 1);
        return fmt::format("{} nodes", totals.size());
    });
    Show("latest failures", [&] { return std::to_string(history.GetRecentErrorExecutions(kProject, 0, 10).size()); });
}

// Runs made during the measurement start today and stay out of this count, so the difference
// between two calls is what the cleaning has deleted.
std::int64_t CountOld(server::TestServices& services) {
    return services.assembly.runs.archive.history
        .GetExecutionList({.project = kProject, .period = {.to = runs::DateDaysAgo(1)}})
        .total;
}

// 64 callers for five seconds, each waiting for the end of a run before the next: as fast as they can, or so many in a
// second together. Then a run's time counts from the moment at which it was due.
void Run(server::TestServices& services, const runs::StartRequest& run, std::int64_t pace, bool cleaning) {
    constexpr int kSeconds = 5;
    const std::int64_t before = CountOld(services);
    std::mutex mutex;
    std::vector<double> times;
    std::atomic<std::int64_t> begun = 0;
    const auto start = Clock::now();
    {
        // Declared before the callers, so it is destroyed after them: first all callers are
        // joined, then the cleaner is told to stop and joined. Cleaning can thus go on as long as
        // new runs come in, and after the block `times` needs no lock.
        const std::jthread cleaner([&](const std::stop_token& stop) {
            if (cleaning) services.assembly.runs.archive.purge.DeleteExecutionByDays(kProject, "2", stop);
        });
        std::vector<std::jthread> callers;
        for (int caller = 0; caller < 64; ++caller)
            callers.emplace_back([&] {
                while (Clock::now() < start + std::chrono::seconds(kSeconds)) {
                    // The callers share one row of due times. At 4000 a second they lie 250 µs
                    // apart, so number 8 is due 2000 µs after the start. When all callers are
                    // busy, a due time passes, the sleep ends at once, and the delay counts as
                    // part of the run's time.
                    const auto due =
                        pace == 0 ? Clock::now() : start + std::chrono::microseconds(begun++ * 1'000'000 / pace);
                    std::this_thread::sleep_until(due);
                    CallOnce(services, run);
                    const std::lock_guard lock(mutex);
                    times.push_back(std::chrono::duration<double, std::milli>(Clock::now() - due).count());
                }
            });
    }
    std::ranges::sort(times);
    // With 20,000 times, p99 is the one at index 19,800. Reading these places needs at least one
    // finished run.
    fmt::print("{:6} new runs/s, {:6} old ones go/s; a new one takes {:.1f} ms, p99 {:.1f}, the slowest {:.1f}\n",
               times.size() / kSeconds, (before - CountOld(services)) / kSeconds, times[times.size() / 2],
               times[times.size() * 99 / 100], times.back());
}

void Prepare(const storage::TestDatabase& home, std::int64_t count) {
    {
        server::TestServices services(home);
        CallOnce(services, StoreWorkflow(services));
        // The end of a run is reported before its history must be searchable, so this polls until
        // the search finds it. Only then are the services closed and the row copied.
        while (services.assembly.runs.archive.history.GetExecutionList({.project = kProject, .keyword = "Ada"}).total ==
               0)
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
    }
    const auto database = home.Open();
    const double filling = Milliseconds([&] { Fill(*database, count); });
    const double summing = Milliseconds([&] { runs::Summarise(*database); });
    fmt::print("{} runs written in {:.0f} s, summed up in {:.1f} s\n", count, filling / 1000, summing / 1000);
}

}  // namespace

int main(int count, char** arguments) {
    const std::int64_t wanted = count > 1 ? std::atoll(arguments[1]) : 1'000'000;
    base::log::Open({.file = "/dev/null"});
    const storage::TestDatabase home;
    const bool keeps = count > 2;
    // Must be asked before the file is opened below, since that creates it.
    const bool is_filled = keeps && std::filesystem::exists(arguments[2]);
    if (keeps) {
        // Appending creates a missing file and leaves a filled one as it is. The link makes the
        // test database live in that file; its target is absolute because a relative one would be
        // looked up from the link's own folder.
        std::ofstream(arguments[2], std::ios::app).close();
        std::filesystem::create_symlink(std::filesystem::absolute(arguments[2]), home.File());
    }
    if (!is_filled) Prepare(home, wanted);
    if (keeps && !is_filled) return 0;

    server::TestServices services(home);
    Look(services);
    const runs::StartRequest run = StoreWorkflow(services);
    // Look has run before, while all old runs were there. Each round with cleaning leaves fewer of
    // them to the next.
    for (const std::int64_t pace : {4000, 0})
        for (const bool cleaning : {false, true}) Run(services, run, pace, cleaning);
}
