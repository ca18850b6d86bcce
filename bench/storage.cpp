// Durable small transactions and reads per second, for one, a few and many callers, and for jobs that nobody waits for.
//     bench_storage [seconds for each figure]
// It uses a SQLite file in the working folder and, when QUENRIFT_TEST_MYSQL names one, a MySQL database as well.
#include <fmt/format.h>

#include <atomic>
#include <chrono>
#include <filesystem>
#include <functional>
#include <latch>
#include <thread>
#include <utility>
#include <vector>

#include "storage/test_database.h"

namespace {

using Clock = std::chrono::steady_clock;

struct Step {
    std::int64_t id = 0;
    std::string run;
    std::string output;
    std::int64_t state = 0;
    base::Time createAt;
    base::Time updateAt;

    static storage::Layout Table() { return {.table = "bench_step", .lengths = {{"run", 32}}, .indexed = {"run"}}; }
};
BOOST_DESCRIBE_STRUCT(Step, (), (id, run, output, state, createAt, updateAt))

constexpr int kMaxRuns = 10'000;

// A node step as the engine stores it: one new row of half a kilobyte, and the run's one before marked as done.
void StoreStep(storage::Connection& connection, int run) {
    static std::vector<std::int64_t> last(kMaxRuns);
    Step step;
    step.run = fmt::format("run-{}", run);
    step.output.assign(500, 'x');
    connection.Insert(step);
    connection.Update<Step>("state=1 where id=?", std::exchange(last[run], step.id));
}

double PerSecond(int callers, std::chrono::milliseconds time, const std::function<void(int)>& work) {
    std::atomic<bool> stop = false;
    std::atomic<std::int64_t> count = 0;
    std::vector<std::thread> threads;
    const auto start = Clock::now();
    for (int caller = 0; caller < callers; ++caller)
        threads.emplace_back([&, caller] {
            std::int64_t mine = 0;
            for (; !stop; ++mine) work(caller);
            count += mine;
        });
    std::this_thread::sleep_for(time);
    stop = true;
    for (auto& thread : threads) thread.join();
    return count / std::chrono::duration<double>(Clock::now() - start).count();
}

// Keeps so many jobs under way as the engine does for its runs: each one that ends begins the next.
double LaterPerSecond(storage::Database& database, int under_way, std::chrono::milliseconds time) {
    std::atomic<bool> stop = false;
    std::atomic<std::int64_t> count = 0;
    std::latch all_over(under_way);
    std::function<void(int)> next = [&](int run) {
        database.WriteLater([run](storage::Connection& connection) { StoreStep(connection, run); },
                            [&, run](std::exception_ptr) {
                                ++count;
                                stop ? all_over.count_down() : next(run);
                            });
    };
    const auto start = Clock::now();
    for (int run = 0; run < under_way; ++run) next(run);
    std::this_thread::sleep_for(time);
    stop = true;
    all_over.wait();
    return count / std::chrono::duration<double>(Clock::now() - start).count();
}

void Measure(const char* name, storage::Database& database, std::chrono::milliseconds time) {
    database.Prepare({storage::TableOf<Step>()});
    const auto write = [&](int caller) {
        database.Write([&](storage::Connection& connection) { StoreStep(connection, caller); });
    };
    const auto read = [&](int caller) {
        database.Read([&](storage::Connection& connection) { return connection.Find<Step>("where id=?", caller + 1); });
    };
    fmt::print("{:8} {:>8} {:>14} {:>14}\n", name, "callers", "writes/s", "reads/s");
    for (const int callers : {1, 8, 64}) {
        const double writes = PerSecond(callers, time, write);
        fmt::print("{:8} {:>8} {:>14.0f} {:>14.0f}\n", "", callers, writes, PerSecond(callers, time, read));
    }
    fmt::print("{:8} {:>8} {:>14}\n", "", "jobs", "writes/s");
    for (const int under_way : {64, 1000, kMaxRuns})
        fmt::print("{:8} {:>8} {:>14.0f}\n", "", under_way, LaterPerSecond(database, under_way, time));
}

}  // namespace

int main(int count, char** arguments) {
    const std::chrono::milliseconds time(count > 1 ? std::stoi(arguments[1]) * 1000 : 2000);
    for (const auto kind : {storage::TestDatabase::Kind::Sqlite, storage::TestDatabase::Kind::Mysql}) {
        const bool mysql = kind == storage::TestDatabase::Kind::Mysql;
        if (mysql && !storage::TestDatabase::HasMysql()) continue;
        const storage::TestDatabase home(kind);
        Measure(mysql ? "mysql" : "sqlite", *home.Open(), time);
    }
}
