#pragma once

#include <string_view>
#include <unordered_map>
#include <vector>

#include "workflows/document/document.h"

namespace workflows {

// For each node whether it can reach itself by these ways to others, -1 for those that lead nowhere.
std::vector<bool> FindLoops(const std::vector<std::vector<int>>& next);

// The nodes of a document by index, and their connections. It refers to the ids of `apps`, which must outlive it.
struct Graph {
    static constexpr int kUnknown = -1;

    explicit Graph(const std::vector<AppData>& apps);

    // The first node with this id, or kUnknown.
    int Find(std::string_view inst_id) const;

    std::unordered_map<std::string_view, int> byId;
    std::vector<std::vector<int>> next;  // by `connections`; kUnknown where an id names no node
    std::vector<bool> inLoop;            // the node can reach itself
};

}  // namespace workflows
