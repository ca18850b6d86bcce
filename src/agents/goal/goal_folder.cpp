/*
 * Finds the folder of a goal in free text and reads such a folder into one payload. LoadGoalDir
 * opens its files through the project's own folder; it insists on task.json and path.yaml, while
 * relation.yaml may be missing or broken.
 */
#include "agents/goal/goal_folder.h"

#include <re2/re2.h>

#include "agents/goal/yaml_values.h"
#include "base/error.h"
#include "base/text/values.h"
#include "workspace/files/project_files.h"

namespace agents {
namespace {

constexpr std::size_t kMaxFile = 4 << 20;

// An empty YAML file parses to null and counts as an empty object.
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

std::string FindGoalDir(std::string_view text) {
    // "/x/space/p/sub/goal/0123456789abcdef/task.json" gives "sub/goal/0123456789abcdef", the part
    // behind the project's name.
    static const re2::RE2 folder(R"re(/space/[^/\s"]+/((?:[^\s"]+/)?goal/[0-9a-f]{16})\b)re");
    std::string found;
    if (text.find("goal/") == text.npos) return found;
    // FindAndConsume moves rest behind each match and overwrites found, so the last match remains.
    re2::StringPiece rest(text.data(), text.size());
    while (re2::RE2::FindAndConsume(&rest, folder, &found)) continue;
    return found;
}

GoalDirPayload LoadGoalDir(const workspace::ProjectFiles& files, const std::string& project, std::string_view dir,
                           bool with_secrets) {
    const std::string path = workspace::ProjectFiles::ResolveProjectFilePath(base::Trim(dir));
    const base::Folder folder = files.FolderOf(project);
    const auto read = [&](const char* name) -> std::optional<base::Folder::Content> {
        const auto file = folder.Open(std::filesystem::path(path) / name);
        if (!file) return std::nullopt;
        // The question is about the file that was opened, so a link with a harmless name doesn't
        // hide a secret one.
        if (file->size > kMaxFile || (!with_secrets && files.IsSecret(project, file->file)))
            base::ThrowInvalid(std::string(name) + " is no file of a goal");
        return base::Folder::Content{file->Read(), file->changedAt};
    };

    GoalDirPayload payload{.dir = path};
    // A missing file, a refused one, bad JSON and JSON that is no object all end in the same
    // message.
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
