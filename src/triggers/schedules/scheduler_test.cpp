/*
 * Checks the agenda, the catching up after a restart and the scheduler itself. The agenda tests
 * pass in their own moments, so years go by without waiting, and compare what Take hands out with
 * due times known beforehand. The scheduler tests use real threads and the system clock, with
 * tasks that are due at once.
 */
#include "triggers/schedules/scheduler.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <random>
#include <set>

#include "triggers/schedules/schedules.h"
#include "triggers/schedules/test_zones.h"

namespace triggers {
namespace {

using namespace std::chrono_literals;
using std::chrono::sys_days;

DueTimes Times(const std::string& expression, const Zone& zone) {
    return [schedule = ParseSchedule(expression), zone](Moment moment) { return NextDue(schedule, moment, zone); };
}

// Somebody looks at irregular moments, and replaces entries by equal ones, also at the very moment when they are due.
TEST(Agenda, TakesEachDueTimeOnce) {
    // The fixed seed gives the same moments in each run, so a failure can be repeated.
    std::mt19937 random(1);
    const Moment begin = sys_days(2025y / 1 / 1);
    const Moment end = sys_days(2026y / 1 / 1);
    for (const TestZone& zone : TestZones())
        for (const std::string expression : {"0 30 2 * * *", "0 */20 * * * *", "0 0 0,12 * * 1-5"}) {
            const DueTimes times = Times(expression, zone);
            std::vector<Moment> expected;
            // Feeds each due time back in as the next start, which ends only because NextDue
            // returns a moment after the one it is given.
            for (auto due = times(begin); due && *due < end; due = times(*due)) expected.push_back(*due);

            Agenda agenda;
            agenda.Add("it", times, begin);
            std::vector<Moment> taken;
            for (Moment now = begin; now < end;) {
                while (const auto due = agenda.Take(now)) taken.push_back(due->moment);
                // All that is due by `now` has been taken at this point, so counting anew from
                // `now` may neither repeat a due time nor leave one out.
                if (random() % 4 == 0) agenda.Add("it", times, now);
                // Either lands exactly on the next due time or moves on by 0 to 3599 s, in which
                // up to three due times of the 20 minute schedule can pass.
                now = random() % 2 ? agenda.Next().value() : now + std::chrono::seconds(random() % 3600);
            }
            while (!taken.empty() && taken.back() >= end) taken.pop_back();
            while (const auto due = agenda.Take(end - 1s)) taken.push_back(due->moment);
            EXPECT_EQ(taken, expected) << expression << " in " << zone.name;
        }
}

TEST(Agenda, DoesNotMakeUpForYears) {
    Agenda agenda;
    const Moment start = sys_days(1970y / 1 / 1);
    const Moment now = sys_days(2025y / 1 / 1);
    agenda.Add("each minute", Times("0 * * * * *", kUtc), start);
    agenda.Add("daily", Times("0 0 12 * * *", kUtc), start);
    std::map<std::string, int> count;
    while (const auto due = agenda.Take(now)) ++count[due->name];
    // Since 1970 there were about 20,000 noons and 29 million full minutes. 61 is the number of
    // full minutes from 23:00 to 00:00 with both ends counted.
    EXPECT_EQ(count, (std::map<std::string, int>{{"daily", 1}, {"each minute", 61}}));
    EXPECT_EQ(agenda.Next(), now + 1min);
}

TEST(Agenda, GoesOnWhenTheClockIsSetBack) {
    Agenda agenda;
    const Moment wrong = sys_days(2035y / 1 / 1);
    const Moment now = sys_days(2025y / 1 / 1);
    agenda.Add("daily", Times("0 0 12 * * *", kUtc), wrong);
    EXPECT_FALSE(agenda.Take(wrong));
    // The entry counts from 2035, but a look in 2025 must not leave it waiting for ten years: the
    // next noon is due again.
    EXPECT_FALSE(agenda.Take(now));
    EXPECT_EQ(agenda.Take(now + 12h)->moment, now + 12h);
    EXPECT_FALSE(agenda.Take(now + 12h - 30s));  // a small correction: nothing comes twice
}

TEST(Schedules, MakeUpForTheLastTimeThatWasMissed) {
    const Moment noon = sys_days(2025y / 6 / 2) + 12h;
    const struct {
        const char* expression;
        Moment since;
        Moment now;
        std::optional<Moment> first;  // due time after the restart
    } cases[] = {
        {"0 0 12 * * *", noon - 24h, noon + 10min, noon},           {"0 0 12 * * *", noon - 24h, noon, noon},
        {"0 0 12 * * *", noon - 24h, noon + 1h, noon + 24h},         // too old
        {"0 0 12 * * *", noon, noon + 10min, noon + 24h},            // not yet in force
        {"0 */20 * * * *", noon - 24h, noon + 50min, noon + 40min},  // only the last one
        {"0 * * * * *", noon - 24h, noon + 30s, noon + 1min},        // the next one comes soon
        {"0 0 0 30 2 *", noon - 24h, noon, std::nullopt},
    };
    for (const auto& one : cases) {
        const Schedule schedule = ParseSchedule(one.expression);
        // AfterRestart gives the moment to count from, so NextDue has to turn it into a due time.
        // In the 20 minute case it is 12:50, the last one missed is 12:40, and counting from
        // 12:39:59 yields 12:40.
        EXPECT_EQ(NextDue(schedule, AfterRestart(schedule, one.since, one.now, kUtc), kUtc), one.first)
            << one.expression << " after " << (one.now - noon).count();
    }
}

// Due now, and never again.
DueTimes Once() {
    // Rounded down, so that the due time has already come when the scheduler gets the task.
    const Moment now = std::chrono::floor<std::chrono::seconds>(std::chrono::system_clock::now());
    return [now](Moment moment) { return moment < now ? std::optional(now) : std::nullopt; };
}

TEST(Scheduler, JobsMayChangeTasksAndTheEndWaitsForThem) {
    std::atomic<int> calls = 0;
    for (int round = 0; round < 50; ++round) {
        Scheduler scheduler;
        std::promise<void> begun;
        scheduler.AddTask(
            "first", Once(),
            [&](Moment) {
                scheduler.DeleteTask("first");
                scheduler.AddTask(
                    "second", Once(), [&](Moment) { ++calls; }, Moment());
                // The first one of its name is due by now and still counts.
                scheduler.AddTask(
                    "second", Once(), [&](Moment) { ++calls; }, Moment());
                begun.set_value();
                // Meanwhile the test thread goes on to end the scheduler, so the increment below
                // is counted only if the destructor waits for this job.
                std::this_thread::sleep_for(1ms);
                ++calls;
            },
            Moment());
        // Without this wait the scheduler could end before the first job was started.
        begun.get_future().wait();
    }
    // Each of the 50 rounds must give two calls, from the first job and from the replaced
    // `second`. The newer `second` may come too late, so the count can be higher.
    EXPECT_GE(calls, 100);
}

TEST(Scheduler, GoesOnAfterAJobThatFails) {
    // Declared before the scheduler and so destroyed after it, as the job may still be inside
    // set_value when the wait returns.
    std::promise<void> second;
    Scheduler scheduler;
    scheduler.AddTask(
        "bad", Once(), [](Moment) { throw std::runtime_error("no"); }, Moment());
    scheduler.AddTask(
        "good", Once(), [&](Moment) { second.set_value(); }, Moment());
    EXPECT_EQ(second.get_future().wait_for(10s), std::future_status::ready);
}

}  // namespace
}  // namespace triggers
