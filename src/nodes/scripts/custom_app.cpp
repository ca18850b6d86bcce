/*
 * Registers a node kind whose code and settings schema come from a stored record that people
 * wrote. The constructor looks the record up and builds the whole description of the run: code,
 * merged settings and time limit. Run hands that description to the script runner, copies the
 * returned log lines to the node's own log and turns the result into an outcome. While merging the
 * settings the constructor also notes whether variables came in through the record's defaults, and
 * the log lines written later depend on that.
 */
#include <fmt/format.h>

#include "engine/parameters/parameters.h"
#include "http/client/client.h"
#include "nodes/code/code_failure.h"
#include "nodes/nodes.h"
#include "scripts/bundle.h"
#include "scripts/custom_code.h"
#include "scripts/runner.h"
#include "workflows/bundle.h"
#include "workflows/custom_apps/code_settings.h"
#include "workflows/custom_apps/custom_apps.h"

namespace nodes {
namespace {

// Runs a kind of node that people wrote themselves.
class CustomAppNode final : public engine::BaseApp {
public:
    CustomAppNode(const engine::NodeSetup& setup, workflows::CustomApps& apps, scripts::Runner& runner)
        : BaseApp(setup), runner_(runner) {
        const std::string& uid = App().template_;
        const std::string& project = Execution().Record().project;
        auto app = apps.GetCustomAppByUid(project, uid);
        // An app with a status other than 1 gets the same answer as an unknown uid.
        if (!app || app->status != 1) base::ThrowInvalid("invalid app template:" + uid, base::Because("no_such_node"));
        if (app->code.empty()) base::ThrowInvalid("custom app code is empty: " + app->name);
        code_ = {.lang = std::move(app->lang),
                 .code = std::move(app->code),
                 .parameters = workflows::CodeSettings(app->parametersSchema, WithLacking(*app, setup)),
                 .project = project,
                 .author = app->Home(),
                 .name = "customapp#" + Execution().Uid()};
        // The limit is worked out from the merged settings, so this has to follow the assignment
        // of code_.
        code_.limit = scripts::CustomLimit(code_.parameters);
    }

    engine::Outcome Run() override {
        scripts::CustomResult result = runner_.RunCustom(code_, StopToken());
        for (const auto& [level, message] : result.logs) {
            const std::string line = fmt::format("[custom_app] {}", ForLog(message));
            if (level == "error") Error(line);
            else if (level == "warn") Warn(line);
            else Info(line);
        }
        // The log lines are written before this check, so a failed run keeps them too.
        if (result.error.empty()) return Done(std::move(result.output));
        Error(fmt::format("custom app error: {}", ForLog(result.error)));
        return Fail(result.error, Blame(result));
    }

private:
    // Those who write the node can change its defaults at any time, so in another project these read no variables.
    json::Object WithLacking(const workflows::CustomApp& app, const engine::NodeSetup& setup) {
        json::Object lacking =
            workflows::LackingSettings(app.parametersSchema, app.parametersDefault, setup.parameters);
        const std::string& project = Execution().Record().project;
        if (app.Home() == project && engine::HasText(lacking, engine::ReadsEnvironment)) {
            lacking = engine::WithVariables(std::move(lacking), project, setup.environment);
            has_secret_ = true;
        }
        json::Object settings = setup.parameters;
        // insert skips keys that are already there, so what the node sets wins over a default.
        settings.insert(lacking.begin(), lacking.end());
        return settings;
    }

    // engine::ForLog is given just the node and the text, and the node's settings don't contain
    // variables that came in through the defaults. Once there are such variables, the whole text
    // is replaced.
    std::string_view ForLog(std::string_view text) const { return has_secret_ ? "***" : engine::ForLog(Node(), text); }

    // The runner's own reason comes first, and the error text is searched only when there is none.
    // The last case names no setting, as the code isn't among the settings of this node.
    static base::Reason Blame(const scripts::CustomResult& result) {
        if (result.reason.code == "too_slow") return base::Reason(result.reason).At("timeout");
        if (!result.reason.empty()) return result.reason;
        if (result.error.find(http::kInnerAddress) != std::string::npos) return base::Because("inner_address");
        return CodeFailure(result.error, "", false);
    }

    scripts::Runner& runner_;
    scripts::CustomCode code_;
    bool has_secret_ = false;  // in what the node itself doesn't set
};

}  // namespace

void AddCustomApp(engine::Factory& factory, const Services& services) {
    factory.Add<CustomAppNode>("custom-app", services.workflows.customApps, services.scripts.runner);
}

}  // namespace nodes
