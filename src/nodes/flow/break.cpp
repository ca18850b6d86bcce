#include "engine/conditions/conditions.h"
#include "nodes/nodes.h"

namespace nodes {
namespace {

// Tells whether its conditions hold. What follows doesn't depend on it: other nodes read it.
class Break final : public engine::BaseApp {
public:
    explicit Break(const engine::NodeSetup& setup) : BaseApp(setup), relation_(Settings().Text("relation")) {
        if (const json::Value* list = Settings().Find("condition_list")) json::Read(*list, conditions_);
    }

    engine::Outcome Run() override { return Done(json::ToValue(engine::HandleCondition(conditions_, relation_))); }

private:
    std::vector<engine::Condition> conditions_;
    const std::string relation_;
};

}  // namespace

void AddBreak(engine::Factory& factory, const Services&) {
    for (const char* key : {"break", "continue"}) factory.Add<Break>(key);
}

}  // namespace nodes
