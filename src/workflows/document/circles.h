#pragma once

#include <vector>

namespace workflows {

struct Circles {
    // For each node the one at which the innermost circle around it is entered and goes on with its next pass; -1 where
    // there is none, or a circle that can be entered at several nodes.
    std::vector<int> entry;
    // For each of these entries, that of the next circle around its own; -1 where there is none.
    std::vector<int> outerEntry;
};

// `next` has the connections, -1 for those that lead nowhere. Runs begin at `start`, -1 if nobody knows: what it
// doesn't lead to enters none of their circles.
Circles FindCircles(const std::vector<std::vector<int>>& next, int start);

}  // namespace workflows
