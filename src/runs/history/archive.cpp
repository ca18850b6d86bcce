/*
 * Starts the periodic work on ended runs: storing counts, sharing fast runs, thinning out endless
 * ones, summarising, purging. Plain tasks run in this process on their own, while duties are also
 * given the shared locks and a name. The jobs hold `this` or a database pointer, so the archive
 * and its databases must outlive them.
 */
#include "runs/history/archive.h"

#include <fmt/format.h>

#include "runs/history/summaries.h"
#include "runs/placement/weekly_tables.h"

namespace runs {
namespace {

constexpr unsigned kRoundsPerRenewal = 30;

// Round 0 renews old summaries, rounds 30, 60 and so on renew, the others leave them.
Stale InRound(unsigned round) {
    if (round == 0) return Stale::RenewOld;
    return round % kRoundsPerRenewal == 0 ? Stale::Renew : Stale::Leave;
}

}  // namespace

using namespace std::chrono_literals;

void Archive::Start(bool cleans) {
    searchIndex.Start();
    tasks.emplace_back("store statistics", 1s, [this](std::stop_token) { counters.CacheDailyStatisticToDB(); });
    tasks.emplace_back("share fast runs", 250ms, [this](std::stop_token) { fastLog.Flush(); });
    tasks.emplace_back("shorten endless runs", 1s, [this](const std::stop_token& stop) { endlessRuns.Shorten(stop); });
    tasks.emplace_back("forget deleted workflows", 1min,
                       [this](std::stop_token) { fastLog.ForgetDeleted(databases.Main()); });
    // Each database has its own task, so that an unreachable one delays no other.
    int number = 0;
    for (storage::Database* database : databases.All()) {
        // The lambda is mutable because each database counts its own rounds, from 0 at every
        // start.
        duties.emplace_back(
            locks, fmt::format("Summarise#{}", number++), 1s,
            [database, round = 0U](std::stop_token stop) mutable { Summarise(*database, stop, InRound(round++)); });
        if (database->GetSplitting().isOn)
            tasks.emplace_back("create weekly tables", 24h,
                               [database](std::stop_token) { CreateWeekTables(*database); });
    }
    if (cleans) duties.emplace_back(locks, "Purge", [this](std::stop_token stop) { purge.Run(stop); });
}

}  // namespace runs
