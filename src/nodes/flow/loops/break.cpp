#include "nodes/flow/condition_node.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// Tells whether its conditions hold. What follows doesn't depend on it: other nodes read it.
class Break final : public ConditionNode {
public:
    using ConditionNode::ConditionNode;

    engine::Outcome Run() override { return Done(json::ToValue(Holds())); }
};

}  // namespace

void AddBreak(engine::Factory& factory, const Services& services) {
    for (const char* key : {"break", "continue"}) factory.Add<Break>(key, services.accounts, services.catalogues);
}

}  // namespace nodes
