#include "api/workflows/source.h"

#include <algorithm>
#include <charconv>

#include "runs/records/execution.h"

namespace api {
namespace {

constexpr std::size_t kMaxUidLength = 32;
constexpr std::int64_t kMaxAgentDepth = 10;  // anybody may send the header, and each depth has threads of its own

}  // namespace

void TakeSource(const http::Headers& headers, runs::Execution& execution) {
    if (const auto uid = headers.Get("X-Source-Execution-Uid"); uid.size() <= kMaxUidLength) execution.pUid = uid;
    execution.pNodeId = headers.Get("X-Source-Node-Id");
    execution.pNodeName = headers.Get("X-Source-Node-Name");
    const std::string_view depth = headers.Get("X-Source-Agent-Depth");
    std::from_chars(depth.data(), depth.data() + depth.size(), execution.agentDepth);
    execution.agentDepth = std::clamp<std::int64_t>(execution.agentDepth, 0, kMaxAgentDepth);
}

}  // namespace api
