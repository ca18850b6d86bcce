#include "base/error.h"
#include "engine/parameters/parameters.h"
#include "nodes/code/code_failure.h"
#include "nodes/code/filled_code.h"
#include "nodes/nodes.h"
#include "scripts/bundle.h"
#include "scripts/runner.h"

namespace nodes {
namespace {

// One expression in Lua that is true or false.
class Condition final : public engine::BaseApp {
public:
    Condition(const engine::NodeSetup& setup, scripts::Runner& runner) : BaseApp(setup), runner_(runner) {
        if (engine::Settings(Node().parameters).Text("expr").empty())
            Refuse("expr should be set", base::Because("empty").At("expr"));
    }

    engine::Outcome Run() override {
        try {
            const bool holds = runner_.Holds(Expression(), StopToken());
            return Follow(holds ? "true" : "false", holds);
        } catch (const base::Error& error) {
            Error("DoString error:" + std::string(engine::ForLog(Node(), error.what())));
            return Fail(error.what(), CodeFailure(error.what(), "expr", false), false);
        }
    }

private:
    // Values may come from any caller, so none becomes code, not even one that is the whole expression.
    std::string Expression() const {
        const workflows::Template* written = engine::TemplateOf(Node(), "expr");
        return written ? FilledCondition(*written, ValuesOf(*written)) : Settings().Text("expr");
    }

    scripts::Runner& runner_;
};

}  // namespace

void AddCondition(engine::Factory& factory, const Services& services) {
    factory.Add<Condition>("condition", services.scripts.runner);
}

}  // namespace nodes
