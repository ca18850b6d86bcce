#pragma once

#include <functional>

#include "api/frame/reply.h"

namespace runs {
struct Snapshot;
}

namespace api {

// A run with its nodes' latest outputs. Where others are left out, `runtime.earlier` says how many.
json::Object LatestOutputs(const runs::Snapshot& run);

// Leaves out of it the data of the run's start if it is long, and what is long in the settings of nodes and in what
// they became in the run; these nodes are marked as `shortened`.
void ShortenInputs(json::Object& answer);

// A run with all outputs of its nodes, which may be larger than the memory: it is written to a file, from which it is
// sent. `read` reads the first outputs of a node.
using ReadFirst =
    std::function<void(const std::string& node, std::size_t count, const std::function<void(std::string)>&)>;
http::Response AllOutputs(const runs::Snapshot& run, const ReadFirst& read);

// An answer within the envelope whose value is already written as JSON.
http::Response JsonResponse(std::string body);

}  // namespace api
