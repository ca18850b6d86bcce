#pragma once

#include <deque>
#include <vector>

#include "base/workers.h"
#include "runs/history/fast_log.h"
#include "runs/history/figures.h"
#include "runs/history/history.h"
#include "runs/history/purge.h"
#include "runs/history/search_index.h"
#include "runs/history/statistics.h"
#include "state/bundle.h"
#include "state/duty.h"

namespace runs {

// What remains of runs that have ended: lists, figures, search and cleaning. Built before the runs that it watches.
struct Archive {
    Archive(storage::Databases& databases, state::Bundle& state, workflows::Definitions& definitions)
        : databases(databases),
          locks(*state.locks),
          history(databases),
          figures(databases),
          fastLog(*state.cache),
          statistics(databases),
          searchIndex(databases, definitions),
          purge(databases) {}

    void Watch(Runs& runs) {
        runs.Observe(fastLog);
        runs.Observe(statistics);
        runs.Observe(searchIndex);
    }

    // Starts the background jobs. Only one of the processes with `cleans` set cleans up at a time.
    void Start(bool cleans);

    storage::Databases& databases;
    state::Locks& locks;
    History history;
    Figures figures;
    FastLog fastLog;
    Statistics statistics;
    SearchIndex searchIndex;
    Purge purge;
    std::vector<base::PeriodicTask> tasks;
    std::deque<state::Duty> duties;
};

}  // namespace runs
