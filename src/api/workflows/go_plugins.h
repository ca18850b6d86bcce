#pragma once

#include "base/workers.h"
#include "workflows/document/document.h"

namespace config {
struct CmdFlag;
}
namespace scripts {
class GoPlugins;
}
namespace workflows {
class NodeTypes;
}

namespace api {

struct Caller;
class Reply;
class Routes;
class Trials;

// The nodes whose code is compiled: when their workflow is saved, and when somebody tries it out.
class GoPluginApi {
public:
    GoPluginApi(const config::CmdFlag& settings, const workflows::NodeTypes& types, scripts::GoPlugins& plugins,
                Trials& trials)
        : settings_(settings), types_(types), plugins_(plugins), trials_(trials) {}

    void Register(Routes& routes);

    // Sends the answer to the save of a document once its code is compiled, or the first failure if there is one. Runs
    // that come earlier compile it themselves.
    void CompileAndUpdateGoPlugin(const Caller& caller, const workflows::WorkflowData& saved, const Reply& reply,
                                  json::Object answer);

private:
    const config::CmdFlag& settings_;
    const workflows::NodeTypes& types_;
    scripts::GoPlugins& plugins_;
    Trials& trials_;
    base::Workers workers_{"compiler", 4};
};

}  // namespace api
