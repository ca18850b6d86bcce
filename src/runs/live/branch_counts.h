#pragma once

#include <cstddef>
#include <map>
#include <set>
#include <utility>
#include <vector>

namespace runs {

// How far the branches of a run have come, for its joins. `engine/joins.cpp` counts them, and begins with the instances
// that are there when the run is read from its rows.
struct BranchCounts {
    // On their way to one join in one pass of its loop.
    struct Arrivals {
        int open = 0;
        bool hasArrived = false;  // any
        bool lacksOne = false;    // one has gone elsewhere, or has failed
    };

    std::size_t counted = 0;                           // of the run's instances
    std::vector<int> open;                             // for each node, how many of its instances haven't ended
    std::map<std::pair<int, int>, Arrivals> inPasses;  // by the join, and the instance that began the pass
    std::set<int> reached;                             // joins outside loops that wait for more than has come
};

}  // namespace runs
