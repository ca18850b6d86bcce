/*
 * Reads from a request's headers which run sent it, and decides from that and the caller whether a
 * person started the new run.
 */
#include "api/workflows/source.h"

#include <algorithm>
#include <charconv>

#include "api/frame/caller.h"

namespace api {
namespace {

constexpr std::size_t kMaxUidLength = 32;
constexpr std::int64_t kMaxAgentDepth = 10;  // anybody may send the header, and each depth has threads of its own

}  // namespace

runs::ParentRun SourceOf(const http::Headers& headers) {
    runs::ParentRun source;
    // A longer uid is dropped, not cut.
    if (const auto uid = headers.Get("X-Source-Execution-Uid"); uid.size() <= kMaxUidLength) source.uid = uid;
    source.nodeId = headers.Get("X-Source-Node-Id");
    source.nodeName = headers.Get("X-Source-Node-Name");
    const std::string_view depth = headers.Get("X-Source-Agent-Depth");
    // Text that is no number, or one too large for the type, leaves the default in place. The
    // result is then held between 0 and 10: "-3" gives 0 and "50" gives 10.
    std::from_chars(depth.data(), depth.data() + depth.size(), source.agentDepth);
    source.agentDepth = std::clamp<std::int64_t>(source.agentDepth, 0, kMaxAgentDepth);
    return source;
}

std::string StarterOf(const Caller& caller, const http::Headers& headers) {
    const bool is_by_hand = caller.IsPerson() || (caller.IsAgent() && SourceOf(headers).uid.empty());
    return is_by_hand ? caller.user : "";
}

}  // namespace api
