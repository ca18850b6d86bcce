#include "agents/places/node_folders.h"

#include <algorithm>

#include "agents/places/work_places.h"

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

void CheckNodeFolders(const WorkPlaces& places, const std::string& user, const std::string& project,
                      const workflows::WorkflowData& document, const std::optional<workflows::WorkflowData>& old) {
    for (const workflows::AppData& app : document.apps) {
        const std::string folder = FolderOf(app);
        // An expression has a value only in a run, which lets it name nothing but the project's folders.
        if (folder.find("{{") != folder.npos || Had(old, app)) continue;
        places.CheckWorkDir(user, project, folder);
    }
}

void NodeFolders::Check(workflows::Change& change) {
    if (change.after && change.document)
        CheckNodeFolders(places_, change.user, change.after->project, *change.document, change.oldDocument);
}

}  // namespace agents
