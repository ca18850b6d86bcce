#include "base/error.h"
#include "nodes/nodes.h"
#include "scripts/runner.h"

namespace nodes {
namespace {

// One expression in Lua that is true or false.
class Condition final : public engine::BaseApp {
public:
    Condition(const engine::NodeSetup& setup, scripts::Runner& runner)
        : BaseApp(setup), runner_(runner), expression_(Settings().Text("expr")) {
        if (expression_.empty()) Refuse("expr should be set");
    }

    engine::Outcome Run() override {
        try {
            const bool holds = runner_.Holds(expression_, StopToken());
            return Follow(holds ? "true" : "false", holds);
        } catch (const base::Error& error) {
            return Fail(error.what(), false);
        }
    }

private:
    scripts::Runner& runner_;
    const std::string expression_;
};

}  // namespace

void AddCondition(engine::Factory& factory, const Services& services) {
    factory.Add<Condition>("condition", services.scripts);
}

}  // namespace nodes
