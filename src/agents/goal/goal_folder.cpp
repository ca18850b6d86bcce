#include "agents/goal/goal_folder.h"

#include "agents/goal/yaml_values.h"
#include "base/error.h"
#include "base/text/values.h"
#include "workspace/files/project_files.h"

namespace agents {
namespace {

constexpr std::size_t kMaxFile = 4 << 20;

json::Object ObjectIn(json::Value value) {
    if (value.is_null()) return {};
    if (!value.is_object()) base::ThrowInvalid("no object");
    return std::move(value.get_object());
}

std::string TitleIn(const json::Object& object) {
    const json::Value* const title = object.if_contains("title");
    return title && title->is_string() ? std::string(title->get_string()) : "";
}

}  // namespace

GoalDirPayload LoadGoalDir(const workspace::ProjectFiles& files, const std::string& project, std::string_view dir) {
    const std::string path = workspace::ProjectFiles::ResolveProjectFilePath(base::Trim(dir));
    const base::Folder folder = files.FolderOf(project);
    const auto read = [&](const char* name) { return folder.Read(std::filesystem::path(path) / name, kMaxFile); };

    GoalDirPayload payload{.dir = path};
    try {
        payload.task = json::Parse(read("task.json").value().bytes).as_object();
    } catch (const std::exception&) {
        base::ThrowInvalid("not a goal dir: task.json missing");
    }
    const auto graph = read("path.yaml");
    if (!graph) base::ThrowInvalid("not a goal dir: path.yaml missing");
    payload.path = ObjectIn(ParseYaml(graph->bytes));
    payload.updatedAt = base::SecondsText(graph->changedAt);
    payload.title = TitleIn(payload.task);
    if (payload.title.empty()) payload.title = TitleIn(payload.path);
    try {
        if (const auto relation = read("relation.yaml")) payload.relation = ObjectIn(ParseYaml(relation->bytes));
    } catch (const base::Error&) {
        // The rest is worth showing.
    }
    return payload;
}

}  // namespace agents
