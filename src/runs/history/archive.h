#pragma once

#include <optional>

#include "base/workers.h"
#include "runs/history/fast_log.h"
#include "runs/history/figures.h"
#include "runs/history/history.h"
#include "runs/history/purge.h"
#include "runs/history/search_index.h"
#include "runs/history/statistics.h"
#include "runs/history/summaries.h"

namespace runs {

// What remains of runs that have ended: lists, figures, search and cleaning. Built before the runs that it watches.
struct Archive {
    Archive(storage::Databases& databases, workflows::Definitions& definitions)
        : databases(databases),
          history(databases),
          figures(databases),
          statistics(databases),
          searchIndex(databases, definitions),
          purge(databases) {}

    void Watch(Runs& runs) {
        runs.Observe(fastLog);
        runs.Observe(statistics);
        runs.Observe(searchIndex);
    }

    // Its own work in the background. Only one process of an installation cleans up.
    void Start(bool cleans) {
        searchIndex.Start();
        flushes.emplace(std::chrono::seconds(1), [this](std::stop_token) { statistics.CacheDailyStatisticToDB(); });
        sums.emplace(std::chrono::seconds(1), [this](std::stop_token stop) { Summarise(databases.Main(), stop); });
        if (cleans) purge.Start();
    }

    storage::Databases& databases;
    History history;
    Figures figures;
    FastLog fastLog;
    Statistics statistics;
    SearchIndex searchIndex;
    Purge purge;
    std::optional<base::PeriodicTask> flushes;
    std::optional<base::PeriodicTask> sums;
};

}  // namespace runs
