/*
 * Sends the run down the "true" or the "false" branch by its conditions, once BeforeRun has marked
 * those that lack a variable.
 */
#include "nodes/flow/condition_node.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

class If final : public ConditionNode {
public:
    using ConditionNode::ConditionNode;

    void BeforeRun() override { NeedVariables(); }

    engine::Outcome Run() override {
        const std::optional<bool> holds = Holds();
        // Without a result the run follows "false", but the output is made from the optional
        // itself, not from that default.
        return Follow(holds.value_or(false) ? "true" : "false", json::ToValue(holds));
    }
};

}  // namespace

void AddIf(engine::Factory& factory, const Services& services) {
    factory.Add<If>("IF", services.accounts, services.catalogues);
}

}  // namespace nodes
