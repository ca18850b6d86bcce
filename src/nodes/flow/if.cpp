#include "engine/conditions/conditions.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

class If final : public engine::BaseApp {
public:
    explicit If(const engine::NodeSetup& setup) : BaseApp(setup), relation_(Settings().Text("relation")) {
        if (const json::Value* list = Settings().Find("condition_list")) json::Read(*list, conditions_);
    }

    engine::Outcome Run() override {
        const std::optional<bool> holds = engine::HandleCondition(conditions_, relation_);
        return Follow(holds.value_or(false) ? "true" : "false", json::ToValue(holds));
    }

private:
    std::vector<engine::Condition> conditions_;
    const std::string relation_;
};

}  // namespace

void AddIf(engine::Factory& factory, const Services&) { factory.Add<If>("IF"); }

}  // namespace nodes
