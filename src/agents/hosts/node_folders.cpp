#include "agents/hosts/node_folders.h"

#include <algorithm>

#include "agents/hosts/work_places.h"

namespace agents {
namespace {

// What the node has been given, expressions and all; "" for the usual folder.
std::string FolderOf(const workflows::AppData& app) {
    const json::Value* const folder = app.template_ == "agent-app" ? app.parameters.if_contains("work_dir") : nullptr;
    return folder && folder->is_string() ? std::string(folder->get_string()) : std::string();
}

bool Had(const std::optional<workflows::WorkflowData>& document, const workflows::AppData& app) {
    return document && std::ranges::any_of(document->apps, [&](const workflows::AppData& old) {
               return old.instId == app.instId && FolderOf(old) == FolderOf(app);
           });
}

}  // namespace

void NodeFolders::Check(workflows::Change& change) {
    if (!change.after || !change.document) return;
    for (const workflows::AppData& app : change.document->apps) {
        const std::string folder = FolderOf(app);
        // An expression has a value only in a run, which lets it name nothing but the project's folders.
        if (folder.find("{{") != folder.npos || Had(change.oldDocument, app)) continue;
        places_.CheckWorkDir(change.user, change.after->project, folder);
    }
}

}  // namespace agents
