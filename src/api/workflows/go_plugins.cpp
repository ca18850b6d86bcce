/*
 * Compiles and runs the Go code held in workflow nodes. The debug route runs one piece of code as
 * a trial and returns its output and log. CompileAndUpdateGoPlugin takes a saved document,
 * collects its code with SourcesOf and registers each piece on a worker thread, which then sends
 * the held-back answer to the save. Both paths turn compile errors into texts for the person at
 * the editor.
 */
#include "api/workflows/go_plugins.h"

#include <algorithm>

#include "api/frame/routes.h"
#include "api/frame/trials.h"
#include "config/settings.h"
#include "engine/node.h"
#include "scripts/go_plugins.h"
#include "workflows/document/node_types.h"

namespace api {

namespace {

using base::codes::kInvalidParams;
using base::codes::kPermissionDenied;

constexpr std::chrono::seconds kTrialLimit{30};

struct Trial {
    std::int64_t workflowId = 0;
    std::string nodeId;
    std::string code;
};
BOOST_DESCRIBE_STRUCT(Trial, (), (workflowId, nodeId, code))

struct TrialResult {
    std::string output;
    std::string log;
};
BOOST_DESCRIBE_STRUCT(TrialResult, (), (output, log))

struct Source {
    std::string node;
    std::string code;
};

// Entries follow the order of the nodes and then of their settings. A node type with two settings
// of kind "source" gives two entries under the same node name.
std::vector<Source> SourcesOf(const workflows::WorkflowData& document, const workflows::NodeTypes& types) {
    std::vector<Source> sources;
    for (const workflows::AppData& app : document.apps)
        for (const workflows::NodeSetting& setting : types.Traits(app.template_).settings)
            if (setting.kind == "source")
                sources.push_back({app.name, engine::Settings(app.parameters).Text(setting.key)});
    return sources;
}

}  // namespace

void GoPluginApi::Register(Routes& routes) {
    routes.Post(
        "/workflow/debug_go_plugin", Right::Write,
        [this](const Caller& caller, const Trial& request, const Reply& reply) {
            if (settings_.isCloudQuenriftHost) throw base::Error(kPermissionDenied);
            const std::string& node = request.nodeId;
            // The id must be usable as a plain name: "a/b", ".." and an empty id are refused. It
            // is only checked, and the run below doesn't receive it.
            if (node.empty() || node == "." || node == ".." || node.find_first_of("/\\") != std::string::npos)
                throw caller.Refusal(kInvalidParams, "invalid_request_param");
            trials_.Run(
                caller, reply,
                [&plugins = plugins_, project = caller.project, code = request.code](const std::stop_token& gone) {
                    try {
                        const scripts::GoPluginResult result = plugins.Run(project, code, {}, kTrialLimit, gone);
                        if (!result.error.empty())
                            throw base::Error(kInvalidParams,
                                              result.log.empty() ? result.error : result.log + "\n" + result.error);
                        return json::ToValue(TrialResult{result.output, result.log});
                    } catch (const base::Error& error) {
                        // This also catches the error thrown just above. Text and cause are kept,
                        // and the code becomes kInvalidParams for all of them.
                        throw base::Error(kInvalidParams, error.what(), error.Cause());
                    }
                });
        });
}

void GoPluginApi::CompileAndUpdateGoPlugin(const Caller& caller, const workflows::WorkflowData& saved,
                                           const Reply& reply, json::Object answer) {
    std::vector<Source> sources = SourcesOf(saved, types_);
    // The hosted service never runs them.
    if (sources.empty() || settings_.isCloudQuenriftHost) return reply.Send(Ok(answer));
    workers_.Post([this, caller, sources = std::move(sources), reply, answer = std::move(answer)] {
        // A failure doesn't end the loop, so later sources are still registered. If the second and
        // third of three fail, the answer names the second.
        std::exception_ptr first;
        for (const Source& source : sources) {
            try {
                plugins_.RegisterOrUpdateGoPlugin(caller.project, source.code, {});
            } catch (const base::Error& error) {
                const std::string text = caller.Text("notice_go_plugin_failed", source.node) + "\n" + error.what();
                if (!first) first = std::make_exception_ptr(base::Error(base::codes::kInternal, text, error.Cause()));
            }
        }
        if (first) reply.Fail(first);
        else reply.Send(Ok(answer));
    });
}

}  // namespace api
