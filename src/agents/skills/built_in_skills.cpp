#include "agents/skills/built_in_skills.h"

#include <fmt/format.h>

#include <set>

#include "agents/skills/credential_reference.h"
#include "agents/skills/node_reference.h"
#include "agents/tools/platform/short_documents.h"
#include "base/embedded.h"
#include "base/error.h"
#include "base/files/files.h"
#include "base/files/paths.h"
#include "base/log/log.h"

std::span<const base::EmbeddedFile> SkillTexts();
// The editor offers the same ones.
std::span<const base::EmbeddedFile> WorkflowExamples();

namespace agents {
namespace {

namespace fs = std::filesystem;

// All files in a folder and its folders. Empty ones don't count.
void AddFilesIn(const base::Folder& folder, const fs::path& path, std::set<std::string>& found) {
    for (const auto& entry : folder.List(path).value_or(std::vector<base::Folder::Entry>())) {
        if (entry.isFolder) AddFilesIn(folder, path / entry.name, found);
        else found.insert(path / entry.name);
    }
}

// Writes only what differs, and removes what earlier versions have left in these skills.
void Replace(const base::Folder& folder, const std::map<std::string, std::string>& files) {
    std::set<std::string> present;
    std::set<std::string> skills;
    for (const auto& file : files) skills.insert(file.first.substr(0, file.first.find('/')));
    for (const std::string& skill : skills) AddFilesIn(folder, skill, present);
    for (const auto& [path, content] : files) {
        const auto old = present.erase(path) != 0 ? folder.Read(path) : std::nullopt;
        if (!old || old->bytes != content) folder.Write(path, content, 0644);
    }
    for (const std::string& path : present) folder.Remove(path);
}

}  // namespace

std::map<std::string, std::string> BuiltInSkillFiles(const workflows::NodeTypes& types) {
    std::map<std::string, std::string> files;
    for (const base::EmbeddedFile& file : SkillTexts()) files.emplace(file.path, file.bytes);
    for (const base::EmbeddedFile& file : WorkflowExamples()) {
        json::Value example = json::Parse(file.bytes);
        ShortenWorkflow(example.as_object());
        files.emplace("workflow/examples/" + std::string(file.path), json::Text(example));
    }
    for (const workflows::NodeType& type : types.All())
        files.emplace(fmt::format("workflow/nodes/{}.md", type.key), NodeReference(type));
    files["workflow/SKILL.md"] += NodeIndex(types);
    files.emplace("platform/credentials.md", CredentialReference(types));
    return files;
}

void LayBuiltInSkills(const fs::path& server_folder, const workflows::NodeTypes& types) try {
    const fs::path skills = server_folder / "skills";
    base::MakeFolder(skills, 0755);
    Replace(base::Folder(skills), BuiltInSkillFiles(types));
} catch (const base::Error& error) {
    base::log::Error("the built-in skills can't be laid out: {} {}", error.what(), error.Cause());
}

}  // namespace agents
