/*
 * Finds the circles in a graph of connections that can be entered at one node only, and tells for
 * each node which of them is innermost around it. Dominators walks the graph and settles for each
 * reached node the nearest other one that all ways to it pass. FindCircles then takes a connection
 * that leads back to a node dominating its origin as the end of a circle, and CircleOf gathers the
 * nodes by walking backwards from such ends. Results are written from the largest circle to the
 * smallest, so that inner ones have the last word.
 */
#include "workflows/document/circles.h"

#include <algorithm>
#include <map>
#include <utility>

namespace workflows {
namespace {

// A node dominates another if every way to that one leads through it. Ways begin at `start`; among the nodes to which
// it doesn't lead, where nothing is in front.
class Dominators {
public:
    Dominators(const std::vector<std::vector<int>>& next, int start)
        : previous(next.size()), place_(next.size(), kUnseen), parent_(next.size(), kUnknown) {
        if (start >= 0) Visit(next, start);
        // A connection from a node that `start` doesn't reach into one that it does reach is left
        // out, so it can't spoil an entry. With `start` at -1 nothing is reached yet, and no
        // connection is dropped for this.
        for (int at = 0; at < static_cast<int>(next.size()); ++at)
            for (const int to : next[static_cast<std::size_t>(at)])
                if (to >= 0 && (IsReached(at) || !IsReached(to))) previous[static_cast<std::size_t>(to)].push_back(at);
        // The nodes of a ring with no way in have predecessors, so none of them begins a way and
        // they stay unseen.
        for (int at = 0; at < static_cast<int>(next.size()); ++at)
            if (previous[static_cast<std::size_t>(at)].empty() && !IsReached(at)) Visit(next, at);
        // In reverse, each node comes behind those from which it was found.
        for (bool has_changed = true; std::exchange(has_changed, false);)
            for (auto at = order_.rbegin(); at != order_.rend(); ++at) has_changed |= Update(*at);
    }

    bool IsReached(int node) const { return place_[static_cast<std::size_t>(node)] != kUnseen; }
    bool Dominates(int node, int other) const {
        while (other != kRoot && place_[static_cast<std::size_t>(other)] < place_[static_cast<std::size_t>(node)])
            other = parent_[static_cast<std::size_t>(other)];
        return other == node;
    }

    std::vector<std::vector<int>> previous;

private:
    static constexpr int kUnseen = -1;
    static constexpr int kRoot = -1;
    static constexpr int kUnknown = -2;

    void Visit(const std::vector<std::vector<int>>& next, int start) {
        std::vector<std::pair<int, std::size_t>> path{{start, 0}};
        place_[static_cast<std::size_t>(start)] = 0;
        parent_[static_cast<std::size_t>(start)] = kRoot;
        while (!path.empty()) {
            auto& [node, edge] = path.back();
            const auto& from = next[static_cast<std::size_t>(node)];
            if (edge == from.size()) {
                place_[static_cast<std::size_t>(node)] = static_cast<int>(order_.size());
                order_.push_back(node);
                path.pop_back();
                continue;
            }
            // `edge` has to move on before emplace_back below, which may invalidate this reference
            // into `path`.
            const int to = from[edge++];
            if (to < 0 || place_[static_cast<std::size_t>(to)] != kUnseen) continue;
            // The 0 only marks the node as seen. Its real place is known once everything behind it
            // is done.
            place_[static_cast<std::size_t>(to)] = 0;
            path.emplace_back(to, 0);
        }
    }

    bool Update(int node) {
        if (parent_[static_cast<std::size_t>(node)] == kRoot) return false;
        int found = kUnknown;
        for (const int other : previous[static_cast<std::size_t>(node)]) {
            // In the first round, the origin of a way back may have no parent yet; the next round
            // counts it.
            if (!IsReached(other) || parent_[static_cast<std::size_t>(other)] == kUnknown) continue;
            found = found == kUnknown ? other : Common(found, other);
        }
        return std::exchange(parent_[static_cast<std::size_t>(node)], found) != found;
    }

    int Common(int one, int other) const {
        // The side with the lower place climbs. With s -> a -> c and s -> b -> c the places are c
        // 0, a 1, b 2, s 3: for c, first a climbs to s, then b does, and s is the result.
        while (one != other) {
            if (one == kRoot || other == kRoot) return kRoot;
            int& lower = place_[static_cast<std::size_t>(one)] < place_[static_cast<std::size_t>(other)] ? one : other;
            lower = parent_[static_cast<std::size_t>(lower)];
        }
        return one;
    }

    std::vector<int> place_;   // in `order_`
    std::vector<int> order_;   // each node behind those that it leads to
    std::vector<int> parent_;  // the nearest node that dominates it
};

// What can get back to `entry` by these last steps without passing it.
std::vector<int> CircleOf(int entry, std::vector<int> ends, const Dominators& graph) {
    std::vector<bool> is_in(graph.previous.size());
    // Marking the entry beforehand stops the walk there. It also stands first in `circle`, where
    // FindCircles looks for it.
    is_in[static_cast<std::size_t>(entry)] = true;
    std::vector<int> circle{entry};
    while (!ends.empty()) {
        const int node = ends.back();
        ends.pop_back();
        if (!graph.IsReached(node) || is_in[static_cast<std::size_t>(node)]) continue;
        is_in[static_cast<std::size_t>(node)] = true;
        circle.push_back(node);
        const auto& from = graph.previous[static_cast<std::size_t>(node)];
        ends.insert(ends.end(), from.begin(), from.end());
    }
    return circle;
}

}  // namespace

Circles FindCircles(const std::vector<std::vector<int>>& next, int start) {
    const Dominators graph(next, start);
    std::map<int, std::vector<int>> ends;  // by the entry: from where a circle leads back to it
    // Where a circle can be entered at several nodes, none of these dominates the others, so no
    // entry is recorded for it.
    for (int node = 0; node < static_cast<int>(next.size()); ++node)
        for (const int to : next[static_cast<std::size_t>(node)])
            if (to >= 0 && graph.IsReached(node) && graph.Dominates(to, node)) ends[to].push_back(node);
    std::vector<std::vector<int>> circles;
    for (auto& [entry, last] : ends) circles.push_back(CircleOf(entry, std::move(last), graph));
    // One within another is smaller.
    std::ranges::sort(circles, std::ranges::greater(), &std::vector<int>::size);
    Circles found{.entry = std::vector<int>(next.size(), -1), .outerEntry = std::vector<int>(next.size(), -1)};
    for (const auto& circle : circles) {
        const auto entry = static_cast<std::size_t>(circle.front());
        // This must precede the loop below: until then the node still has the entry of the larger
        // circle around it.
        found.outerEntry[entry] = found.entry[entry];
        for (const int node : circle) found.entry[static_cast<std::size_t>(node)] = circle.front();
    }
    return found;
}

}  // namespace workflows
