#pragma once

#include <string>
#include <vector>

#include "engine/node.h"

namespace engine {

// The failure of a node as its handler gets it.
struct ErrorData {
    std::int64_t workflowId = 0;
    std::string workflowName;
    std::string executionUid;
    std::string errorAppName;
    std::string errorAppInstId;
    std::string error;
    base::Time createAt;

    static constexpr json::Keys kJsonKeys = json::Keys::Capital;
};
BOOST_DESCRIBE_STRUCT(ErrorData, (),
                      (workflowId, workflowName, executionUid, errorAppName, errorAppInstId, error, createAt))

// The message alone of a failed instance, whose `error` is such data unless its node's policy ignores failures.
std::string MessageOf(const workflows::Definition::Node& node, const runs::Instance& failed);

class Factory;

// Hands a failure that its node's policy did not absorb to the node's own exception branch, or else fails the run and
// starts the document's error trigger, once. Where other branches lead there, too, it is one of those that arrive. The
// caller has locked the run.
void RouteFailure(runs::Run& run, std::size_t number, const std::string& error, const Factory& factory,
                  std::vector<std::size_t>& ready);

}  // namespace engine
