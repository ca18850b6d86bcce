#pragma once

#include <deque>
#include <vector>

#include "base/workers.h"
#include "runs/history/counters.h"
#include "runs/history/endless_runs.h"
#include "runs/history/fast_log.h"
#include "runs/history/history.h"
#include "runs/history/node_figures.h"
#include "runs/history/purge.h"
#include "runs/history/repetitions.h"
#include "runs/history/run_counts.h"
#include "runs/history/search_index.h"
#include "state/bundle.h"
#include "state/duty.h"

namespace runs {

// What remains of runs that have ended: lists, figures, search and cleaning. Built before the runs that it watches.
struct Archive {
    Archive(storage::Databases& databases, accounts::DataOwners& data, state::Bundle& state,
            workflows::Definitions& definitions)
        : databases(databases),
          locks(*state.locks),
          retention(databases),
          history(databases),
          repetitions(databases),
          counters(databases),
          runCounts(databases, counters),
          nodeFigures(databases, counters),
          fastLog(*state.cache),
          searchIndex(databases, definitions),
          endlessRuns(databases),
          purge(databases, &data) {}

    void Watch(OwnedRuns& runs) {
        runs.Observe(fastLog);
        runs.Observe(counters);
        runs.Observe(searchIndex);
        runs.Observe(endlessRuns);
    }

    // Starts the background jobs. Only one of the processes with `cleans` set cleans up at a time.
    void Start(bool cleans);

    storage::Databases& databases;
    state::Locks& locks;
    Retention retention;
    History history;
    Repetitions repetitions;
    Counters counters;
    RunCounts runCounts;
    NodeFigures nodeFigures;
    FastLog fastLog;
    SearchIndex searchIndex;
    EndlessRuns endlessRuns;
    Purge purge;
    std::vector<base::PeriodicTask> tasks;
    std::deque<state::Duty> duties;
};

}  // namespace runs
