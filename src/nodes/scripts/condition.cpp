#include "nodes/nodes.h"
#include "scripts/runner.h"

namespace nodes {
namespace {

constexpr std::chrono::seconds kLimit{60};

// One expression in Lua that is true or false.
class Condition final : public engine::BaseApp {
public:
    Condition(const engine::NodeSetup& setup, scripts::Runner& runner)
        : BaseApp(setup), runner_(runner), expression_(Settings().Text("expr")) {
        if (expression_.empty()) Refuse("expr should be set");
    }

    engine::Outcome Run() override {
        const auto [why, returned] =
            runner_.Evaluate(scripts::Embedded::Lua, {.code = expression_, .isCondition = true}, kLimit,
                             Execution().About().project, StopToken());
        if (why == scripts::Ended::Why::Stopped) return Fail(std::string(scripts::Runner::kCanceled), false);
        if (why == scripts::Ended::Why::TimedOut) return Fail("the expression takes more than 60 seconds", false);
        if (!returned.error.empty()) return Fail(returned.error, false);
        const bool holds = returned.value.as_bool();
        return Follow(holds ? "true" : "false", holds);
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
