/*
 * Registers a node that runs its author's Go code through the plugin runner. The code is taken
 * from the saved parameters and the values from the filled settings, so values reach the function
 * as parameters. A failure arrives either as an error text in the result, which keeps the output,
 * or as a thrown error, and Run turns both into a failed outcome with a reason.
 */
#include <algorithm>

#include "base/not_begun.h"
#include "engine/parameters/parameters.h"
#include "nodes/code/code_failure.h"
#include "nodes/code/params.h"
#include "nodes/nodes.h"
#include "scripts/bundle.h"
#include "scripts/go_plugins.h"

namespace nodes {
namespace {

constexpr std::int64_t kDefaultSeconds = 60;
// Even in nanoseconds this fits into 64 bits: 2^31 seconds are about 2.1e18, and the largest value
// is about 9.2e18.
constexpr std::int64_t kMaxSeconds = std::int64_t(1) << 31;

// Calls a Go function that its author wrote.
class GoPlugin final : public engine::BaseApp {
public:
    GoPlugin(const engine::NodeSetup& setup, scripts::GoPlugins& plugins) : BaseApp(setup), plugins_(plugins) {}

    engine::Outcome Run() override {
        // As it was saved: it is compiled only once, so it holds no values.
        const std::string code = engine::Settings(Node().parameters).Text("code");
        const std::int64_t seconds = Settings().Integer("timeout");
        // A timeout of 5 gives 5 seconds, while 0 or -3 gives 60.
        const std::chrono::seconds limit(seconds > 0 ? std::min(seconds, kMaxSeconds) : kDefaultSeconds);
        try {
            scripts::GoPluginResult result =
                plugins_.Run(Execution().Record().project, code, ParamsOf(Settings()), limit, StopToken());
            if (!result.log.empty()) Info(engine::ForLog(Node(), result.log));
            if (result.error.empty()) return Done(json::Value(result.output));
            // Has to be worked out before the next line moves the error text away.
            const base::Reason reason = CodeFailure(result.error, "code", false);
            return Fail(std::move(result.error), reason, json::Value(result.output));
        } catch (const base::NotBegun&) {
            // A run that hasn't begun leaves as an exception and doesn't become a failed outcome.
            throw;
        } catch (const base::Error& error) {
            base::Reason reason = base::ReasonOf(error);
            if (reason.empty()) reason = CodeFailure(error.what(), "code", true);
            else if (reason.code == "too_slow") reason.setting = "timeout";
            else if (reason.code == "no_run") reason.setting = "code";
            return Fail(error.what(), reason);
        }
    }

private:
    scripts::GoPlugins& plugins_;
};

}  // namespace

void AddGoPlugin(engine::Factory& factory, const Services& services) {
    factory.Add<GoPlugin>("go-plugin", services.scripts.goPlugins);
}

}  // namespace nodes
