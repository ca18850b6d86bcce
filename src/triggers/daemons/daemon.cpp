/*
 * Describes the table of daemon rows and reads from a workflow's document what its daemon node
 * shall run. The language stays a plain name until `DaemonLanguage` is asked whether it can run.
 */
#include "triggers/daemons/daemon.h"

#include "engine/node.h"
#include "workflows/document/live_start.h"

namespace triggers {

storage::Layout Daemon::Table() {
    return {.table = "daemon",
            .lengths = {{"name", 200}, {"pid", 20}, {"filename", 255}, {"execute_ip", 32}},
            .indexed = {"workflow_id"}};
}

// The count is passed on unchecked: `Daemons::Check` refuses one above the limit, and
// `Daemons::Write` takes a negative one as 0.
std::optional<DaemonConfig> GetDaemonConfig(const workflows::WorkflowData& document) {
    const workflows::AppData* const node = workflows::LiveStart(document, kDaemonNode);
    if (!node) return std::nullopt;
    const engine::Settings settings(node->parameters);
    return DaemonConfig{.processCount = settings.Integer("process_count"),
                        .language = settings.Text("language"),
                        .code = settings.Text("code")};
}

std::optional<scripts::Language> DaemonLanguage(std::string_view name) {
    if (name == "python3" || name == "python") return scripts::Language::Python;
    if (name == "nodejs") return scripts::Language::JavaScript;
    if (name == "php") return scripts::Language::Php;
    return std::nullopt;
}

}  // namespace triggers
