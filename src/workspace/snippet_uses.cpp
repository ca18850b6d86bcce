/*
 * Keeps a table of which stored workflow names which snippet, and answers from it who uses a path.
 * On a save, the workflow's old rows are deleted and new ones are collected from its nodes'
 * parameters, through the same connection.
 */
#include "workspace/snippet_uses.h"

#include <set>
#include <string>

#include "workspace/snippet.h"

namespace workspace {
namespace {

constexpr std::string_view kStored = "trigger";
constexpr std::string_view kReference = "reference";

// A missing key and a value of another type both give an empty text, so callers need only one
// check.
std::string_view TextOf(const json::Object& object, std::string_view key) {
    const json::Value* value = object.if_contains(key);
    return value && value->is_string() ? std::string_view(value->get_string()) : std::string_view();
}

// A node that runs several scripts names them deeper in its parameters.
void Collect(const json::Value& value, std::set<std::string>& paths) {
    if (const json::Array* list = value.if_array())
        for (const json::Value& item : *list) Collect(item, paths);
    // Lists end here after their items were visited, and plain values end here at once; this stops
    // the recursion.
    const json::Object* object = value.if_object();
    if (!object) return;
    const std::string_view snippet = TextOf(*object, "snippet");
    if (!snippet.empty() && TextOf(*object, "snippet_operation") == kReference) paths.emplace(snippet);
    // These are always references.
    if (const json::Value* list = object->if_contains("snippet_list"); list && list->is_array())
        for (const json::Value& item : list->get_array())
            if (item.is_string()) paths.emplace(item.get_string());
    for (const auto& member : *object) Collect(member.value(), paths);
}

}  // namespace

// One workflow may have several nodes with the same snippet, hence "distinct". The path is
// compared as stored text.
std::vector<std::int64_t> SnippetUses::GetWorkflowIdsWithReferenceOperationBySnippet(std::string_view project,
                                                                                     std::string_view filepath) {
    return databases_.Main().Read([&](storage::Connection& connection) {
        return connection.List<std::int64_t>(
            "select distinct workflow_id from app_serverless where project=? and snippet=? and mode=? and "
            "snippet_operation=? order by workflow_id",
            project, filepath, kStored, kReference);
    });
}

void SnippetUses::Write(storage::Connection& connection, const workflows::Change& change) {
    // A workflow that remains but comes without its document keeps its rows, as there is nothing
    // to collect from.
    if (change.after && !change.document) return;
    if (!change.after) {
        connection.Delete<AppServerless>("where workflow_id=?", change.Id());
        return;
    }
    // Rows of another mode, and those without a snippet, aren't made below and must stay.
    connection.Delete<AppServerless>("where workflow_id=? and mode=? and snippet<>''", change.Id(), kStored);
    for (const workflows::AppData& app : change.document->apps) {
        // The set gives a node one row per path, even if its parameters name the same path twice.
        std::set<std::string> paths;
        Collect(app.parameters, paths);
        for (const std::string& path : paths) {
            AppServerless use{.project = change.after->project,
                              .user = change.after->user,
                              .workflowId = change.Id(),
                              .mode = std::string(kStored),
                              .nodeId = app.instId,
                              .name = app.name,
                              .snippet = path,
                              .snippetOperation = std::string(kReference)};
            connection.Insert(use);
        }
    }
}

}  // namespace workspace
