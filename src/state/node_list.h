#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/json/json.h"

namespace state {

struct MemoryFigures {
    double total = 0;  // in bytes, as the next two
    double available = 0;
    double used = 0;
    double usedPercent = 0;
};
BOOST_DESCRIBE_STRUCT(MemoryFigures, (), (total, available, used, usedPercent))

// A machine of the installation and its load.
struct NodeInfo {
    std::string ip;
    MemoryFigures memory;
    double cpuPercent = 0;
    double diskPercent = 0;  // of the working folder's disk
};

class NodeList {
public:
    virtual ~NodeList() = default;
    // The machines on which a process lives.
    virtual std::vector<NodeInfo> GetNodeList() = 0;
};

// This machine alone. Its processor load is the mean since the last call.
std::unique_ptr<NodeList> LocalNodeList();

}  // namespace state
