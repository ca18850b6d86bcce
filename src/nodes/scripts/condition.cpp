#include "accounts/projects/env_vars.h"
#include "base/error.h"
#include "engine/parameters.h"
#include "nodes/nodes.h"
#include "nodes/scripts/filled_code.h"
#include "scripts/runner.h"

namespace nodes {
namespace {

// One expression in Lua that is true or false.
class Condition final : public engine::BaseApp {
public:
    Condition(const engine::NodeSetup& setup, scripts::Runner& runner, accounts::EnvVars& environment)
        : BaseApp(setup), runner_(runner), environment_(environment), node_(setup.run.NodeOf(setup.instance)) {
        if (engine::Settings(node_.parameters).Text("expr").empty()) Refuse("expr should be set");
    }

    engine::Outcome Run() override {
        try {
            const bool holds = runner_.Holds(Expression(), StopToken());
            return Follow(holds ? "true" : "false", holds);
        } catch (const base::Error& error) {
            Error("DoString error:" + std::string(engine::ForLog(node_, error.what())));
            return Fail(error.what(), false);
        }
    }

private:
    // Values may come from any caller, so none becomes code, not even one that is the whole expression.
    std::string Expression() const {
        const workflows::Template* written = engine::TemplateOf(node_, "expr");
        if (!written) return Settings().Text("expr");
        const std::lock_guard lock(Execution().mutex);
        const engine::Scope scope{.run = Execution(), .instance = Instance(), .environment = environment_};
        return FilledCondition(*written, engine::ValuesOf(*written, scope));
    }

    scripts::Runner& runner_;
    accounts::EnvVars& environment_;
    const workflows::Definition::Node& node_;
};

}  // namespace

void AddCondition(engine::Factory& factory, const Services& services) {
    factory.Add<Condition>("condition", services.scripts, services.environment);
}

}  // namespace nodes
