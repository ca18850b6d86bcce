/*
 * Translates a document's ids and connections into indices and marks the nodes that lie on a
 * cycle. The constructor's steps build on each other: Find needs the filled `byId`, and FindLoops
 * needs the finished `next`.
 */
#include "workflows/document/graph.h"

#include <algorithm>

namespace workflows {

// Tarjan's strongly connected components with a stack of its own, because a long chain would overflow the thread's.
std::vector<bool> FindLoops(const std::vector<std::vector<int>>& next) {
    // `edge` is the next connection to try, so a node resumes there once a successor is done.
    struct Visit {
        int node;
        std::size_t edge;
    };
    const int count = static_cast<int>(next.size());
    std::vector<bool> in_loop(next.size()), is_open(next.size());
    // `number` is the order of entry, `lowest` the smallest number known to be reachable among
    // open nodes. With 0 to 1, 1 to 2 and 2 to 1, the numbers are 1, 2, 3; node 2 gets lowest 2,
    // so it stays open until node 1 closes both as a loop.
    std::vector<int> number(next.size(), 0), lowest(next.size(), 0);  // 0: not seen
    std::vector<int> open;
    std::vector<Visit> path;
    int seen = 0;

    const auto enter = [&](int node) {
        number[node] = lowest[node] = ++seen;
        is_open[node] = true;
        open.push_back(node);
        path.push_back({node, 0});
    };
    const auto leave = [&](int node) {
        path.pop_back();
        if (!path.empty()) lowest[path.back().node] = std::min(lowest[path.back().node], lowest[node]);
        if (lowest[node] != number[node]) return;
        // A group of one is no loop by itself; a node connected to itself has been marked already,
        // when that connection was read.
        const bool alone = open.back() == node;
        for (int member = -1; member != node;) {
            member = open.back();
            open.pop_back();
            is_open[member] = false;
            if (!alone) in_loop[member] = true;
        }
    };

    for (int start = 0; start < count; ++start) {
        if (number[start] != 0) continue;
        enter(start);
        while (!path.empty()) {
            auto& [node, edge] = path.back();
            if (edge == next[node].size()) {
                leave(node);
                continue;
            }
            // `edge` moves on before enter() is called, which may reallocate `path` and leave both
            // references dangling.
            const int to = next[node][edge++];
            if (to == Graph::kUnknown) continue;
            if (to == node) in_loop[node] = true;
            else if (number[to] == 0) enter(to);
            else if (is_open[to]) lowest[node] = std::min(lowest[node], number[to]);
        }
    }
    return in_loop;
}

Graph::Graph(const std::vector<AppData>& apps) : next(apps.size()) {
    byId.reserve(apps.size());
    // emplace keeps the first node of a repeated id. Empty ids stay out, so an empty connection
    // becomes kUnknown.
    for (std::size_t at = 0; at < apps.size(); ++at)
        if (!apps[at].instId.empty()) byId.emplace(apps[at].instId, static_cast<int>(at));
    for (std::size_t at = 0; at < apps.size(); ++at) {
        next[at].reserve(apps[at].connections.size());
        for (const std::string& to : apps[at].connections) next[at].push_back(Find(to));
    }
    inLoop = FindLoops(next);
}

int Graph::Find(std::string_view inst_id) const {
    const auto found = byId.find(inst_id);
    return found == byId.end() ? kUnknown : found->second;
}

}  // namespace workflows
